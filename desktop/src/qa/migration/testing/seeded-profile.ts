// A user-data folder that holds the migration fixture. No older version exists, so this version's stores write it.
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { writeJsonAtomic } from '../../../base/durable-json.ts';
import { createMarketComplianceRuleStore } from '../../../business/market-rules/market-compliance-rules.ts';
import { marketComplianceSnapshot } from '../../../business/market-rules/snapshot.ts';
import { acceptAgreement } from '../../../host/testing/started-host.ts';
import { createMemoryStore } from '../../../memory/terms/memory-store.ts';
import { createProtectedStrings } from '../../../platform/chromium/protected-strings.ts';
import { productKnowledgeSnapshot } from '../../../product-knowledge/maintenance/publishing.ts';
import { createProductKnowledgeStore } from '../../../product-knowledge/store/product-knowledge.ts';
import { recordOf, type PlainRecord } from '../../../shared/values.ts';
import { createLiveAcceptanceStore } from '../../acceptance/live-acceptance.ts';
import { AUDIT_ARGUMENTS, type MigrationAuditConfig } from '../arguments.ts';
import { buildMigrationFixture, type MigrationFixture } from '../fixture.ts';
import { buildMigrationStateSummary } from '../state-summary.ts';

/**
 * The same ID goes into the fixture, the audit's switches and the summary, so the three belong to
 * one run.
 */
const RUN_ID = 'release-check';

/** The layout from before accounts existed. */
async function writeOldVault(userData: string, vaultPath: string, { credentials }: MigrationFixture): Promise<void> {
  // The codec is bound to the seeded folder, so whatever it keeps or looks up by path concerns
  // this profile.
  const codec = createProtectedStrings(() => userData);
  const records: PlainRecord = {};
  // A provider's values are encrypted together as one JSON string, and base64 lets the vault's
  // JSON file hold the bytes.
  for (const [provider, values] of Object.entries(credentials)) {
    const ciphertext = (await codec.encrypt(JSON.stringify(values))).toString('base64');
    records[provider] = { ciphertext, updatedAt: new Date().toISOString() };
  }
  writeJsonAtomic(vaultPath, { version: 1, records });
}

/** These stores are also the program's own. What they lose while writing would be missing on both sides of the check. */
function requireWritten(given: object, stored: object): void {
  // Compares just the fields that were given, so fields a store adds are ignored. Given `{ sku:
  // 'A' }`, a stored `{ sku: 'A', id: 1 }` passes, while `{ id: 1 }` or `{ sku: 'B' }` throws.
  const kept = recordOf(Object.keys(given), (key) => Reflect.get(stored, key) as unknown);
  if (!isDeepStrictEqual(kept, given)) throw new Error(`The fixture was stored as ${JSON.stringify(kept)}`);
}

/** `alterSku` plants a fault. Returns the audit's switches, the paths that a check reads, and what was stored. */
export async function seedProfile(rootPath: string, alterSku = (sku: string) => sku) {
  const fixture = buildMigrationFixture(RUN_ID);
  const userDataPath = join(rootPath, 'user-data');
  const file = (name: string) => join(userDataPath, name);
  acceptAgreement(userDataPath);
  writeJsonAtomic(file('settings.json'), fixture.settings);

  const memory = createMemoryStore({ filePath: file('memory-v1.sqlite') });
  // The store receives the term with `scope`, but the comparison leaves that field out. Losing
  // `scope` therefore does not stop the seeding, while a change to another field does.
  const { scope: _unknownToThisVersion, ...term } = fixture.memory;
  requireWritten(term, memory.upsert(fixture.memory).entry);
  // Taken while the store is still open; the summary below is built after the close.
  const memorySnapshot = memory.getSnapshot();
  memory.close();
  const products = createProductKnowledgeStore({ databasePath: file('product-knowledge-v1.sqlite') });
  // The change comes before both the write and the comparison, so a planted fault passes
  // `requireWritten` and reaches `written`. `fixture` keeps the unaltered SKU, and the two results
  // then differ.
  const product = { ...fixture.product, sku: alterSku(fixture.product.sku) };
  products.upsert(product);
  const productSnapshot = productKnowledgeSnapshot(products);
  // Index 0 relies on the fixture's product being the first entry of a fresh database.
  requireWritten(product, productSnapshot.entries[0]!);
  products.close();
  const rules = createMarketComplianceRuleStore({ filePath: file('market-compliance-rules-v1.json') });
  rules.upsertRule(fixture.marketRule, { actor: fixture.acceptance.tester });
  const marketSnapshot = marketComplianceSnapshot(rules);
  // The store tidies the rule's sentences.
  requireWritten({ terms: fixture.marketRule.terms }, marketSnapshot.rules[0]!);
  // The store takes a tester only together with evidence.
  const { checkpointId, status } = fixture.acceptance;
  const acceptance = createLiveAcceptanceStore({ filePath: file('live-acceptance-v1.json') });
  acceptance.updateCheckpoint(checkpointId, { status });
  const vaultPath = file('credentials.vault.json');
  await writeOldVault(userDataPath, vaultPath, fixture);

  const config: MigrationAuditConfig = {
    rootPath,
    userDataPath,
    runId: RUN_ID,
    outputPath: join(rootPath, 'audit.json'),
  };
  // Derived from `config`, so the switches and the returned settings cannot disagree: a name
  // mapped to `runId` gives `name=release-check`.
  const args = Object.entries(AUDIT_ARGUMENTS).map(([name, field]) => `${name}=${config[field]}`);
  // Memory, product, market and acceptance data come from the stores, the settings straight from
  // the fixture. Credential statuses are left empty, so a check of the credentials has to use
  // `fixture` and `vaultPath`.
  const written = buildMigrationStateSummary({
    runId: RUN_ID,
    settings: fixture.settings,
    memorySnapshot,
    productSnapshot,
    marketSnapshot,
    acceptanceSnapshot: acceptance.summarize({ tiktokAccountAvailable: false }),
    credentialStatuses: {},
  });
  return { ...config, args, fixture, vaultPath, written };
}
