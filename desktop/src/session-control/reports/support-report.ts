// The local problem report: counts, flags and names, never a key, a device id, a channel or a spoken word. Whatever is
// missing or malformed in the input gets a default, because a report must still come out of a broken installation.
import { redactForLog } from '../../base/redaction.ts';
import type { LoggingHealth } from '../../shared/host/operations.ts';
import { OUTPUT_MODES, SCOPE_KEYS, type Settings } from '../../shared/host/settings.ts';
import {
  PROVIDERS,
  type CredentialStatus,
  type CredentialStatuses,
  type DirectStatus,
  type DirectStatuses,
} from '../../shared/providers/provider-types.ts';
import { publicChatAnswerCount } from '../../shared/public-chat/public-chat-settings.ts';
import type { SessionMetricsSnapshot } from '../../shared/session-control/metrics/metrics-snapshot.ts';
import { allowedString, safeBoolean, safeCount } from '../../shared/session-control/metrics/value-rules.ts';
import { fieldsOf, type Unchecked } from '../../shared/unchecked.ts';
import { isPlainRecord, recordOf, textOf } from '../../shared/values.ts';
import type { Installation, MemoryCounts } from '../ports.ts';
import { publicSessionDiagnostics } from './session-diagnostics.ts';
import { newestEvents, publicSupportEvent } from './support-events.ts';

/** The types of what the host hands over, so that a renamed field no longer compiles here. The values are checked. */
interface ReportSources extends Installation {
  /**
   * Read through `configurationView`, which passes on names, flags and short labels but no device
   * id or channel.
   */
  readonly settings: Settings;
  readonly credentialStatuses: CredentialStatuses;
  readonly providerStatuses: DirectStatuses;
  readonly memory: MemoryCounts | null;
  readonly publicChatStatus: object;
  readonly runtime: object | null;
  readonly sessionMetrics: Readonly<Record<'current' | 'recent', SessionMetricsSnapshot | null>>;
  readonly diagnosticHealth: { readonly logger: LoggingHealth; readonly metrics: { readonly ok: boolean } };
  /** As they were read from the log files. */
  readonly recentEvents: readonly unknown[];
  /**
   * Replaced by the present time if it is no string.
   */
  readonly generatedAt: string;
}

/**
 * Makes each source optional and its content unchecked, so the compiler holds the builder to
 * handling absent and malformed values.
 */
export type SupportReportInput = { readonly [Name in keyof ReportSources]?: Unchecked<ReportSources[Name]> };

/**
 * Fixed statements, not worked out from the report's content. Whoever adds a field to the report
 * has to see that they still hold.
 */
const PRIVACY = {
  credentialsIncluded: false,
  rawMemoryEntriesIncluded: false,
  rawAudioIncluded: false,
  fullTranscriptIncluded: false,
  chatMessagesIncluded: false,
  chatTranslationsIncluded: false,
  manualReplyPreviewsIncluded: false,
  publicChatAnswersIncluded: false,
} as const;

/**
 * `||` lets an empty text take the fallback as well. The cut comes last and so applies to the
 * fallback too.
 */
const label = (value: unknown, maximum: number, fallback = '') => (textOf(value) || fallback).slice(0, maximum);
/**
 * `Number.isFinite` does not convert, so the text '16000' gives 0, as do NaN and Infinity.
 * Negative numbers and fractions pass unchanged.
 */
const figure = (value: unknown) => (Number.isFinite(value) ? Number(value) : 0);
const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);
/**
 * Accepts 1 to 41 letters and digits, starting with a letter: `apiKey` passes, `api_key` does not.
 * This keeps entries that do not look like a plain field name out of the report.
 */
const isFieldName = (name: unknown) => typeof name === 'string' && /^[a-z][a-z0-9]{0,40}$/i.test(name);

/**
 * Runs only for a record, but the logger or the metrics inside it may still be missing, so each is
 * opened separately.
 */
function healthView({ logger, metrics }: NonNullable<SupportReportInput['diagnosticHealth']>) {
  return {
    loggingHealthy: safeBoolean(fieldsOf(logger).ok),
    droppedLogRecords: safeCount(fieldsOf(logger).droppedRecords),
    metricsCheckpointHealthy: safeBoolean(fieldsOf(metrics).ok),
    acknowledgementMeaning: 'queued_and_observed_health_not_per_snapshot_durable_write_receipt',
  };
}

/**
 * Ids, the channel and the memory scope are reduced to whether they are set; for the scope, the
 * names of the filled fields are listed without their values. An unknown connection mode reads as
 * `direct`, an unknown output mode as `unknown`.
 */
function configurationView(given: Unchecked<Settings>) {
  const settings = fieldsOf(given);
  const scope = fieldsOf(settings.memoryScope);
  const chat = fieldsOf(settings.publicChat);
  return {
    connectionMode: settings.connectionMode === 'proxy' ? 'proxy' : 'direct',
    // The platform route has only Qwen, whatever is chosen for the seller's own keys.
    provider: settings.provider === 'volcengine' && settings.apiSource !== 'platform' ? 'volcengine' : 'qwen',
    targetLanguage: label(settings.targetLanguage, 20),
    outputMode: allowedString(settings.outputMode, OUTPUT_MODES) ?? 'unknown',
    microphoneSelected: Boolean(settings.microphoneId),
    outputDeviceSelected: Boolean(settings.outputDeviceId),
    presenterStyle: label(settings.presenterStyle, 40, 'natural'),
    memoryScopeFieldsSet: SCOPE_KEYS.filter((field) => scope[field]),
    publicChatEnabled: Boolean(chat.enabled),
    publicChatBidirectionalTranslation: Boolean(chat.enabled),
    publicChatAutoReplyEnabled: Boolean(chat.autoReplyEnabled),
    publicChatChannelConfigured: Boolean(chat.channel),
    publicChatAnswerCount: publicChatAnswerCount(chat),
  };
}

/**
 * Tells whether and how credentials are set, without reading a key. The field names are filtered
 * before the cut to ten, so malformed entries take no places: of 12 names with 3 malformed, the
 * other 9 are all listed.
 */
function credentialView(given: Unchecked<CredentialStatus>) {
  const status = fieldsOf(given);
  return {
    configured: Boolean(status.configured),
    authMode: allowedString(status.authMode, ['api-key', 'legacy']) ?? 'none',
    presentFields: listOf(status.presentFields).filter(isFieldName).slice(0, 10),
    updatedAt: label(status.updatedAt, 40),
  };
}

/**
 * A provider without a status gets false for the four flags and a sample rate of 0.
 */
function providerView(given: Unchecked<DirectStatus>) {
  const status = fieldsOf(given);
  const flags = ['configured', 'connectionReady', 'credentialReady', 'splitTtsConfigured'] as const;
  return { ...recordOf(flags, (flag) => Boolean(status[flag])), audioSampleRate: figure(status.audioSampleRate) };
}

/**
 * Takes the counts from the summaries and leaves the entries alone. Without memory data the
 * figures are 0, the flags false and the mode `unknown`.
 */
function memoryView(given: Unchecked<MemoryCounts>) {
  const memory = fieldsOf(given);
  const summary = fieldsOf(memory.summary);
  return {
    schemaVersion: figure(memory.schemaVersion),
    enabled: Boolean(memory.enabled),
    activeEntries: figure(summary.active),
    totalEntries: figure(summary.total),
    pendingCandidates: figure(fieldsOf(memory.candidateSummary).pending),
    retrievalMode: label(memory.retrievalMode, 80, 'unknown'),
    ftsIndexAvailable: Boolean(memory.ftsIndexAvailable),
  };
}

/**
 * Can be called without an argument: each part falls back on its own, so one broken source does
 * not cost the others.
 */
export function buildSupportReport(input: SupportReportInput = {}) {
  const credentials = fieldsOf(input.credentialStatuses);
  const providers = fieldsOf(input.providerStatuses);
  // Destructuring is possible even without metrics, because `fieldsOf` stands in between; both
  // sessions are then reported as null.
  const { current, recent } = fieldsOf(input.sessionMetrics);
  // `diagnosticHealth` is left out entirely if it was not given, since spreading `false` adds no
  // key. The chat status, the runtime and the capability boundary have no fixed fields here, so
  // they are redacted as a whole instead of picked field by field. The events are selected first
  // and then cleaned, so the ranking sees the types as logged and at most 120 records have to be
  // redacted.
  return {
    schemaVersion: 1,
    generatedAt: typeof input.generatedAt === 'string' ? input.generatedAt : new Date().toISOString(),
    ...(isPlainRecord(input.diagnosticHealth) && { diagnosticHealth: healthView(input.diagnosticHealth) }),
    app: {
      name: label(input.appName, 80, '汀帆同传'),
      version: label(input.version, 40, 'unknown'),
      packaged: Boolean(input.packaged),
      platform: label(input.platform, 80, 'unknown'),
    },
    startup: { previousRunUnclean: Boolean(input.previousRunUnclean) },
    currentConfiguration: configurationView(input.settings),
    credentials: recordOf([...PROVIDERS, 'vodivezi'], (name) => credentialView(credentials[name])),
    providers: recordOf(PROVIDERS, (name) => providerView(providers[name])),
    memory: memoryView(input.memory),
    publicChat: redactForLog(input.publicChatStatus ?? null),
    runtime: redactForLog(input.runtime ?? null),
    sessionDiagnostics: { current: publicSessionDiagnostics(current), recent: publicSessionDiagnostics(recent) },
    capabilityBoundary: redactForLog(input.capabilityBoundary ?? {}),
    recentEvents: newestEvents(listOf(input.recentEvents)).map(publicSupportEvent),
    privacy: PRIVACY,
  };
}

/**
 * Derived from the builder, so a change to the report's shape reaches the code that uses this type
 * at compile time.
 */
export type SupportReport = ReturnType<typeof buildSupportReport>;
