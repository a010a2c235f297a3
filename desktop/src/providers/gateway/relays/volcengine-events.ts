// Converts between the page's events and Volcengine's speech translation messages, and builds the log record of a real
// dial.
import { canonicalHostname, isOfficialProviderEndpointHost } from '../../../shared/providers/provider-endpoints.ts';
import type { VolcengineTranslationEvent } from '../../../shared/providers/realtime-events.ts';
import { asRecord, textOf } from '../../../shared/values.ts';
import { isSupportedTarget } from '../../catalog/provider-catalog.ts';
import {
  VOLCENGINE_AST_EVENTS as EVENTS,
  VOLCENGINE_S2S_LANGUAGES,
  isAstFailure,
  type AstResponse,
  type StartSession,
} from '../../volcengine/volcengine-ast-codec.ts';

/** Reads the fields that are used from the page's "session.update". */
export function astSessionOf(session: unknown, socketTarget: string): Omit<StartSession, 'sessionId'> {
  const { modalities, translation } = asRecord(session);
  const { language, corpus } = asRecord(translation);
  // The session's language wins, then the socket's, then English. An empty string counts as
  // missing: '' with a socket target of 'de' gives 'de'.
  const targetLanguage = textOf(language) || socketTarget || 'en';
  // Runs after the fallbacks, so a socket target is checked just like a language from the session.
  if (!isSupportedTarget('volcengine', targetLanguage)) throw new Error('豆包不支持该翻译目标语言，请重新选择');
  // The array check matters because a string has `includes` too: the plain string 'audio' would
  // otherwise count as a wish for audio.
  const wantsAudio = Array.isArray(modalities) && modalities.includes('audio');
  // A language without voice output is no error. Audio into 'ru' becomes 's2t', so the page gets
  // text only, while audio into 'ja' stays 's2s'.
  const mode = wantsAudio && VOLCENGINE_S2S_LANGUAGES.includes(targetLanguage) ? 's2s' : 's2t';
  return { mode, targetLanguage, phrases: asRecord(asRecord(corpus).phrases) };
}

/**
 * Failure is tested before the event number, since a failed response may carry no event number and
 * would otherwise end in the default branch. An event number without a case of its own is passed
 * on as "provider.event", not dropped.
 */
export function mapVolcengineAstResponse(response: AstResponse, providerTraceId = ''): VolcengineTranslationEvent {
  const { text, message, statusCode: status_code, startTime: start_time, endTime: end_time } = response;
  // A sentence without times gets none. With 0 for both, all such sentences would count as one.
  const times = end_time > 0 ? { start_time, end_time } : {};
  // An empty trace id spreads to nothing, so `trace_id` is then absent instead of empty. An empty
  // message is replaced by a general one, but the status code is passed on even when it is 0.
  if (isAstFailure(response))
    return {
      type: 'error',
      ...(providerTraceId && { trace_id: providerTraceId }),
      error: { message: message || '火山引擎会话失败', code: status_code },
    };
  switch (response.event) {
    case EVENTS.SOURCE_TRANSCRIPT_PARTIAL:
      // Partial texts carry no times. Only the two final events spread `times`.
      return { type: 'source_transcript.text', text };
    case EVENTS.SOURCE_TRANSCRIPT_FINAL:
      return { type: 'source_transcript.done', text, ...times };
    case EVENTS.TRANSLATION_PARTIAL:
      return { type: 'translation.text', text };
    case EVENTS.TRANSLATION_FINAL:
      return { type: 'translation.done', text, ...times };
    case EVENTS.AUDIO_RESPONSE_STARTED:
      return { type: 'response.audio.started' };
    case EVENTS.AUDIO_RESPONSE_FINISHED:
      return { type: 'response.audio.done' };
    case EVENTS.AUDIO_RESPONSE_DELTA:
      // The page's events are JSON, which cannot hold raw bytes, so the audio travels as base64.
      return { type: 'response.audio.delta', delta: response.data.toString('base64') };
    case EVENTS.USAGE:
      return { type: 'usage', status_code, message };
    case EVENTS.AUDIO_MUTED:
      return { type: 'audio.muted', muted_duration_ms: response.mutedDurationMs };
    case EVENTS.SESSION_FINISHED:
      return { type: 'session.finished' };
    default:
      return { type: 'provider.event', event: response.event, status_code, message };
  }
}

/**
 * Refuses 0, negative numbers, fractions, NaN and whatever exceeds the largest safe integer.
 */
export const isConnectionGeneration = (value: number) => Number.isSafeInteger(value) && value > 0;

/** Exactly these six members: the session metrics refuse the record with any other. */
export function volcengineActualDialEvidence(url: string, connectionGeneration: number) {
  // Comes before the address is parsed, so a bad generation is reported even when the address is
  // bad too.
  if (!isConnectionGeneration(connectionGeneration)) throw new Error('VOLCENGINE_CONNECTION_GENERATION_INVALID');
  // The canonical form lets an official host written with a trailing dot still count as official.
  const host = canonicalHostname(new URL(url).hostname);
  const official = isOfficialProviderEndpointHost('volcengine', host);
  // A custom host is recorded only as "advanced-custom" with null for the name, so the record does
  // not reveal which host was dialled.
  return Object.freeze({
    provider: 'volcengine',
    purpose: 'translation',
    endpointClass: official ? 'official' : 'advanced-custom',
    officialEndpointHost: official ? host : null,
    actualDialObserved: true,
    connectionGeneration,
  });
}
