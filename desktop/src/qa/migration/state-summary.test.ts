// Summaries of made-up snapshots, and their comparison across an upgrade.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recordOf } from '../../shared/values.ts';
import {
  compareLegacyCredentialIsolation,
  compareMigrationStateSummaries,
  isNewerMigrationVersion,
} from './comparison.ts';
import { buildMigrationFixture } from './fixture.ts';
import { buildMigrationStateSummary, HIDDEN_CREDENTIAL_POLICY, type MigrationStateInput } from './state-summary.ts';

type Changes = Partial<MigrationStateInput>;

const { runId, settings, memory, product, marketRule } = buildMigrationFixture('abcdefgh');
/**
 * Any size above zero and a digest of 64 hex digits will do, as no file is read here.
 */
const vaultIdentity = { sizeBytes: 9, sha256: 'a'.repeat(64) };
const otherVault = { ...vaultIdentity, sha256: 'b'.repeat(64) };
/**
 * What a hidden credential looks like: all four fields are there with the right types, and none
 * gives anything away. Leaving a field out would be a different case, that of an incomplete
 * status.
 */
const EMPTY = { configured: false, authMode: 'none', presentFields: [], updatedAt: '' };
const statuses = (status: object) => recordOf(['qwen', 'volcengine', 'vodivezi'], () => status);
/**
 * Replaces the whole memory snapshot, so entries that are not passed are gone.
 */
const memoryOf = (...entries: object[]): Changes => ({ memorySnapshot: { schemaVersion: 2, entries } });
/**
 * Differs from the fixture's term in its source text alone. It counts towards the total but is not
 * the marker, so the usual snapshot has two terms and one marker.
 */
const otherTerm = { ...memory, sourceText: '保温杯' };
const products = { schemaVersion: 1, revision: 3, entries: [{ ...product, status: 'draft' }] };
const market = { revision: 1, recovery: { kind: 'current' }, rules: [marketRule] };
/**
 * The key must be present with undefined: spread over the defaults it removes the policy, whereas
 * an empty object would leave it in force.
 */
const WITHOUT_POLICY = { credentialPolicy: undefined };
const OLDER_VERSION = { ...WITHOUT_POLICY, credentialStatuses: statuses({ ...EMPTY, configured: true }) };

/**
 * A state that passes all checks, with the changes spread last so that they win. They replace
 * top-level fields whole and are not merged into them.
 */
const summaryOf = (changes: Changes = {}) =>
  buildMigrationStateSummary({
    runId,
    settings,
    memorySnapshot: { schemaVersion: 2, entries: [memory, otherTerm] },
    productSnapshot: products,
    marketSnapshot: market,
    acceptanceSnapshot: { state: { schemaVersion: 1, checkpoints: { local_audio_route: { status: 'failed' } } } },
    credentialStatuses: statuses(EMPTY),
    credentialPolicy: HIDDEN_CREDENTIAL_POLICY,
    memberScopePresent: false,
    memberAuthenticated: false,
    vaultIdentity,
    ...changes,
  });
/**
 * Gives the names in the order in which the checks were built, so the lists of expected failures
 * below must keep that order.
 */
const falseIn = (checks: Record<string, boolean>) => Object.keys(checks).filter((name) => !checks[name]);

const CREDENTIALS = 'credentialStatusBoundaryLoaded';
/**
 * Name, changes, then the checks that must fail; no further names means that the summary passes.
 * The lists are compared whole, so a case also proves that its change disturbs no other check.
 */
const summaries: [string, Changes, ...failed: string[]][] = [
  ['the fixture', {}],
  ['a setting that is not compared', { settings: { ...settings, outputDeviceId: 'cable' } }],
  ['the public chat on', { settings: { ...settings, publicChat: { enabled: true } } }, 'settingsMarkerLoaded'],
  ['the term twice', memoryOf(memory, memory), 'memoryMarkerLoaded'],
  ['no list of terms', { memorySnapshot: { entries: 'none' } }, 'memoryMarkerLoaded'],
  [
    'an approved product',
    { productSnapshot: { entries: [{ ...product, status: 'approved' }] } },
    'productMarkerLoaded',
  ],
  ['a rule for real use', { marketSnapshot: { rules: [{ ...marketRule, provenance: {} }] } }, 'marketRuleMarkerLoaded'],
  [
    'checkpoints as a list',
    { acceptanceSnapshot: { checkpoints: [{ id: 'local_audio_route', recordedStatus: 'failed' }] } },
  ],
  ['no checkpoints', { acceptanceSnapshot: null }, 'acceptanceMarkerLoaded'],
  ['a signed-in member', { memberAuthenticated: true }, CREDENTIALS],
  ['an account scope', { memberScopePresent: true }, CREDENTIALS],
  ['a status that shows a time', { credentialStatuses: statuses({ ...EMPTY, updatedAt: '2026' }) }, CREDENTIALS],
  ['a missing status', { credentialStatuses: { qwen: EMPTY } }, CREDENTIALS],
  ['an empty vault', { vaultIdentity: { ...vaultIdentity, sizeBytes: 0 } }, CREDENTIALS],
  ['expected credentials that are there', OLDER_VERSION],
  ['expected credentials that are missing', WITHOUT_POLICY, CREDENTIALS],
  ['credentials that are neither expected nor there', { ...WITHOUT_POLICY, expectCredentials: false }],
  ['unexpected credentials', { ...OLDER_VERSION, expectCredentials: false }, CREDENTIALS],
];
for (const [name, changes, ...failed] of summaries)
  test(`a summary ${failed.length > 0 ? 'fails' : 'passes'} with ${name}`, () => {
    const { checks, outcome } = summaryOf(changes);
    assert.deepEqual(falseIn(checks), failed);
    assert.equal(outcome, failed.length > 0 ? 'failed' : 'passed');
  });

// The run id is tried too short and missing, since the type of the changes allows undefined.
test('an unknown policy and an ill-formed run id are refused', () => {
  assert.throws(() => summaryOf({ credentialPolicy: 'shown' }), { message: '不支持的迁移凭据审计策略' });
  for (const runId of ['short', undefined])
    assert.throws(() => summaryOf({ runId }), { message: '迁移夹具 runId 格式不正确' });
});

/**
 * Changes to the later side of an upgrade, with the comparisons that must notice them. A lost
 * second term leaves the marker's fingerprint alone but alters the total, here from 2 to 1. A
 * changed priority does the reverse: the term is still recognised by its texts, so the total stays
 * 2 while both fingerprints change.
 */
const upgrades: [string, Changes, ...failed: string[]][] = [
  ['another order and new ids', memoryOf({ ...otherTerm, id: 'new' }, memory)],
  ['a later revision', { productSnapshot: { ...products, revision: 4 } }],
  ['a changed setting', { settings: { ...settings, subtitleFontSize: 48 } }, 'settingsFingerprintPreserved'],
  ['a lost term', memoryOf(memory), 'memorySemanticFingerprintPreserved', 'memoryTotalCountPreserved'],
  [
    'a changed priority',
    memoryOf({ ...memory, priority: 50 }, otherTerm),
    'memoryMarkerFingerprintPreserved',
    'memorySemanticFingerprintPreserved',
  ],
  [
    'no schema version',
    { productSnapshot: { ...products, schemaVersion: null } },
    'productSchemaReadableAndNotRegressed',
  ],
  ['an earlier revision', { marketSnapshot: { ...market, revision: 0 } }, 'marketRevisionNotRegressed'],
  ['repaired rules', { marketSnapshot: { ...market, recovery: { kind: 'repaired' } } }, 'marketRecoveryCurrent'],
  ['other credentials', OLDER_VERSION, 'credentialStatusFingerprintPreserved'],
];
for (const [name, changes, ...failed] of upgrades)
  test(`an upgrade with ${name} ${failed.length > 0 ? 'is noticed' : 'preserves everything'}`, () =>
    assert.deepEqual(falseIn(compareMigrationStateSummaries(summaryOf(), summaryOf(changes))), failed));

// Starts from a pair that passes and swaps one argument at a time, so each failure can be traced
// to its cause.
test('the credentials are isolated when the older version saw them, and this one hid the same vault', () => {
  const [older, candidate] = [summaryOf(OLDER_VERSION), summaryOf()];
  const failures = (...values: Parameters<typeof compareLegacyCredentialIsolation>) =>
    falseIn(compareLegacyCredentialIsolation(...values));
  // With false as the third argument the differing credential fingerprints are not reported.
  // Without it the same difference fails, as in the last upgrade case above.
  assert.deepEqual(falseIn(compareMigrationStateSummaries(older, candidate, false)), []);
  assert.deepEqual(failures(older, candidate, vaultIdentity, vaultIdentity), []);
  assert.deepEqual(failures(candidate, candidate, vaultIdentity, vaultIdentity), ['oldValuesReadThroughRealIpc']);
  assert.deepEqual(failures(older, candidate, otherVault, vaultIdentity), ['encryptedVaultPreserved']);
  // The two vault identities agree with each other, so the vault counts as preserved, but the
  // candidate's own observation names a different one.
  assert.deepEqual(failures(older, candidate, otherVault, otherVault), ['candidateReadSameVault']);
  // The older summary has neither the policy nor a vault identity, and the bare object has no
  // observations at all. Both must count as not hidden, without a throw.
  for (const shown of [older, { outcome: 'failed' }])
    assert.deepEqual(failures(older, shown, vaultIdentity, vaultIdentity), [
      'candidateLegacyValuesHidden',
      'candidateReadSameVault',
    ]);
});

/**
 * Parts compare as numbers: as text, 0.10.0 would come before 0.8.14. A pre-release of the same
 * version is not newer, and 1.0 is refused for its missing third part although 1 is more than 0.
 */
const versions = {
  '0.8.33': true,
  '0.10.0': true,
  '0.8.14': false,
  '0.8.14-rc.1': false,
  '0.7.99': false,
  '1.0': false,
};
for (const [version, newer] of Object.entries(versions))
  test(`${version} is ${newer ? '' : 'not '}newer than 0.8.14`, () =>
    assert.equal(isNewerMigrationVersion(version, '0.8.14'), newer));
