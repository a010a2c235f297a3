// A user-data folder that holds the migration fixture. No older version exists, so this version's stores write it.
import { join } from 'node:path';
import { writeJsonAtomic } from '../../../base/durable-json.ts';
import { createMarketComplianceRuleStore } from '../../../business/market-rules/market-compliance-rules.ts';
import { acceptAgreement } from '../../../host/testing/started-host.ts';
import { createMemoryStore } from '../../../memory/terms/memory-store.ts';
import { createProtectedStrings } from '../../../platform/chromium/protected-strings.ts';
import { createProductKnowledgeStore } from '../../../product-knowledge/store/product-knowledge.ts';
import type { PlainRecord } from '../../../shared/values.ts';
import { createLiveAcceptanceStore } from '../../acceptance/live-acceptance.ts';
import { AUDIT_ARGUMENTS, type MigrationAuditConfig } from '../arguments.ts';
import { buildMigrationFixture, type MigrationFixture } from '../fixture.ts';

const RUN_ID = 'release-check';

/** The layout from before accounts existed. */
async function writeOldVault(userData: string, vaultPath: string, { credentials }: MigrationFixture): Promise<void> {
  const codec = createProtectedStrings(() => userData);
  const records: PlainRecord = {};
  for (const [provider, values] of Object.entries(credentials)) {
    const ciphertext = (await codec.encrypt(JSON.stringify(values))).toString('base64');
    records[provider] = { ciphertext, updatedAt: new Date().toISOString() };
  }
  writeJsonAtomic(vaultPath, { version: 1, records });
}

/** `alterSku` plants a fault. Returns the audit's switches and the paths that a check reads. */
export async function seedProfile(rootPath: string, alterSku = (sku: string) => sku) {
  const fixture = buildMigrationFixture(RUN_ID);
  const userDataPath = join(rootPath, 'user-data');
  const file = (name: string) => join(userDataPath, name);
  acceptAgreement(userDataPath);
  writeJsonAtomic(file('settings.json'), fixture.settings);

  const memory = createMemoryStore({ filePath: file('memory-v1.sqlite') });
  memory.upsert(fixture.memory);
  memory.close();
  const products = createProductKnowledgeStore({ databasePath: file('product-knowledge-v1.sqlite') });
  products.upsert({ ...fixture.product, sku: alterSku(fixture.product.sku) });
  products.close();
  const rules = createMarketComplianceRuleStore({ filePath: file('market-compliance-rules-v1.json') });
  rules.upsertRule(fixture.marketRule, { actor: fixture.acceptance.tester });
  // The store takes a tester only together with evidence.
  const { checkpointId, status } = fixture.acceptance;
  createLiveAcceptanceStore({ filePath: file('live-acceptance-v1.json') }).updateCheckpoint(checkpointId, { status });
  const vaultPath = file('credentials.vault.json');
  await writeOldVault(userDataPath, vaultPath, fixture);

  const config: MigrationAuditConfig = {
    rootPath,
    userDataPath,
    runId: RUN_ID,
    outputPath: join(rootPath, 'audit.json'),
  };
  const args = Object.entries(AUDIT_ARGUMENTS).map(([name, field]) => `${name}=${config[field]}`);
  return { ...config, args, fixture, vaultPath };
}
