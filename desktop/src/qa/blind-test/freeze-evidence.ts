// The form of a freeze's evidence, and its inspection: after the build, before the write and after reading it back.
import { recordOf, type PlainRecord } from '../../shared/values.ts';
import { sha256Canonical } from '../canonical-json.ts';
import { PUBLIC_CHAT_FIELDS, QWEN_FIELDS, SUMMARY_FIELDS, VOLCENGINE_FIELDS } from './configuration-summary.ts';
import { assertExactKeys, boundedText, isHex, normalizeProvider, safeCount, strictFlag } from './field-checks.ts';
import {
  normalizeCredentialStatuses,
  normalizeRuntimeArtifactBinding,
  normalizeSourceFreezeSummary,
} from './freeze-input.ts';

/**
 * Defines which fields a freeze's evidence has and decides whether a given record is acceptable.
 * The inspection first demands exactly the known fields, then checks claims, session, provider
 * selection, configuration and privacy, and last recomputes the aggregate digest. It works from
 * the record alone and keeps no state, so a record just built and one parsed from a file meet the
 * same rules. A first failed check throws; there is no false result.
 */
export const BLIND_TEST_FREEZE_EVIDENCE_CLASS = 'desktop-h1-blind-test-freeze-v1';
export const BLIND_TEST_FREEZE_SCHEMA_VERSION = 1;
export const SELECTION_SOURCE = 'effective-runtime-preflight-selection';

/**
 * The build writes each of these as false and the inspection accepts nothing else, so a new name
 * here becomes required in stored evidence too.
 */
export const PRIVACY_FLAGS = [
  'rawDeviceIdsPersisted',
  'workspaceIdPersisted',
  'proxyAddressPersisted',
  'customStylePersisted',
  'memoryScopePersisted',
  'publicChatChannelPersisted',
  'publicChatAnswersPersisted',
  'productBodiesPersisted',
  'memoryBodiesPersisted',
  'marketRuleBodiesPersisted',
  'credentialMaterialPersisted',
  'blindSamplePersisted',
];

/**
 * The aggregate digest covers exactly these fields. Adding or removing one changes the digest of
 * otherwise equal evidence, so files written before such a change no longer match.
 */
const AGGREGATED_FIELDS = [
  'evidenceClass',
  'schemaVersion',
  'session',
  'providerSelection',
  'credentialStatuses',
  'configurationSummary',
  'configurationSha256',
  'contextSha256',
  'sourceFreezeSummary',
  'sourceSha256',
  'runtimeArtifactBinding',
  'runtimeArtifactSha256',
  'gitWorktreeClean',
  'preflightProviderCallObserved',
  'priorSegmentBlindSampleMayHaveBeenObserved',
  'publicChatStartDispatchedBeforeFreeze',
  'currentSegmentBlindSampleObserved',
  'currentSegmentBlindSampleAudioSubmitted',
];
/**
 * Required in the record but outside the aggregate digest. aggregateSha256 cannot cover itself,
 * and a different generatedAt alone leaves the digest as it was.
 */
const OTHER_FIELDS = [
  'generatedAt',
  'formalSourceOnlyExecuted',
  'formalSourceOnlyOutcome',
  'releaseEvidenceUsable',
  'privacy',
  'boundary',
  'aggregateSha256',
];
/**
 * These may be true or false, unlike the claims that inspectClaims ties to one value.
 */
const DECLARED_FLAGS = [
  'preflightProviderCallObserved',
  'priorSegmentBlindSampleMayHaveBeenObserved',
  'publicChatStartDispatchedBeforeFreeze',
];
const DIGEST_FIELDS = [
  'configurationSha256',
  'contextSha256',
  'sourceSha256',
  'runtimeArtifactSha256',
  'aggregateSha256',
];

/**
 * Build and inspection share this function, so both digest the same fields. It reads the listed
 * names and ignores other members, which lets the build pass a record whose aggregate is not yet
 * set.
 */
export const aggregateDigest = (evidence: PlainRecord) =>
  sha256Canonical(recordOf(AGGREGATED_FIELDS, (field) => evidence[field]));

function refuseUnless(holds: boolean, refusal: string): void {
  if (!holds) throw new Error(refusal);
}

/** A freeze may claim no more than that it came before the segment's audio. */
function inspectClaims(evidence: PlainRecord): void {
  refuseUnless(evidence.evidenceClass === BLIND_TEST_FREEZE_EVIDENCE_CLASS, '冻结 evidenceClass 无效');
  refuseUnless(evidence.schemaVersion === BLIND_TEST_FREEZE_SCHEMA_VERSION, '冻结 schemaVersion 无效');
  for (const flag of DECLARED_FLAGS) strictFlag(evidence[flag], flag);
  // Compares with false itself, so null or 0 is refused as well.
  refuseUnless(
    evidence.currentSegmentBlindSampleObserved === false && evidence.currentSegmentBlindSampleAudioSubmitted === false,
    '冻结时当前段不得已观察样本或已提交样本音频',
  );
  refuseUnless(
    evidence.formalSourceOnlyExecuted === false && evidence.formalSourceOnlyOutcome === 'NOT_RUN',
    '盲测前冻结不得声称已执行正式源码门',
  );
  refuseUnless(evidence.releaseEvidenceUsable === false, '盲测前冻结不得作为发布证据');
  // Either value passes here. The inspection later compares it with the source summary.
  strictFlag(evidence.gitWorktreeClean, 'gitWorktreeClean', '必须显式存在');
}

function inspectSession(value: unknown): void {
  const session = assertExactKeys(value, ['sessionIdSha256', 'segmentIndex', 'segmentIdSha256'], 'session');
  // Only digests of the session and segment ids are accepted, 64 lowercase hex digits each; a raw
  // id of another form is refused.
  refuseUnless(isHex(session.sessionIdSha256, 64) && isHex(session.segmentIdSha256, 64), '冻结会话脱敏标识格式无效');
  safeCount(session.segmentIndex, 'session.segmentIndex');
}

/** Returns the effective provider. */
function inspectSelection(value: unknown): unknown {
  const providers = ['effectiveProvider', 'primary', 'standby'];
  const selection = assertExactKeys(value, [...providers, 'fallback', 'reason', 'source'], 'providerSelection');
  // The normalized values are dropped: the check serves for its refusal, and the caller gets the
  // provider as it is stored.
  for (const field of providers) normalizeProvider(selection[field], `providerSelection.${field}`);
  strictFlag(selection.fallback, 'providerSelection.fallback');
  refuseUnless(selection.source === SELECTION_SOURCE, 'providerSelection.source 无效');
  boundedText(120)(selection.reason, 'providerSelection.reason');
  return selection.effectiveProvider;
}

function inspectConfiguration(value: unknown, effectiveProvider: unknown): void {
  const label = 'configurationSummary';
  const summary = assertExactKeys(value, SUMMARY_FIELDS, label);
  // Ties the summary to the selection. Evidence that selects volcengine but summarises settings
  // for qwen is refused here.
  refuseUnless(summary.provider === effectiveProvider, '冻结配置未绑定有效服务选择');
  assertExactKeys(summary.publicChat, PUBLIC_CHAT_FIELDS, `${label}.publicChat`);
  const configs = assertExactKeys(summary.providerConfigs, ['qwen', 'volcengine'], `${label}.providerConfigs`);
  assertExactKeys(configs.qwen, QWEN_FIELDS, `${label}.providerConfigs.qwen`);
  assertExactKeys(configs.volcengine, VOLCENGINE_FIELDS, `${label}.providerConfigs.volcengine`);
}

export function inspectBlindTestFreezeEvidence(value: unknown): true {
  // Returns a copy and refuses getters, so the checks below read the same top-level values that
  // the aggregate digest is computed from.
  const evidence = assertExactKeys(value, [...AGGREGATED_FIELDS, ...OTHER_FIELDS], 'blindTestFreezeEvidence');
  inspectClaims(evidence);
  inspectSession(evidence.session);
  const effectiveProvider = inspectSelection(evidence.providerSelection);
  normalizeCredentialStatuses(evidence.credentialStatuses, 'credentialStatuses');
  const { gitWorktreeClean } = normalizeSourceFreezeSummary(evidence.sourceFreezeSummary, 'sourceFreezeSummary');
  normalizeRuntimeArtifactBinding(evidence.runtimeArtifactBinding, 'runtimeArtifactBinding');
  inspectConfiguration(evidence.configurationSummary, effectiveProvider);
  const privacy = assertExactKeys(evidence.privacy, PRIVACY_FLAGS, 'privacy');
  refuseUnless(
    Object.values(privacy).every((flag) => flag === false),
    '冻结证据隐私边界必须全部为 false',
  );
  // The flag stands both at the top level and inside the source summary, and the two must agree.
  refuseUnless(evidence.gitWorktreeClean === gitWorktreeClean, 'gitWorktreeClean 与源码冻结摘要不一致');
  // The complete settings and the context are not in the record, so their digests cannot be
  // recomputed here and are checked for form.
  for (const field of DIGEST_FIELDS) refuseUnless(isHex(evidence[field], 64), `${field} 格式无效`);
  // Comes after the form checks, so a malformed digest is refused under its own name. Changing a
  // covered field, say segmentIndex from 0 to 1, gives another digest and fails here.
  refuseUnless(evidence.aggregateSha256 === aggregateDigest(evidence), 'aggregateSha256 不匹配');
  return true;
}
