// Turns everything that can shape a segment into one record that checks itself. Private values enter only as digests.
import type { Settings } from '../../shared/host/settings.ts';
import { asRecord, deepFreeze, recordOf, type PlainRecord } from '../../shared/values.ts';
import { sha256Canonical } from '../canonical-json.ts';
import { buildConfigurationSummary } from './configuration-summary.ts';
import { assertExactKeys, boundedText } from './field-checks.ts';
import {
  aggregateDigest,
  BLIND_TEST_FREEZE_EVIDENCE_CLASS,
  BLIND_TEST_FREEZE_SCHEMA_VERSION,
  inspectBlindTestFreezeEvidence,
  PRIVACY_FLAGS,
  SELECTION_SOURCE,
} from './freeze-evidence.ts';
import {
  normalizeCredentialStatuses,
  normalizeRuntimeArtifactBinding,
  normalizeRuntimeMetadata,
  normalizeSourceFreezeSummary,
} from './freeze-input.ts';
import { assertSafeHashedInput } from './value-trees.ts';

/**
 * Turns a loosely typed input into the checked evidence record of one segment. The settings are
 * completed by the host's callback and kept as a summary and a digest. The session context is kept
 * as a digest, with its credential statuses and part of its metadata readable beside it, and the
 * source and artifact summaries are stored with digests of their own. An aggregate digest is then
 * set, the record is inspected, and it is frozen. Nothing is kept between calls, and a refusal
 * throws instead of returning a partial record.
 */
const SNAPSHOT_FIELDS = ['sessionMemory', 'productSnapshot', 'marketSnapshot', 'publicChatSnapshot'] as const;
const INPUT_FIELDS = [
  ...SNAPSHOT_FIELDS,
  'runtimeMetadata',
  'credentialStatuses',
  'generatedAt',
  'rawSavedSettings',
  'sourceFreezeSummary',
  'runtimeArtifactBinding',
] as const;
const SAMPLE_FIELDS = ['sampletext', 'sourcetext', 'translation', 'videopath', 'videoname', 'samplehash'];

/**
 * Used when the metadata declares that no earlier segment can have shown a sample. That flag
 * decides, not segmentIndex.
 */
const FIRST_SEGMENT_BOUNDARY =
  '该文件只证明当前初始段在开麦提交音频前，真实预检选定的有效服务、脱敏运行配置、会话上下文、源码和实际运行产物身份已冻结；当前段尚未观察盲测样本。预检供应商调用与公屏启动顺序由独立布尔字段明示；本文件未执行正式源码门，不能作为发布或现场验收通过证据。';
const LATER_SEGMENT_BOUNDARY =
  '旧段可能已经观察盲测样本；该文件只证明当前新段在开麦提交音频前，真实预检选定的有效服务、脱敏运行配置、会话上下文、源码和实际运行产物身份已重新冻结。预检供应商调用与公屏启动顺序由独立布尔字段明示；本文件未执行正式源码门，不能作为发布或现场验收通过证据。';

export type BlindTestFreezeInput = Readonly<Record<(typeof INPUT_FIELDS)[number], unknown>>;
/** The host's own completion of a settings record, with the presenter's style applied. */
export type CompleteSettings = (raw: PlainRecord) => Settings;

/**
 * The snapshots go into the context as given, after their check. Metadata, statuses and both
 * summaries are replaced by what their normalizers return, so the digests cover the normalized
 * values.
 */
function normalizeInput(given: BlindTestFreezeInput) {
  const input = assertExactKeys(given, INPUT_FIELDS, 'blindTestFreezeInput');
  const runtimeMetadata = normalizeRuntimeMetadata(input.runtimeMetadata, 'runtimeMetadata');
  const credentialStatuses = normalizeCredentialStatuses(input.credentialStatuses, 'credentialStatuses');
  const generatedAt = boundedText(40)(input.generatedAt, 'generatedAt');
  // boundedText only limits the length to 40 characters, so a word such as "yesterday" gets this
  // far; Date.parse gives NaN for it.
  if (Number.isNaN(Date.parse(generatedAt))) throw new Error('generatedAt 必须是有效时间');
  assertSafeHashedInput(input.rawSavedSettings, 'rawSavedSettings', SAMPLE_FIELDS);
  for (const field of SNAPSHOT_FIELDS) assertSafeHashedInput(input[field], field);
  return {
    generatedAt,
    rawSettings: asRecord(input.rawSavedSettings),
    context: { runtimeMetadata, credentialStatuses, ...recordOf(SNAPSHOT_FIELDS, (field) => input[field]) },
    source: normalizeSourceFreezeSummary(input.sourceFreezeSummary, 'sourceFreezeSummary'),
    binding: normalizeRuntimeArtifactBinding(input.runtimeArtifactBinding, 'runtimeArtifactBinding'),
  };
}

export function buildBlindTestFreezeEvidence(input: BlindTestFreezeInput, completeSettings: CompleteSettings) {
  const { generatedAt, rawSettings, context, source, binding } = normalizeInput(input);
  const { runtimeMetadata: metadata } = context;
  const { effectiveProvider, primary, standby, fallback, reason } = metadata;
  // The effective provider stands after the spread and so replaces the saved one. If qwen was
  // saved and the preflight chose volcengine, the summary and the digest describe volcengine.
  const settings = completeSettings({ ...rawSettings, provider: effectiveProvider });
  // The callback could still change the provider while completing the record, and the
  // configuration digest would then describe another service than providerSelection.
  if (settings.provider !== effectiveProvider) throw new Error('有效服务选择未进入冻结配置');

  // The fields stand in the order of the file.
  const evidence = {
    evidenceClass: BLIND_TEST_FREEZE_EVIDENCE_CLASS,
    schemaVersion: BLIND_TEST_FREEZE_SCHEMA_VERSION,
    generatedAt,
    session: {
      sessionIdSha256: sha256Canonical(metadata.sessionId),
      segmentIndex: metadata.segmentIndex,
      segmentIdSha256: sha256Canonical(metadata.segmentId),
    },
    providerSelection: { effectiveProvider, primary, standby, fallback, reason, source: SELECTION_SOURCE },
    credentialStatuses: context.credentialStatuses,
    configurationSummary: buildConfigurationSummary(settings),
    configurationSha256: sha256Canonical(settings),
    contextSha256: sha256Canonical(context),
    sourceFreezeSummary: source,
    sourceSha256: sha256Canonical(source),
    runtimeArtifactBinding: binding,
    runtimeArtifactSha256: sha256Canonical(binding),
    aggregateSha256: '',
    preflightProviderCallObserved: metadata.preflightProviderCallObserved,
    priorSegmentBlindSampleMayHaveBeenObserved: metadata.priorSegmentBlindSampleMayHaveBeenObserved,
    publicChatStartDispatchedBeforeFreeze: metadata.publicChatStartDispatchedBeforeFreeze,
    currentSegmentBlindSampleObserved: false,
    currentSegmentBlindSampleAudioSubmitted: false,
    formalSourceOnlyExecuted: false,
    formalSourceOnlyOutcome: 'NOT_RUN',
    releaseEvidenceUsable: false,
    gitWorktreeClean: source.gitWorktreeClean,
    privacy: recordOf(PRIVACY_FLAGS, () => false),
    boundary: metadata.priorSegmentBlindSampleMayHaveBeenObserved ? LATER_SEGMENT_BOUNDARY : FIRST_SEGMENT_BOUNDARY,
  };
  // Has to wait for the finished fields. aggregateSha256 is not among the fields that the digest
  // covers, so filling it in does not change the digest.
  evidence.aggregateSha256 = aggregateDigest(evidence);
  inspectBlindTestFreezeEvidence(evidence);
  // Freezing comes last, because assigning the aggregate to a frozen record would throw.
  return deepFreeze(evidence);
}

export type BlindTestFreezeEvidence = ReturnType<typeof buildBlindTestFreezeEvidence>;
