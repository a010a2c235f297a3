// What the stores of one version report of the fixture, as counts and fingerprints that hold none of its texts.
// The snapshots may come from an older version, so none of their fields is taken for granted.
import { sha256Digest } from '../../base/digest.ts';
import { asRecord, isPlainRecord, recordOf, textOf, type PlainRecord } from '../../shared/values.ts';
import { canonicalJson, sha256Canonical } from '../canonical-json.ts';
import { isValidIdentity, type FileIdentity } from './file-identity.ts';
import { buildMigrationFixture, type MigrationFixture } from './fixture.ts';

export const HIDDEN_CREDENTIAL_POLICY = 'legacy-hidden-without-member';

/**
 * Only these are looked at. A further provider in the statuses is ignored, and one of these that
 * is missing is treated as an empty record.
 */
const PROVIDERS = ['qwen', 'volcengine', 'vodivezi'];

/** The fields with which a record enters a fingerprint. Times and generated ids stay out. */
const PROJECTIONS = {
  memory: [
    ...['category', 'sourceText', 'targetText', 'targetLanguage', 'enabled', 'approved', 'priority', 'scope'],
    ...['validFrom', 'validUntil', 'highRisk'],
  ],
  product: [
    ...['id', 'sku', 'name', 'aliases', 'category', 'summary', 'status', 'version', 'terms', 'knowledgeItems'],
    'outwardPhrases',
  ],
  market: [
    ...['id', 'market', 'language', 'version', 'status', 'category', 'matchMode', 'terms', 'riskLevel', 'reason'],
    ...['suggestedAction', 'validFrom', 'validUntil', 'provenance', 'approval'],
  ],
};

/**
 * The stored parts are unknown on purpose: whatever an older version returns must end in a failed
 * check, not in a type that promises too much.
 */
export interface MigrationStateInput {
  readonly runId: string;
  readonly settings: unknown;
  readonly memorySnapshot: unknown;
  readonly productSnapshot: unknown;
  readonly marketSnapshot: unknown;
  readonly acceptanceSnapshot: unknown;
  readonly credentialStatuses: unknown;
  /**
   * Chooses the rule for the credentials. Left out, they are judged by expectCredentials; with the
   * hidden-credential policy they must be empty; any other text throws.
   */
  readonly credentialPolicy?: string;
  readonly memberScopePresent?: boolean;
  readonly memberAuthenticated?: boolean;
  readonly vaultIdentity?: FileIdentity;
  /** Counts only without a policy. True when it is left out. */
  readonly expectCredentials?: boolean;
}

export interface CredentialObservation {
  readonly fingerprint: string;
  /**
   * False under the policy, whatever the input says in expectCredentials.
   */
  readonly expectedConfigured: boolean;
  /** This and the fields after it are there only under the hidden-credential policy. */
  readonly policy?: typeof HIDDEN_CREDENTIAL_POLICY;
  readonly memberScopePresent?: boolean;
  readonly memberAuthenticated?: boolean;
  readonly allLegacyStatusesReturned?: boolean;
  readonly allLegacyStatusesEmpty?: boolean;
  readonly vaultIdentity?: FileIdentity;
}

/**
 * One false check is enough to fail. An empty record passes, so callers must hand over the checks
 * they rely on.
 */
export const outcomeOf = (checks: Readonly<Record<string, boolean>>) =>
  Object.values(checks).every(Boolean) ? 'passed' : 'failed';

/**
 * Fields outside the list cannot affect a fingerprint, so a column that a newer version adds does
 * not look like a change.
 */
const pick = (fields: readonly string[]) => (record: PlainRecord) => recordOf(fields, (field) => record[field]);

/**
 * Shared by the four kinds of stored record: counts all of them, and picks out the one the fixture
 * planted. The test for the marker sees the whole record, while the fingerprints see only its
 * projection. Anything but an array counts as no records, which leaves markerCount at 0 and fails
 * the check without a throw.
 */
function observeRecords(
  collection: unknown,
  project: (record: PlainRecord) => PlainRecord,
  isMarker: (record: PlainRecord) => boolean,
) {
  const records = Array.isArray(collection) ? collection.map(asRecord) : [];
  const markers = records.filter(isMarker);
  // Sorting the texts makes the fingerprint independent of storage order, and the named locale
  // keeps it independent of the host's language. Duplicates stay in, so a term stored twice gives
  // another fingerprint than the same term stored once.
  const sortedTexts = records.map((record) => canonicalJson(project(record))).sort(new Intl.Collator('en-US').compare);
  // The marker gets a fingerprint only when there is exactly one. With two, neither could be
  // called the planted record, and the text stays empty.
  return {
    semanticFingerprint: sha256Digest(`[${sortedTexts.join(',')}]`),
    totalCount: records.length,
    markerCount: markers.length,
    markerFingerprint: markers.length === 1 ? sha256Canonical(project(markers[0]!)) : '',
  };
}

/**
 * Compares only the settings that the fixture names, so a different output device passes. The two
 * public chat switches are added flat on both sides and must be off.
 */
function observeSettings(settings: PlainRecord, { settings: expected }: MigrationFixture) {
  // An older version may have no such section. The comparisons with true then give false for both
  // switches, the same as switched off.
  const chat = asRecord(settings.publicChat);
  return {
    fingerprint: sha256Canonical({
      ...pick(Object.keys(expected))(settings),
      publicChatEnabled: chat.enabled === true,
      publicChatAutoReplyEnabled: chat.autoReplyEnabled === true,
    }),
    expectedFingerprint: sha256Canonical({ ...expected, publicChatEnabled: false, publicChatAutoReplyEnabled: false }),
  };
}

/**
 * The term is known by its texts and language, as its id is generated and may change in an
 * upgrade. Priority and the other fields are left out of the test, so that a change to them shows
 * in the marker's fingerprint and not as a missing marker.
 */
function observeMemory({ schemaVersion = null, storage, entries }: PlainRecord, { memory }: MigrationFixture) {
  const isMarker = ({ sourceText, targetText, targetLanguage }: PlainRecord) =>
    sourceText === memory.sourceText && targetText === memory.targetText && targetLanguage === memory.targetLanguage;
  return { schemaVersion, storage: textOf(storage), ...observeRecords(entries, pick(PROJECTIONS.memory), isMarker) };
}

/**
 * The status is part of the test: the planted product, once approved, still counts in the total
 * but is no longer the marker, and the check fails.
 */
function observeProducts({ schemaVersion = null, revision = null, entries }: PlainRecord, fixture: MigrationFixture) {
  const isMarker = ({ id, sku, status }: PlainRecord) =>
    id === fixture.product.id && sku === fixture.product.sku && status === 'draft';
  return { schemaVersion, revision, ...observeRecords(entries, pick(PROJECTIONS.product), isMarker) };
}

/**
 * The rule must still be a draft marked as a test. With an empty provenance it is not recognised,
 * even under the right id.
 */
function observeMarket({ revision = null, recovery, rules }: PlainRecord, { marketRule }: MigrationFixture) {
  const isMarker = ({ id, status, provenance }: PlainRecord) =>
    id === marketRule.id && status === 'draft' && asRecord(provenance).testOnly === true;
  const recoveryKind = textOf(asRecord(recovery).kind);
  return { revision, recoveryKind, ...observeRecords(rules, pick(PROJECTIONS.market), isMarker) };
}

/**
 * Accepts two shapes: a map of checkpoints under state, or a list at the top level. Both are
 * brought to one list of records, so that versions which report differently can be compared.
 */
function observeAcceptance(snapshot: PlainRecord, { acceptance }: MigrationFixture) {
  const state = asRecord(snapshot.state);
  // The key of the map becomes the id and, spread last, wins over an id inside the checkpoint. {
  // local_audio_route: { status: 'failed' } } becomes [{ status: 'failed', id: 'local_audio_route'
  // }].
  const checkpoints = isPlainRecord(state.checkpoints)
    ? Object.entries(state.checkpoints).map(([id, checkpoint]) => ({ ...asRecord(checkpoint), id }))
    : snapshot.checkpoints;
  // Gives both shapes the same projection: a list entry with recordedStatus 'failed' and a map
  // entry with status 'failed' end with the same text, and so the same fingerprint.
  const project = ({ id, status, recordedStatus }: PlainRecord) => ({ id, status: status ?? recordedStatus });
  const isMarker = ({ id, status, recordedStatus }: PlainRecord) =>
    id === acceptance.checkpointId && [status, recordedStatus].includes(acceptance.status);
  const schemaVersion = snapshot.schemaVersion ?? state.schemaVersion ?? null;
  return { schemaVersion, ...observeRecords(checkpoints, project, isMarker) };
}

/**
 * Brings a status of any shape to four fields of known type, with the values of an empty status
 * for what is missing or ill-typed. The field names are sorted, on the copy that map makes, so
 * their order does not reach the fingerprint.
 */
const normalizeStatus = ({ configured, authMode, presentFields, updatedAt }: PlainRecord) => ({
  configured: configured === true,
  authMode: typeof authMode === 'string' ? authMode : 'none',
  presentFields: Array.isArray(presentFields) ? presentFields.map(textOf).sort() : [],
  updatedAt: typeof updatedAt === 'string' ? updatedAt : '',
});

/**
 * Must be given the status as it came. After normalizeStatus a missing status looks just like an
 * empty one, and would pass for hidden credentials.
 */
const isWholeStatus = ({ configured, authMode, presentFields, updatedAt }: PlainRecord) =>
  typeof configured === 'boolean' &&
  typeof authMode === 'string' &&
  Array.isArray(presentFields) &&
  typeof updatedAt === 'string';

/** Whether an observation shows that the older version's credentials were all hidden from a signed-out host. */
export const credentialsHidden = (observed: CredentialObservation) =>
  observed.policy === HIDDEN_CREDENTIAL_POLICY &&
  observed.memberScopePresent === false &&
  observed.memberAuthenticated === false &&
  observed.allLegacyStatusesReturned === true &&
  observed.allLegacyStatusesEmpty === true;

/**
 * Returns the observation for the evidence and, apart from it, whether it meets the rule in force.
 * The provider statuses are kept in two forms: as given, to see whether they are complete, and
 * normalized, to judge and fingerprint them.
 */
function observeCredentials(input: MigrationStateInput): { observed: CredentialObservation; holds: boolean } {
  const { credentialPolicy: policy, expectCredentials = true, vaultIdentity } = input;
  const given = recordOf(PROVIDERS, (provider) => asRecord(asRecord(input.credentialStatuses)[provider]));
  const normalized = recordOf(PROVIDERS, (provider) => normalizeStatus(given[provider]!));
  const statuses = Object.values(normalized);
  // Looks at neither the mode nor the time, which is enough without a policy. Under the policy a
  // leftover time such as '2026' already tells of a credential, so allLegacyStatusesEmpty asks for
  // more.
  const allUnconfigured = statuses.every(({ configured, presentFields }) => !configured && presentFields.length === 0);

  if (policy === undefined) {
    // Not opposites: with one provider of three configured, both readings are false, and the check
    // fails whatever was expected.
    const holds = expectCredentials ? statuses.every(({ configured }) => configured) : allUnconfigured;
    return { observed: { fingerprint: sha256Canonical(normalized), expectedConfigured: expectCredentials }, holds };
  }
  if (policy !== HIDDEN_CREDENTIAL_POLICY) throw new Error('不支持的迁移凭据审计策略');
  // The member fields are taken over as they are. Left out they stay undefined, which
  // credentialsHidden does not accept as false, so a caller that forgets them fails the check.
  const observed: CredentialObservation = {
    fingerprint: sha256Canonical(normalized),
    expectedConfigured: false,
    policy,
    memberScopePresent: input.memberScopePresent,
    memberAuthenticated: input.memberAuthenticated,
    allLegacyStatusesReturned: Object.values(given).every(isWholeStatus),
    allLegacyStatusesEmpty:
      allUnconfigured && statuses.every(({ authMode, updatedAt }) => authMode === 'none' && updatedAt === ''),
    vaultIdentity,
  };
  // The vault is judged here and not in credentialsHidden: empty statuses prove nothing about
  // hiding if there is no filled vault behind them.
  return { observed, holds: credentialsHidden(observed) && isValidIdentity(vaultIdentity) };
}

export type MigrationStateSummary = ReturnType<typeof buildMigrationStateSummary>;

/**
 * Builds the fixture afresh from the run id and holds each store's snapshot against it. Missing or
 * ill-formed snapshots give failed checks; an ill-formed run id or an unknown policy throws.
 */
export function buildMigrationStateSummary(input: MigrationStateInput) {
  const fixture = buildMigrationFixture(input.runId);
  const credentials = observeCredentials(input);
  const observations = {
    settings: observeSettings(asRecord(input.settings), fixture),
    memory: observeMemory(asRecord(input.memorySnapshot), fixture),
    product: observeProducts(asRecord(input.productSnapshot), fixture),
    market: observeMarket(asRecord(input.marketSnapshot), fixture),
    acceptance: observeAcceptance(asRecord(input.acceptanceSnapshot), fixture),
    credentialStatuses: credentials.observed,
  };
  // These ask only whether the fixture is there in this one version. Totals, revisions, schema
  // versions and the kind of recovery are observed but not judged, because they mean something
  // only beside the summary of another version.
  const checks = {
    settingsMarkerLoaded: observations.settings.fingerprint === observations.settings.expectedFingerprint,
    memoryMarkerLoaded: observations.memory.markerCount === 1,
    productMarkerLoaded: observations.product.markerCount === 1,
    marketRuleMarkerLoaded: observations.market.markerCount === 1,
    acceptanceMarkerLoaded: observations.acceptance.markerCount === 1,
    credentialStatusBoundaryLoaded: credentials.holds,
  };
  return { checks, observations, outcome: outcomeOf(checks) };
}
