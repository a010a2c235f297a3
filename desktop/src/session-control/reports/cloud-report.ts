// The only report that leaves the machine. Every text in it comes from a closed list or fits a narrow pattern.
import { CONNECTION_MODES, OUTPUT_MODES } from '../../shared/host/settings.ts';
import { orElse, whole } from '../../shared/readers.ts';
import {
  allowedString,
  safeBoolean,
  safeCount,
  safeTimestamp,
  type ValueRule,
} from '../../shared/session-control/metrics/value-rules.ts';
import { SESSION_PROVIDERS } from '../../shared/session-control/metrics/vocabulary.ts';
import { asRecord, type PlainRecord } from '../../shared/values.ts';
import { publicSessionDiagnostics, type SessionDiagnostics } from './session-diagnostics.ts';
import { codeOfType, MAX_RECENT_EVENTS, reportableType } from './support-events.ts';
import type { SupportReport } from './support-report.ts';

/**
 * Codes must match exactly. A local code with another name needs an entry in the renaming table of
 * the `code` rule below, or it is left out of the report.
 */
const CLOUD_ERROR_CODES = [
  'SESSION_INVALID',
  'SESSION_EXPIRED',
  'SESSION_REVOKED',
  'SESSION_REPLACED',
  'ACCOUNT_FROZEN',
  'MEMBERSHIP_UNREACHABLE',
  'MEMBERSHIP_NOT_CONFIGURED',
  'HOSTED_UNAVAILABLE',
  'RESOURCE_BUSY',
  'ADMISSION_BUSY',
  'WALLET_INSUFFICIENT',
  'MODEL_CAPABILITY_UNSUPPORTED',
  'METER_UNAVAILABLE',
  'ECONNREFUSED',
  'ECONNRESET',
  'ETIMEDOUT',
  'ENOTFOUND',
  'EAI_AGAIN',
  'EPROTO',
  'UNKNOWN',
];

const ERROR_CATEGORIES = ['authentication', 'quota', 'rate-limit', 'network', 'invalid-request', 'server', 'unknown'];
/**
 * Any other platform is reported as "unknown".
 */
const PLATFORMS = ['win32-x64', 'win32-arm64', 'darwin-x64', 'darwin-arm64', 'linux-x64', 'linux-arm64'];

/** The service knows fewer words than the local report uses; `renamed` gives the nearest one. */
function cloudWord(words: readonly string[], renamed: Readonly<Record<string, string>>): ValueRule<string> {
  // A Map compares values of any type and knows no inherited names, so a value such as
  // "constructor" finds nothing.
  const nearest = new Map<unknown, string>(Object.entries(renamed));
  // A renamed word must still be on the list. For example, "auth" becomes "authentication" and
  // passes, while a word found in neither table gives no value.
  return (value) => allowedString(nearest.get(value) ?? value, words);
}

/**
 * Serves both as the checks and as the list of fields that may leave: a detail without a rule here
 * is dropped, whatever it holds. A rule answers null for a value that does not fit.
 */
const DETAIL_RULES: Readonly<Record<string, ValueRule<unknown>>> = {
  provider: (value) => allowedString(value, SESSION_PROVIDERS),
  closeCode: orElse(whole(0, 4999), null),
  statusCode: orElse(whole(100, 599), null),
  connectionGeneration: safeCount,
  actualProviderCall: safeBoolean,
  code: cloudWord(CLOUD_ERROR_CODES, {
    DIRECT_PROVIDER_UNVERIFIED: 'MODEL_CAPABILITY_UNSUPPORTED',
    DIRECT_NOT_ENABLED: 'HOSTED_UNAVAILABLE',
    offline_grace_ended: 'MEMBERSHIP_UNREACHABLE',
  }),
  providerErrorCategory: cloudWord(ERROR_CATEGORIES, {
    auth: 'authentication',
    entitlement: 'authentication',
    'provider-internal': 'server',
    'audio-input': 'invalid-request',
    language: 'invalid-request',
    configuration: 'invalid-request',
    parameter: 'invalid-request',
    model: 'unknown',
    workspace: 'unknown',
    region: 'unknown',
    other: 'unknown',
  }),
};

/**
 * Reduces an event's detail to the fields with a rule. The code can come from three places, in
 * rising priority: the event's type, `reasonCode`, and the detail's own `code`.
 */
function cloudDetail(detail: PlainRecord, typeCode: string | undefined): PlainRecord {
  // The spread comes last, so `reasonCode` is used only when the detail has no `code` of its own.
  const given: PlainRecord = { code: detail.reasonCode, ...detail };
  // Goes through the rules and not through the detail, so an unexpected field is not even looked
  // at.
  const checked = Object.entries(DETAIL_RULES).map(([name, rule]) => [name, rule(given[name])] as const);
  // Null values are removed before the merge. Otherwise a `code` that failed its rule would
  // overwrite the one known from the event's type.
  return { ...(typeCode && { code: typeCode }), ...Object.fromEntries(checked.filter(([, value]) => value !== null)) };
}

/**
 * An event without a reportable type or a valid time is dropped whole. The code is derived from
 * the type as it was recorded, not from the checked one.
 */
function cloudEvent(event: PlainRecord) {
  const type = reportableType(event.type);
  const at = safeTimestamp(event.at);
  return type && at ? { at, type, detail: cloudDetail(asRecord(event.detail), codeOfType(event.type)) } : null;
}

/** Checks the local figures again, and leaves out the session's reference, start time and progress. */
function cloudDiagnostics(local: SessionDiagnostics | null): SessionDiagnostics | null {
  if (!local) return null;
  const { provider, outputMode, lifecycleComplete, dataPath, inputQuality } = local;
  // The local figures are grouped, while the function below reads them as flat audio fields, so
  // the nested names are mapped back, such as `inputQuality.level` to `inputQualityLevel`.
  const audio = {
    ...dataPath,
    dataPathDiagnosis: dataPath.diagnosis,
    inputQualityLevel: inputQuality.level,
    inputQualityObservedChunks: inputQuality.observedChunks,
    inputQualityCandidateRejections: inputQuality.candidateRejections,
    inputQualityClippingChunks: inputQuality.clippingChunks,
  };
  // Only what is named here is passed on, so a new local figure does not reach the cloud report by
  // itself.
  return publicSessionDiagnostics({ provider, outputMode, evidenceBoundary: { lifecycleComplete }, audio });
}

/**
 * The length limit is needed because the suffix has none in the pattern. "1.4.0" and
 * "1.4.0-beta.2" fit, but "v1.4.0" does not.
 */
const isVersion = (text: string) => text.length <= 40 && /^\d+\.\d+\.\d+(?:-[A-Za-z0-9.-]+)?$/.test(text);
/**
 * Fits "en", "en-US" and "zh-Hans", but not "EN" or a tag with three parts.
 */
const isLanguage = (text: string) => /^[a-z]{2,3}(?:-[A-Za-z]{2,4})?$/.test(text);

/**
 * Copies nothing wholesale: each part is rebuilt from checked values. A configuration value that
 * fails its check is replaced by a fixed word, or by empty text for the language, so the shape
 * stays the same.
 */
export function buildCloudSupportReport(report: SupportReport) {
  const { app, currentConfiguration: configuration, sessionDiagnostics: sessions } = report;
  // The limit on events is applied after the unfit ones are gone, so they take no places. Cutting
  // from the end keeps the last ones in the local report's order.
  return {
    schemaVersion: 1,
    generatedAt: safeTimestamp(report.generatedAt) ?? new Date().toISOString(),
    app: {
      version: isVersion(app.version) ? app.version : '0.0.0',
      platform: allowedString(app.platform, PLATFORMS) ?? 'unknown',
      packaged: app.packaged,
    },
    configuration: {
      provider: allowedString(configuration.provider, SESSION_PROVIDERS) ?? 'none',
      connectionMode: allowedString(configuration.connectionMode, CONNECTION_MODES) ?? 'direct',
      outputMode: allowedString(configuration.outputMode, OUTPUT_MODES) ?? 'unknown',
      targetLanguage: isLanguage(configuration.targetLanguage) ? configuration.targetLanguage : '',
    },
    sessionDiagnostics: { current: cloudDiagnostics(sessions.current), recent: cloudDiagnostics(sessions.recent) },
    recentEvents: report.recentEvents.flatMap((event) => cloudEvent(asRecord(event)) ?? []).slice(-MAX_RECENT_EVENTS),
  };
}
