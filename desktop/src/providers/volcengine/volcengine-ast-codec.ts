// The three requests and the one response of Volcengine's speech translation (AST v4), each one protobuf message.
import { VOLCENGINE_LANGUAGES } from '../../shared/providers/provider-languages.ts';
import { textOf, type PlainRecord } from '../../shared/values.ts';
import { bytesField, messageField, NO_BYTES, numberField, readFields, textField } from './protobuf.ts';

const REQUEST_EVENTS = { START_SESSION: 100, FINISH_SESSION: 102, AUDIO: 200 } as const;

export const VOLCENGINE_AST_EVENTS = {
  SESSION_STARTED: 150,
  SESSION_FINISHED: 152,
  SESSION_FAILED: 153,
  USAGE: 154,
  AUDIO_MUTED: 250,
  AUDIO_RESPONSE_STARTED: 350,
  AUDIO_RESPONSE_FINISHED: 351,
  AUDIO_RESPONSE_DELTA: 352,
  SOURCE_TRANSCRIPT_PARTIAL: 651,
  SOURCE_TRANSCRIPT_FINAL: 652,
  TRANSLATION_PARTIAL: 654,
  TRANSLATION_FINAL: 655,
} as const;

/** The targets into which the provider can speak as well as write. */
export const VOLCENGINE_S2S_LANGUAGES: readonly string[] = [
  'zh',
  ...VOLCENGINE_LANGUAGES.filter(({ audioOutput }) => audioOutput).map(({ code }) => code),
];

const STATUS_OK = 20_000_000;
/**
 * Used both for the sound that is sent and for the speech that is asked for.
 */
const SAMPLE_RATE = 16000;
/**
 * Encoded once when the module loads and then copied into each start request.
 */
const USER = messageField(3, [textField(1, 'morvik-live-translation-desktop'), textField(2, 'windows')]);
const TARGET_AUDIO = messageField(5, [textField(4, 'pcm'), numberField(7, SAMPLE_RATE)]);
const SOURCE_FORMAT = Buffer.concat([
  textField(4, 'wav'),
  textField(5, 'raw'),
  numberField(7, SAMPLE_RATE),
  numberField(8, 16), // bits a sample
  numberField(9, 1), // channels
]);

/**
 * The frame shared by the three requests: the session id nested in field 1, the event in field 2,
 * then fields that are already encoded. An empty buffer among them adds nothing, which is how
 * callers leave out an optional field. For session abc and event 102 the nested id takes 7 bytes
 * and the event 2, so a finish is 9 bytes long.
 */
function request(sessionId: string, requestEvent: number, fields: readonly Buffer[] = []): Buffer {
  return Buffer.concat([messageField(1, [textField(6, sessionId)]), numberField(2, requestEvent), ...fields]);
}

/**
 * The format goes with every chunk. With empty audio the format stands alone, as a start request
 * needs it.
 */
const sourceAudio = (audio: Uint8Array) => messageField(4, [SOURCE_FORMAT, bytesField(14, audio)]);

/**
 * Pairs are filtered after trimming, so a phrase of nothing but spaces is dropped along with its
 * partner.
 */
function corpus(phrases: PlainRecord): Buffer {
  const pairs = Object.entries(phrases)
    .map(([source, target]) => ({ source: source.trim(), target: textOf(target).trim() }))
    .filter(({ source, target }) => source && target)
    .map(({ source, target }) => messageField(10, [textField(1, source), textField(2, target)]));
  // messageField would write an empty corpus even without pairs, so that case is handled here.
  return pairs.length ? messageField(100, pairs) : NO_BYTES;
}

export interface StartSession {
  readonly sessionId: string;
  /** Speech to speech, or speech to text. */
  readonly mode: 's2s' | 's2t';
  readonly sourceLanguage?: string;
  readonly targetLanguage: string;
  /** Source phrase to target phrase. */
  readonly phrases?: PlainRecord;
}

/**
 * Speech to text differs from speech to speech in two places: the mode, and the missing target
 * audio. The language defaults to zh when no source language is given.
 */
export function encodeStartSession(start: StartSession): Buffer {
  const { sessionId, mode, sourceLanguage = 'zh', targetLanguage, phrases = {} } = start;
  return request(sessionId, REQUEST_EVENTS.START_SESSION, [
    USER,
    sourceAudio(NO_BYTES),
    mode === 's2s' ? TARGET_AUDIO : NO_BYTES,
    messageField(6, [textField(1, mode), textField(2, sourceLanguage), textField(3, targetLanguage), corpus(phrases)]),
  ]);
}

export function encodeAudio(sessionId: string, audio: Uint8Array): Buffer {
  return request(sessionId, REQUEST_EVENTS.AUDIO, [sourceAudio(audio)]);
}

export function encodeFinishSession(sessionId: string): Buffer {
  return request(sessionId, REQUEST_EVENTS.FINISH_SESSION);
}

/** A field that the message lacks is 0 or empty. Times are milliseconds. */
export interface AstResponse {
  readonly event: number;
  /**
   * A view of the received message, not a copy: it changes if that buffer is written to again.
   */
  readonly data: Buffer;
  readonly text: string;
  readonly startTime: number;
  readonly endTime: number;
  readonly mutedDurationMs: number;
  readonly statusCode: number;
  readonly message: string;
}

/** What the provider cannot read or process at all, it answers with a status alone, without an event. */
export function isAstFailure({ event, statusCode }: AstResponse): boolean {
  const isRefusal = event === 0 && statusCode !== 0 && statusCode !== STATUS_OK;
  return isRefusal || event === VOLCENGINE_AST_EVENTS.SESSION_FAILED;
}

/**
 * Throws when the message or its nested part is malformed. Unknown fields are passed over.
 */
export function decodeResponse(message: Buffer): AstResponse {
  const { numbers, bytes } = readFields(message);
  // Field 1 is a message of its own, with its own field numbers: its field 4 is the error message,
  // while field 4 outside is the text. Without field 1 an empty message is read, which gives
  // status 0 and no error message.
  const meta = readFields(bytes.get(1) ?? NO_BYTES);
  return {
    event: numbers.get(2) ?? 0,
    data: bytes.get(3) ?? NO_BYTES,
    text: bytes.get(4)?.toString() ?? '',
    startTime: numbers.get(5) ?? 0,
    endTime: numbers.get(6) ?? 0,
    mutedDurationMs: numbers.get(8) ?? 0,
    statusCode: meta.numbers.get(3) ?? 0,
    message: meta.bytes.get(4)?.toString() ?? '',
  };
}
