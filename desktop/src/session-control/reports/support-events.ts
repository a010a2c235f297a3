// The form in which a log record may stand in a report: without texts, paths, messages or the session's id.
import { sha256Digest } from '../../base/digest.ts';
import { redactForLog } from '../../base/redaction.ts';
import { WINDOW_OBSERVER } from '../../shared/host/operations.ts';
import { allowedString, safeRawSha256, safeTimestamp } from '../../shared/session-control/metrics/value-rules.ts';
import { asRecord, isOneOf, isPlainRecord, textOf, type PlainRecord } from '../../shared/values.ts';
import { normalizeTranslationProgress } from '../metrics/translation-progress.ts';

export const MAX_RECENT_EVENTS = 120;

/** The only events that reach the membership service. */
const CLOUD_EVENT_TYPES = [
  'runtime.started',
  'runtime.stopped',
  'runtime.start_failed',
  'connection.probe_completed',
  'proxy.probe',
  'direct.gateway.upgrade_failed',
  'membership.local_service_failed',
  'session.renderer_stopped',
  'provider.error',
  'provider.translation_socket_closed',
  'provider.translation_socket_close_requested',
  'provider.translation_reconnect_failed',
  'provider.translation_rollover_failed',
  'provider.runtime_failure_decision',
  'microphone.started',
  'audio.context_resume_failed',
  'audio.input_recovery_failed',
  'app.started',
  'session.renderer_started',
  'hosted.transport.error',
];

/** The service has no types of its own for these. */
const NEAREST_TYPES: readonly (readonly [ownType: RegExp, type: string, code?: string])[] = [
  // A key that is refused at the start, and a separate voice that fails.
  [/^(?:provider\.translation_session_rejected|\w+\.tts\.observable_error)$/, 'provider.error'],
  // A provider that hangs reports no error.
  [/^provider\.upstream_stalled$/, 'provider.error', 'ETIMEDOUT'],
  // Not a muted one: the seller's own mute key would read as a microphone that keeps failing.
  [/^microphone\.(?:open_failed|track_ended)$/, 'audio.input_recovery_failed'],
  // Otherwise a crash, or a membership that has ended the session, reads as if the seller had.
  [/^process_gone$/, 'session.renderer_stopped', 'UNKNOWN'],
  [/^membership\.finish-current-sentence-and-stop$/, 'runtime.stopped', 'UNKNOWN'],
];

const SUPPORT_EVENT_FORBIDDEN_KEY =
  /(?:text|transcript|translation|audio|cookie|authorization|token|secret|password|api.?key|raw.?error|path|message|reason|error)$/i;
const PROGRESS = 'renderer.translation.progress_snapshot';

const ownTypeOf = (type: unknown) => textOf(type).replace(/^renderer\./, '');
const nearestTo = (type: unknown) => NEAREST_TYPES.find(([pattern]) => pattern.test(ownTypeOf(type)));

/** The type under which the service takes the record; null for one that stays on this computer. */
export function reportableType(type: unknown): string | null {
  return allowedString(nearestTo(type)?.[1] ?? ownTypeOf(type), CLOUD_EVENT_TYPES);
}

/** What the type itself says, in a code that the service knows, for a record without such a code. */
export const codeOfType = (type: unknown): string | undefined => nearestTo(type)?.[2];

/**
 * The newest events, in their order. A live session writes 120 routine records in 40 seconds. So the reportable ones come
 * first, then the newest of each type, which may be the only trace of a problem, and the rest gets the room that is left. On
 * a bad line, the reportable ones of an evening would fill it all, so half of the room is kept for the others. Among the
 * reportable ones too, the newest of each type goes first: a provider's connection is renewed every few minutes.
 */
export function newestEvents<Event>(events: readonly Event[], limit = MAX_RECENT_EVENTS): Event[] {
  const types = events.map((event) => textOf(asRecord(event).type));
  const newest = new Map(types.map((type, index) => [type, index]));
  const isReportable = (index: number) => reportableType(types[index]) !== null;
  const isNewestOfType = (index: number) => newest.get(types[index]!) === index;
  const ranks: [room: number, isWanted: (index: number) => boolean][] = [
    [limit, (index) => isReportable(index) && isNewestOfType(index)],
    [Math.ceil(limit / 2), isReportable],
    [limit, isNewestOfType],
    [limit, isReportable],
    [limit, () => true],
  ];
  const kept = new Set<number>();
  for (const [room, isWanted] of ranks)
    for (let index = events.length - 1; index >= 0 && kept.size < room; index--) if (isWanted(index)) kept.add(index);
  return events.filter((_event, index) => kept.has(index));
}

/** Lets support match a session's records with its diagnostics without learning its id. */
export function sessionReferenceOf(sessionId: unknown): string | null {
  return typeof sessionId === 'string' && /^[\w:-]{1,120}$/.test(sessionId) ? sha256Digest(sessionId) : null;
}

/** The fixed form of a record about a hung window or a progress point; null for any other record. */
export function sessionBoundEvent(record: PlainRecord): PlainRecord | null {
  const event = (type: string, detail: unknown) => ({
    at: safeTimestamp(record.at),
    type,
    sessionReference: sessionReferenceOf(record.sessionId) ?? safeRawSha256(record.sessionReference),
    detail,
  });
  if (isOneOf(record.type, ['translation.progress_snapshot', PROGRESS]))
    return event(PROGRESS, normalizeTranslationProgress(record.detail));
  if (!isOneOf(record.type, ['window.unresponsive', 'window.responsive'])) return null;
  return event(record.type, {
    windowRole: asRecord(record.detail).windowRole === 'main' ? 'main' : 'overlay',
    observedBy: WINDOW_OBSERVER,
    automaticAction: 'none',
    rawTextPersisted: false,
    rawAudioPersisted: false,
  });
}

/** For a redacted value, whose depth is already bounded. */
function withoutContent(value: unknown): unknown {
  if (typeof value === 'string') return value.slice(0, 240);
  if (Array.isArray(value)) return value.slice(0, 40).map(withoutContent);
  if (!isPlainRecord(value)) return value;
  const allowed = Object.entries(value).filter(([key]) => !SUPPORT_EVENT_FORBIDDEN_KEY.test(key));
  return Object.fromEntries(allowed.map(([key, member]) => [key, withoutContent(member)]));
}

export function publicSupportEvent(record: unknown): unknown {
  return sessionBoundEvent(asRecord(record)) ?? withoutContent(redactForLog(record));
}
