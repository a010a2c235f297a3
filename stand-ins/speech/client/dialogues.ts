// A whole conversation with each of the four services, from the client's side, in the application's own frames.
import { randomUUID } from 'node:crypto';
import { sessionForModel } from '../../../desktop/src/providers/qwen/qwen-protocol.ts';
import {
  encodeAudio,
  encodeFinishSession,
  encodeStartSession,
} from '../../../desktop/src/providers/volcengine/volcengine-ast-codec.ts';
import { sessionPayload } from '../../../desktop/src/providers/volcengine/volcengine-tts-client.ts';
import {
  decodeTtsFrame,
  encodeTtsEvent,
  EVENTS,
  MESSAGE_TYPES,
} from '../../../desktop/src/providers/volcengine/volcengine-tts-codec.ts';
import { newEventId } from '../../../desktop/src/shared/identifiers.ts';
import { DEFAULT_PROVIDER_CONFIGS } from '../../../desktop/src/shared/providers/provider-configs.ts';
import {
  QWEN38_MODEL,
  type TtsSession,
  type TurnDetection,
} from '../../../desktop/src/shared/providers/realtime-events.ts';
import { asRecord, parseJson, textOf } from '../../../desktop/src/shared/values.ts';
import { buildQwenTranslationSessionUpdate } from '../../../desktop/ui/session/provider-events/session-update.ts';
import { pcmBytes, type Sound } from '../../wav.ts';
import { decodeEvent } from '../qwen/qwen-events.ts';
import { astEvents, astResponse } from '../volcengine/ast-messages.ts';
import { seedEvents } from '../volcengine/seed-tts-frames.ts';
import type { Dialogue, Message, Peer } from './client.ts';

const { qwen: qwenConfig, volcengine: volcengineConfig } = DEFAULT_PROVIDER_CONFIGS;

export const CHUNK_MS = 100;
/**
 * 1600 samples at 16 kHz last 100 ms, so this number and CHUNK_MS must change together: a paced
 * upload would otherwise run faster or slower than the speech.
 */
const CHUNK_SAMPLES = 1600;
/** The pause after which Qwen is to end a sentence. */
export const ASKED_SILENCE_MS = 800;

/** Default: what the application uses. */
interface Choice {
  readonly model?: string;
  readonly voice?: string;
}

export interface Speaking extends Choice {
  /** At 16 kHz. */
  readonly speech: Sound;
  /** Awaited after each chunk; without it the speech is sent all at once. */
  readonly pace?: () => Promise<unknown>;
  readonly textOnly?: boolean;
  /** Only for Qwen. */
  readonly turnDetection?: TurnDetection['type'];
}

export interface Reading extends Choice {
  readonly texts: readonly string[];
  /** Only for Seed TTS. */
  readonly explicitLanguage?: string;
  readonly tempo?: number;
}

/**
 * Cuts the speech into chunks and hands them over strictly in order. The last one may be shorter,
 * since subarray stops at the end: 4000 samples go out as 1600, 1600 and 800. Without samples
 * nothing is sent, and pace is not awaited either.
 */
async function upload({ speech, pace }: Speaking, send: (pcm: Buffer) => void): Promise<void> {
  for (let offset = 0; offset < speech.samples.length; offset += CHUNK_SAMPLES) {
    send(pcmBytes(speech.samples.subarray(offset, offset + CHUNK_SAMPLES)));
    await pace?.();
  }
}

/** Qwen's older form of an error has no type. */
const LEGACY_ERROR = 'legacy error';

function readQwen(frame: Buffer): Message {
  const fields = decodeEvent(frame);
  const { type = LEGACY_ERROR, delta, stash, transcript, text, message } = fields;
  // Must come before the choice of words below: here delta is base64 sound, while in other events
  // it is text.
  if (type === 'response.audio.delta') return { event: type, audio: Buffer.from(textOf(delta), 'base64'), fields };
  // The first field that is present wins. An empty string counts as present, so an event with an
  // empty delta has an empty text and does not fall back to stash.
  const words = delta ?? stash ?? transcript ?? text ?? message ?? asRecord(fields.error).message;
  return { event: textOf(type), text: textOf(words), fields };
}

const qwen = { headers: (key: string) => ({ Authorization: `Bearer ${key}` }), read: readQwen };
const qwenEvent = (type: string, fields?: object) => JSON.stringify({ event_id: newEventId(), type, ...fields });

/**
 * Shared by both Qwen dialogues. The connection closes only after the service has confirmed the
 * end, so whatever it still says before that can arrive.
 */
async function finishQwen({ send, hear, close }: Peer): Promise<void> {
  send(qwenEvent('session.finish'));
  await hear('session.finished');
  close();
}

/**
 * Only the session of the built update is kept, fitted to the model; the caller wraps it in an
 * event with an id of its own.
 */
function translationSession({ model = QWEN38_MODEL, voice, textOnly, turnDetection }: Speaking) {
  const languages = { sourceLanguage: 'zh', targetLanguage: 'en' };
  const asked = { ...languages, outputAudio: !textOnly, silenceDurationMs: ASKED_SILENCE_MS, phrases: {}, voice };
  const update = buildQwenTranslationSessionUpdate({ ...asked, turnDetection }, newEventId());
  return sessionForModel(update.session, model);
}

export function qwenTranslationDialogue(speaking: Speaking): Dialogue {
  return {
    ...qwen,
    query: `?model=${speaking.model ?? QWEN38_MODEL}`,
    // The sound waits for session.updated, so no chunk goes out before the service has confirmed
    // the languages, the voice and the turn detection.
    async talk(peer) {
      const { send, hear } = peer;
      send(qwenEvent('session.update', { session: translationSession(speaking) }));
      await hear('session.updated');
      await upload(speaking, (pcm) => send(qwenEvent('input_audio_buffer.append', { audio: pcm.toString('base64') })));
      await finishQwen(peer);
    },
  };
}

export function qwenTtsDialogue(reading: Reading): Dialogue {
  const { texts, tempo = 1, model = qwenConfig.ttsModel, voice = qwenConfig.voice } = reading;
  const sound = { response_format: 'pcm', sample_rate: 24000, speech_rate: tempo } as const;
  const session: TtsSession = { voice, mode: 'commit', language_type: 'English', ...sound };
  return {
    ...qwen,
    query: `?model=${model}`,
    async talk(peer) {
      const { send, hear } = peer;
      send(qwenEvent('session.update', { session }));
      await hear('session.updated');
      for (const text of texts) {
        send(qwenEvent('input_text_buffer.append', { text }));
        send(qwenEvent('input_text_buffer.commit'));
        // The next text waits until this answer is done, so the answers come one after another in
        // the order of the texts.
        await hear('response.done');
      }
      await finishQwen(peer);
    },
  };
}

const volcengineHeaders = (resource: string) => (key: string) => ({ 'X-Api-Resource-Id': resource, 'X-Api-Key': key });
/**
 * Finds the name for a number. A number that the table lacks still gets a readable label, such as
 * "event 999" for an unknown 999.
 */
const nameIn = (events: Record<string, number>, number: number) =>
  Object.keys(events).find((key) => events[key] === number) ?? `event ${number}`;

export function volcengineAstDialogue(speaking: Speaking): Dialogue {
  // The start, each chunk of sound and the finish must carry the same id. A second talk on the
  // same dialogue would use it again.
  const sessionId = randomUUID();
  const mode = speaking.textOnly ? 's2t' : 's2s';
  return {
    headers: volcengineHeaders(volcengineConfig.resourceId),
    read(frame) {
      // The sound is taken out of the fields, so that it appears only as audio.
      const { data, ...fields } = astResponse.decode(frame);
      const event = fields.event ? nameIn(astEvents, fields.event) : 'error without event';
      // For errors and failures the words are in responseMeta; it may be absent, and then the text
      // is undefined.
      const text = /error|Failed/.test(event) ? fields.responseMeta?.message : fields.text;
      return { event, text, audio: data, fields };
    },
    async talk({ send, hear, close }) {
      send(encodeStartSession({ sessionId, mode, targetLanguage: 'en' }));
      await hear('sessionStarted');
      await upload(speaking, (pcm) => send(encodeAudio(sessionId, pcm)));
      send(encodeFinishSession(sessionId));
      await hear('sessionFinished');
      close();
    },
  };
}

function readSeed(frame: Buffer): Message {
  const { type, event, errorCode, sessionId, payload } = decodeTtsFrame(frame);
  // A frame of sound holds raw bytes, so it must leave before the payload is parsed as JSON.
  if (type === MESSAGE_TYPES.AUDIO_ONLY_SERVER) return { event: 'audio', audio: payload };
  const fields = asRecord(parseJson(payload.toString()));
  const named = type === MESSAGE_TYPES.ERROR ? 'error frame' : nameIn(seedEvents, event);
  const text = textOf(fields.text ?? fields.message ?? fields.error);
  // The payload is spread last: a sessionId or errorCode of its own replaces the one from the
  // frame.
  return { event: named, text, fields: { sessionId, errorCode, ...fields } };
}

export function seedTtsDialogue(reading: Reading): Dialogue {
  const { texts, tempo = 1, voice = volcengineConfig.ttsVoice, explicitLanguage } = reading;
  // Made once per dialogue, so all texts share the request id and the tempo, while each gets a
  // session id of its own in talk.
  const clause = { requestId: randomUUID(), speedRatio: tempo };
  const payload = (event: number, text?: string) => sessionPayload(event, clause, voice, text, explicitLanguage);
  return {
    headers: volcengineHeaders(volcengineConfig.ttsResourceId),
    read: readSeed,
    // One connection carries a session for each text. The start and finish of the connection
    // enclose the loop, and each step waits for its confirmation except the text, which is
    // followed by the finish at once.
    async talk({ send, hear, close }) {
      send(encodeTtsEvent(EVENTS.START_CONNECTION));
      await hear('connectionStarted');
      for (const text of texts) {
        const sessionId = randomUUID();
        send(encodeTtsEvent(EVENTS.START_SESSION, { sessionId, payload: payload(EVENTS.START_SESSION) }));
        await hear('sessionStarted');
        send(encodeTtsEvent(EVENTS.TASK_REQUEST, { sessionId, payload: payload(EVENTS.TASK_REQUEST, text) }));
        send(encodeTtsEvent(EVENTS.FINISH_SESSION, { sessionId }));
        await hear('sessionFinished');
      }
      send(encodeTtsEvent(EVENTS.FINISH_CONNECTION));
      await hear('connectionFinished');
      close();
    },
  };
}
