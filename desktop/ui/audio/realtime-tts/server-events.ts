// Reads one message of the voice socket. Nothing of it is trusted: what breaks a rule becomes a protocol error.
import { errorMessage } from '../../../src/shared/errors.ts';
import {
  accountRefusalIn,
  legacyAccountRefusal,
  type AccountRefusal,
} from '../../../src/shared/providers/account-refusal.ts';
import { classifyQwenServerFrame, type QwenLegacyErrorMetadata } from '../../../src/shared/providers/qwen-frames.ts';
import { VOICE_AWAY_CODE } from '../../../src/shared/providers/realtime-events.ts';
import { asRecord, isPlainRecord, parseJson, textOf, type PlainRecord } from '../../../src/shared/values.ts';

/**
 * Both may be missing. Whether that is a fault is decided later by the response rules.
 */
interface ResponseFields {
  readonly responseId?: string;
  readonly status?: string;
}

export type TtsResponseEvent = ResponseFields &
  (
    | { readonly type: 'response_created' | 'audio_done' | 'response_done' }
    | { readonly type: 'audio'; readonly base64: string }
  );

export type TtsServerEvent =
  | TtsResponseEvent
  | { readonly type: 'session_created' | 'session_ready' | 'session_finished' | 'ignored' }
  | ({
      readonly type: 'error';
      readonly message: string;
      readonly recoverable: false;
      /** Null when it only ends the connection. */
      readonly refuses: 'account' | 'text' | null;
    } & Partial<QwenLegacyErrorMetadata>)
  | { readonly type: 'response_protocol_error'; readonly message: string };

/** The line was lost, or the connection has been silent for too long. */
const BLAMES_CONNECTION = new RegExp(`${VOICE_AWAY_CODE}|request.?time.?out|session.?expired`, 'i');

/** The provider's error text is never passed on: it can contain a key or the spoken text. */
function serviceFailure(refusal: AccountRefusal | null, words: string) {
  const message = refusal ? `TTS service refused the account: ${refusal}` : 'TTS service returned an error';
  // Words that blame the connection let the session replace it quietly. Other words count against
  // the text, and a refused account outweighs both.
  const blamed = BLAMES_CONNECTION.test(words) ? null : 'text';
  return { type: 'error', message, recoverable: false, refuses: refusal ? 'account' : blamed } as const;
}

/**
 * Does not throw: each failure in `readEvent` comes back as an event, so the session handles it
 * like any other frame.
 */
export function parseServerMessage(data: unknown): TtsServerEvent {
  try {
    return readEvent(data);
  } catch (error) {
    return { type: 'response_protocol_error', message: errorMessage(error) };
  }
}

function readEvent(data: unknown): TtsServerEvent {
  if (typeof data !== 'string') throw new Error('TTS returned non-text control data');
  const value = parseJson(data);
  if (value === undefined) throw new Error('TTS returned invalid JSON');
  if (!isPlainRecord(value)) throw new Error('TTS returned a non-object JSON event');
  const frame = classifyQwenServerFrame(value);
  if (frame.kind === 'invalid') throw new Error('TTS returned an invalid event type');
  // This frame is an error without the usual event form. Its provider code takes the place of the
  // words that are searched for blame.
  if (frame.kind !== 'event') {
    const { metadata } = frame;
    return { ...serviceFailure(legacyAccountRefusal(metadata), metadata.providerErrorCode), ...metadata };
  }
  switch (frame.type) {
    case 'session.created':
      return { type: 'session_created' };
    case 'session.updated':
      return { type: 'session_ready' };
    case 'session.finished':
      return { type: 'session_finished' };
    case 'response.created':
      return { type: 'response_created', ...responseFields(value) };
    case 'response.audio.delta':
      return { type: 'audio', ...responseFields(value), base64: canonicalAudio(value.delta) };
    case 'response.audio.done':
      return { type: 'audio_done', ...responseFields(value) };
    case 'response.done':
      return { type: 'response_done', ...responseFields(value) };
    case 'error': {
      const { message, code } = asRecord(value.error);
      // Code and message are joined, because either may name the cause: `session_expired` with an
      // empty message is recognised as well as `request timeout` without a code.
      return serviceFailure(accountRefusalIn(textOf(message)), `${textOf(code)} ${textOf(message)}`);
    }
    default:
      // An unknown type, such as `rate_limits`, is no violation, so the server may send further
      // kinds of events.
      return { type: 'ignored' };
  }
}

const idField = { label: 'response id', plural: 'response ids', maxLength: 256 };
const statusField = { label: 'status', plural: 'response statuses', maxLength: 64 };

/**
 * A missing `response` counts as an empty one, so an audio event may state its id at the top level
 * alone.
 */
function responseFields({ response = {}, response_id, status: outerStatus }: PlainRecord): ResponseFields {
  if (!isPlainRecord(response)) throw new Error('TTS returned an invalid response object');
  const responseId = agreedText(idField, [response_id, response.id, response.response_id]);
  const status = agreedText(statusField, [outerStatus, response.status]);
  // Fields without a value are left out altogether and not set to undefined.
  return { ...(responseId && { responseId }), ...(status && { status }) };
}

/** The value of a field that a message may state in several places. */
function agreedText({ label, plural, maxLength }: typeof idField, places: unknown[]): string | undefined {
  // Missing places are skipped, but null is present and not a string, so it is refused.
  const texts = places
    .filter((value) => value !== undefined)
    .map((value) => {
      if (typeof value !== 'string') throw new Error(`TTS returned a non-text ${label}`);
      const text = value.trim();
      // Checked after trimming: blanks alone are refused, and so are control characters inside the
      // text.
      if (!text || text.length > maxLength || /[\u0000-\u001f\u007f]/.test(text)) {
        throw new Error(`TTS returned an invalid ${label}`);
      }
      return text;
    });
  // The trimmed texts must agree: `r` and ` r ` count as one id, `r` and `s` are a conflict. With
  // no text at all the result is undefined.
  if (new Set(texts).size > 1) throw new Error(`TTS returned conflicting ${plural}`);
  return texts[0];
}

/** A last group of four characters without stray bits in front of its padding. */
const CANONICAL_LAST_GROUP = /^(?:[^=]{4}|[^=]{2}[AEIMQUYcgkosw048]=|[^=][AQgw]==)$/;

/** The delta with full padding, when it is canonical Base64 of one or more whole 16-bit samples. */
function canonicalAudio(delta: unknown): string {
  if (typeof delta === 'string' && /^[A-Za-z0-9+/]+={0,2}$/.test(delta)) {
    // Padding may be left out entirely: `AAA` has three characters and becomes `AAA=`. A delta
    // that has some padding is taken as it is and must already have a full length.
    const padded = delta.endsWith('=') ? delta : delta.padEnd(Math.ceil(delta.length / 4) * 4, '=');
    const lastGroup = padded.slice(-4);
    // Each group of four stands for three bytes, less one for each padding sign. `AAA=` gives 3 -
    // 1 = 2 bytes, which is one sample; `AAAA` gives 3 bytes and is refused as half a sample too
    // many.
    const byteCount = (padded.length / 4) * 3 - lastGroup.replace(/[^=]/g, '').length;
    if (padded.length % 4 === 0 && CANONICAL_LAST_GROUP.test(lastGroup) && byteCount % 2 === 0) return padded;
  }
  throw new Error('TTS returned invalid audio data');
}
