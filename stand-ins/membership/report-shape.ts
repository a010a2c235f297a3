// What the service accepts as a problem report. It shares no code with the host's builder, so that it can catch a leak.
import { isPlainRecord } from '../../desktop/src/shared/values.ts';

type Check = (value: unknown) => boolean;

const among =
  (...choices: unknown[]): Check =>
  (value) =>
    choices.includes(value);
const word = (words: string): Check => among(...words.split(/\s+/));
const fitting =
  (pattern: RegExp): Check =>
  (value) =>
    typeof value === 'string' && pattern.test(value);
const between =
  (low: number, high: number): Check =>
  (value) =>
    Number.isInteger(value) && Number(value) >= low && Number(value) <= high;
const orNull =
  (check: Check): Check =>
  (value) =>
    value === null || check(value);
/** A member may be missing, but there may be no other. */
const only =
  (members: Record<string, Check>): Check =>
  (value) =>
    isPlainRecord(value) &&
    Object.entries(value).every(([name, member]) => Object.hasOwn(members, name) && members[name]!(member));

const flag = among(true, false);
const time = fitting(/^\d{4}-\d\d-\d\dT[\d:.]{12}Z$/);
const count = orNull(between(0, 1e9));
const provider = word('qwen volcengine none');

const session = only({
  provider: orNull(provider),
  outputMode: orNull(word('voice subtitles original')),
  lifecycleComplete: flag,
  dataPath: only({
    localPreflightPcmChunks: count,
    capturedProviderPcmChunks: count,
    sentProviderPcmChunks: count,
    sentProviderPcmBytes: count,
    failedProviderPcmSendChunks: count,
    sentProviderAudioMs: count,
    suppressedProviderPcmChunks: count,
    providerResponseEvidenceEvents: count,
    providerErrorEvents: count,
    diagnosis: orNull(
      word(`no-audio-captured provider-ingress-blocked provider-send-failed provider-error-observed
      provider-response-not-observed provider-response-observed`),
    ),
    responseEvidenceMeaning: among('provider_response_events_observed_not_per_frame_server_acknowledgement'),
  }),
  inputQuality: only({
    level: orNull(word('good degraded unsafe insufficient-evidence')),
    observedChunks: count,
    candidateRejections: count,
    clippingChunks: count,
  }),
});

const event = only({
  at: time,
  type: word(`runtime.started runtime.stopped runtime.start_failed connection.probe_completed proxy.probe
      direct.gateway.upgrade_failed membership.local_service_failed session.renderer_stopped
      provider.error provider.translation_socket_closed provider.translation_socket_close_requested
      provider.translation_reconnect_failed provider.translation_rollover_failed
      provider.runtime_failure_decision microphone.started audio.context_resume_failed
      audio.input_recovery_failed app.started session.renderer_started hosted.transport.error`),
  detail: only({
    provider,
    closeCode: between(0, 4999),
    statusCode: between(100, 599),
    connectionGeneration: between(0, 1e9),
    actualProviderCall: flag,
    code: word(`SESSION_INVALID SESSION_EXPIRED SESSION_REVOKED SESSION_REPLACED ACCOUNT_FROZEN
      MEMBERSHIP_UNREACHABLE MEMBERSHIP_NOT_CONFIGURED HOSTED_UNAVAILABLE RESOURCE_BUSY
      ADMISSION_BUSY WALLET_INSUFFICIENT MODEL_CAPABILITY_UNSUPPORTED METER_UNAVAILABLE ECONNREFUSED
      ECONNRESET ETIMEDOUT ENOTFOUND EAI_AGAIN EPROTO UNKNOWN`),
    providerErrorCategory: word('authentication quota rate-limit network invalid-request server unknown'),
  }),
});

export const isAcceptableReport = only({
  schemaVersion: among(1),
  generatedAt: time,
  app: only({
    version: fitting(/^\d+\.\d+\.\d+(-[A-Za-z\d.-]+)?$/),
    platform: fitting(/^((win32|darwin|linux)-(x64|arm64)|unknown)$/),
    packaged: flag,
  }),
  configuration: only({
    provider,
    connectionMode: word('direct proxy'),
    outputMode: word('voice subtitles original unknown'),
    targetLanguage: fitting(/^([a-z]{2,3}(-[A-Za-z]{2,4})?)?$/),
  }),
  sessionDiagnostics: only({ current: orNull(session), recent: orNull(session) }),
  recentEvents: (events) => Array.isArray(events) && events.length <= 120 && events.every(event),
});
