// The records that a freeze is made of. The evidence repeats three of them, and is checked by the same tables.
import {
  boundedText,
  choiceOf,
  exactRecord,
  hexText,
  normalizeProvider,
  safeCount,
  strictFlag,
} from './field-checks.ts';

/**
 * The one accepted schema name. A binding with a different name is refused, so this must change
 * together with the script that writes it.
 */
const RUNTIME_BINDING_SCHEMA = 'runtime-artifact-binding-v2';

/**
 * A table from field name to check, where a check takes the value and a label for its error
 * messages. The result is itself such a check, so tables can be nested, as `credentialStatus`
 * does.
 */
export const normalizeRuntimeMetadata = exactRecord({
  segmentIndex: safeCount,
  preflightProviderCallObserved: strictFlag,
  priorSegmentBlindSampleMayHaveBeenObserved: strictFlag,
  publicChatStartDispatchedBeforeFreeze: strictFlag,
  sessionId: boundedText(160),
  segmentId: boundedText(160),
  effectiveProvider: normalizeProvider,
  primary: normalizeProvider,
  standby: normalizeProvider,
  // Does not refuse a wrong type: whatever is not exactly `true`, such as the text "true" or 1,
  // becomes `false`.
  fallback: (value) => value === true,
  reason: boundedText(120),
});

const statusFields = exactRecord({
  configured: strictFlag,
  authMode: choiceOf(['none', 'api-key', 'legacy'], 20, '不受支持'),
});

/**
 * Adds the rule that spans both fields: `configured` holds exactly when `authMode` is not "none".
 * So `{ configured: false, authMode: 'api-key' }` is refused, although each field is valid by
 * itself.
 */
function credentialStatus(value: unknown, label: string) {
  const status = statusFields(value, label);
  if (!status.configured && status.authMode !== 'none') throw new Error(`${label} 未配置时 authMode 必须为 none`);
  if (status.configured && status.authMode === 'none') throw new Error(`${label} 已配置时 authMode 不能为 none`);
  return status;
}

export const normalizeCredentialStatuses = exactRecord({
  qwen: credentialStatus,
  volcengine: credentialStatus,
  vodivezi: credentialStatus,
});

export const normalizeSourceFreezeSummary = exactRecord({
  gitHead: hexText(40),
  fileCount: safeCount,
  sourceInventorySha256: hexText(64),
  // Wrapped in a function only to hand over its own wording for the refusal.
  gitWorktreeClean: (value, label) => strictFlag(value, label, '必须显式为布尔值'),
});

export const normalizeRuntimeArtifactBinding = exactRecord({
  dependencyFileCount: safeCount,
  dependencyIdentitySha256: hexText(64),
  electronExecutableBytes: safeCount,
  electronExecutableSha256: hexText(64),
  electronVersionSpec: boundedText(240),
  mainEntry: boundedText(240),
  packageManager: boundedText(240),
  preloadEntry: boundedText(240),
  rendererFileCount: safeCount,
  rendererRoot: boundedText(240),
  runtimeArtifactSha256: hexText(64),
  runtimeBytesSha256: hexText(64),
  runtimeFileCount: safeCount,
  schemaVersion: choiceOf([RUNTIME_BINDING_SCHEMA], 240, `必须为 ${RUNTIME_BINDING_SCHEMA}`),
  totalBytes: safeCount,
});

/**
 * Both types are derived from the tables, so a field added there is at once demanded by the
 * compiler wherever a summary is built, as in `collectBlindTestRuntimeIdentity`.
 */
export type SourceFreezeSummary = ReturnType<typeof normalizeSourceFreezeSummary>;
export type RuntimeArtifactBinding = ReturnType<typeof normalizeRuntimeArtifactBinding>;
