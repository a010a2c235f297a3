// A whole conversation with each of the four services, from the client's side.
import { randomUUID } from 'node:crypto';
import { QWEN38_MODEL } from '../../../desktop/src/shared/providers/realtime-events.ts';
import { asRecord, parseJson, textOf } from '../../../desktop/src/shared/values.ts';
import { pcmBytes, type Sound } from '../../wav.ts';
import { decodeEvent } from '../qwen/qwen-events.ts';
import { astEvents, astRequest, astResponse, type AstRequest } from '../volcengine/ast-messages.ts';
import { decodeSeedFrame, jsonFrame, seedEvents, seedTypes } from '../volcengine/seed-tts-frames.ts';
import type { Dialogue, Message, Peer } from './client.ts';

export const CHUNK_MS = 100;
const CHUNK_SAMPLES = 1600;

export interface Speaking {
  /** At 16 kHz. */
  readonly speech: Sound;
  /** Awaited after each chunk; without it the speech is sent all at once. */
  readonly pace?: () => Promise<unknown>;
  readonly textOnly?: boolean;
}

export interface Reading {
  readonly texts: readonly string[];
  readonly tempo?: number;
}

async function upload({ speech, pace }: Speaking, send: (pcm: Buffer) => void): Promise<void> {
  for (let offset = 0; offset < speech.samples.length; offset += CHUNK_SAMPLES) {
    send(pcmBytes(speech.samples.subarray(offset, offset + CHUNK_SAMPLES)));
    await pace?.();
  }
}

function readQwen(frame: Buffer): Message {
  const fields = decodeEvent(frame);
  const { type = 'legacy error', delta, stash, transcript, text, message } = fields;
  if (type === 'response.audio.delta') return { event: type, audio: Buffer.from(textOf(delta), 'base64'), fields };
  const words = delta ?? stash ?? transcript ?? text ?? message ?? asRecord(fields.error).message;
  return { event: textOf(type), text: textOf(words), fields };
}

const qwen = { headers: (key: string) => ({ Authorization: `Bearer ${key}` }), read: readQwen };
const qwenEvent = (type: string, fields?: object) => JSON.stringify({ type, ...fields });

async function finishQwen({ send, hear, close }: Peer): Promise<void> {
  send(qwenEvent('session.finish'));
  await hear('session.finished');
  close();
}

export function qwenTranslationDialogue(speaking: Speaking & { model?: string; voice?: string }): Dialogue {
  const { model = QWEN38_MODEL, voice = 'Tina', textOnly } = speaking;
  const modalities = textOnly ? ['text'] : ['text', 'audio'];
  const output = model === QWEN38_MODEL ? { output_modalities: modalities } : { modalities };
  return {
    ...qwen,
    query: `?model=${model}`,
    async talk(peer) {
      const { send, hear } = peer;
      send(qwenEvent('session.update', { session: { ...output, translation: { language: 'en' }, voice } }));
      await hear('session.updated');
      await upload(speaking, (pcm) => send(qwenEvent('input_audio_buffer.append', { audio: pcm.toString('base64') })));
      await finishQwen(peer);
    },
  };
}

export function qwenTtsDialogue({ texts, tempo = 1 }: Reading): Dialogue {
  const session = { voice: 'Cherry', mode: 'commit', response_format: 'pcm', sample_rate: 24000, speech_rate: tempo };
  return {
    ...qwen,
    query: '?model=qwen3-tts-flash-realtime',
    async talk(peer) {
      const { send, hear } = peer;
      send(qwenEvent('session.update', { session }));
      await hear('session.updated');
      for (const text of texts) {
        send(qwenEvent('input_text_buffer.append', { text }));
        send(qwenEvent('input_text_buffer.commit'));
        await hear('response.done');
      }
      await finishQwen(peer);
    },
  };
}

const volcengineHeaders = (resource: string) => (key: string) => ({ 'X-Api-Resource-Id': resource, 'X-Api-Key': key });
const nameIn = (events: Record<string, number>, number: number | undefined) =>
  Object.keys(events).find((key) => events[key] === number) ?? `event ${number}`;

export function volcengineAstDialogue(speaking: Speaking): Dialogue {
  const requestMeta = { sessionId: randomUUID() };
  const request = (event: number, fields?: AstRequest) => astRequest.encode({ requestMeta, event, ...fields });
  const sourceAudio = { format: 'wav', codec: 'raw', rate: 16000, bits: 16, channel: 1 };
  const start = {
    sourceAudio,
    targetAudio: speaking.textOnly ? undefined : { format: 'pcm', rate: 16000 },
    request: { mode: speaking.textOnly ? 's2t' : 's2s', sourceLanguage: 'zh', targetLanguage: 'en' },
  };
  return {
    headers: volcengineHeaders('volc.service_type.10053'),
    read(frame) {
      const { data, ...fields } = astResponse.decode(frame);
      const text = fields.event === astEvents.sessionFailed ? fields.responseMeta?.message : fields.text;
      return { event: nameIn(astEvents, fields.event), text, audio: data, fields };
    },
    async talk({ send, hear }) {
      send(request(astEvents.startSession, start));
      await hear('sessionStarted');
      await upload(speaking, (binaryData) =>
        send(request(astEvents.taskRequest, { sourceAudio: { ...sourceAudio, binaryData } })),
      );
      send(request(astEvents.finishSession));
    },
  };
}

function readSeed(frame: Buffer): Message {
  const { type, event, id, payload } = decodeSeedFrame(frame);
  if (type === seedTypes.audio) return { event: 'audio', audio: payload, fields: { id } };
  const { text, message, error } = asRecord(parseJson(payload.toString()));
  const named = type === seedTypes.error ? 'error frame' : nameIn(seedEvents, event);
  return { event: named, text: textOf(text ?? message ?? error), fields: { id } };
}

export function seedTtsDialogue({ texts, tempo = 1 }: Reading): Dialogue {
  const request = (event: number, id = '', payload?: object) => jsonFrame(seedTypes.request, event, id, payload);
  const audio_params = { format: 'pcm', sample_rate: 24000, speech_rate: Math.round((tempo - 1) * 100) };
  const req_params = { speaker: 'en_female_dacey_uranus_bigtts', audio_params };
  return {
    headers: volcengineHeaders('seed-tts-2.0'),
    read: readSeed,
    async talk({ send, hear }) {
      send(request(seedEvents.startConnection));
      await hear('connectionStarted');
      for (const text of texts) {
        const id = randomUUID();
        send(request(seedEvents.startSession, id, { req_params }));
        await hear('sessionStarted');
        send(request(seedEvents.taskRequest, id, { req_params: { ...req_params, text } }));
        send(request(seedEvents.finishSession, id));
        await hear('sessionFinished');
      }
      send(request(seedEvents.finishConnection));
    },
  };
}
