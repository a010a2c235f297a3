// The records that an older version stores before an upgrade, all derived from a run id.
import { sha256Digest } from '../../base/digest.ts';
import { deepFreeze } from '../../shared/values.ts';

const CREDENTIAL_PREFIX = 'TINGFAN_INVALID_PLACEHOLDER_';

/**
 * Eight to 64 lower-case letters, digits and hyphens, the first of them not a hyphen: one
 * character, then 7 to 63 more.
 */
export const isRunId = (text: unknown) => typeof text === 'string' && /^[a-z0-9][a-z0-9-]{7,63}$/.test(text);

export type MigrationFixture = ReturnType<typeof buildMigrationFixture>;

/**
 * Uses neither clock nor chance, so the same run id gives the same records again, and a later step
 * can rebuild what an earlier one stored. The result holds plain credentials and keys such as
 * sourceText, which assertMigrationEvidenceSafe refuses, so it cannot go into the evidence as a
 * whole.
 */
export function buildMigrationFixture(runId: string) {
  if (!isRunId(runId)) throw new Error('迁移夹具 runId 格式不正确');
  // The first 16 hex digits of the digest tie names and ids to the run while keeping them short.
  const marker = sha256Digest(runId).slice(0, 16);
  // Every key and the cookie below contain this text and add an ending of their own. Searching for
  // this one string therefore finds all of them, which is why sensitiveMarkers needs a single
  // entry. Its digest in credentialMarkerHashes can stand in the evidence where the text itself
  // may not.
  const credentialMarker = `${CREDENTIAL_PREFIX}${marker}_${runId}`;
  const productName = `迁移门商品-${marker}`;
  const sourceReference = `migration-fixture://${runId}`;

  return deepFreeze({
    runId,
    marker,
    settings: {
      connectionMode: 'direct',
      provider: 'qwen',
      targetLanguage: 'de',
      outputMode: 'subtitles',
      presenterStyle: 'professional',
      subtitleFontSize: 47,
      subtitleDisplayMode: 'target-and-source',
      businessMarket: 'uk',
      proxyBaseUrl: '',
      liveMixEnabled: false,
    },
    memory: {
      category: 'term',
      sourceText: `迁移门专用词-${marker}`,
      targetText: `Migration gate term ${marker}`,
      targetLanguage: 'de',
      scope: { market: 'eu' },
      priority: 91,
    },
    product: {
      id: `product_migration_${marker}`,
      sku: `MIGRATION-${marker.toUpperCase()}`,
      name: productName,
      aliases: [`迁移商品-${marker}`],
      category: 'migration-fixture',
      summary: '仅用于隔离升级回退门，不代表真实商品资料。',
      terms: [{ sourceText: productName, targetText: `Migration product ${marker}`, targetLanguage: 'de' }],
      knowledgeItems: [
        {
          id: 'migration-origin',
          category: 'migration',
          text: '受控迁移夹具，不得用于真实直播。',
          sourceType: 'manual',
          sourceReference,
          observedAt: '2026-08-27T00:00:00.000Z',
        },
      ],
      outwardPhrases: [],
    },
    marketRule: {
      id: `rule_migration_${marker}`,
      market: 'eu',
      language: 'de',
      version: 1,
      status: 'draft',
      category: 'migration-fixture',
      matchMode: 'contains-any',
      terms: [`MIGRATION_RULE_${marker}`],
      riskLevel: 'low',
      reason: '受控迁移夹具，保持草稿，不得用于真实业务判断。',
      suggestedAction: '仅验证跨版本读取，不执行真实业务动作。',
      validFrom: '',
      validUntil: '',
      provenance: { sourceType: 'test-fixture', sourceLabel: '0.8.4 跨版本迁移门', sourceReference, testOnly: true },
      approval: null,
    },
    acceptance: { checkpointId: 'local_audio_route', status: 'failed', tester: `migration-gate-${marker}` },
    credentials: {
      qwen: { apiKey: `${credentialMarker}_QWEN` },
      volcengine: { apiKey: `${credentialMarker}_VOLCENGINE` },
      vodivezi: {
        apiKey: `${credentialMarker}_VODIVEZI`,
        sessionCookie: `sessionid=${credentialMarker}_SESSION; tt-target-idc=placeholder`,
      },
    },
    sensitiveMarkers: [credentialMarker],
    credentialMarkerHashes: [sha256Digest(credentialMarker)],
  });
}
