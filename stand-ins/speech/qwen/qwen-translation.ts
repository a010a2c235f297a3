// Qwen's live translation, in the events of the 3.8 model or of the older ones.
import { QWEN38_MODEL, type QwenUsage } from '../../../desktop/src/shared/providers/realtime-events.ts';
import { asRecord, type PlainRecord } from '../../../desktop/src/shared/values.ts';
import { durationMs } from '../../wav.ts';
import { createInterpreter, type Interpreter, type Turn } from '../answering/interpreter.ts';
import type { Sentence } from '../script.ts';
import type { Call, Conversation } from '../server.ts';
import { encodeEvent, newId, QWEN_VOICE_RATE, qwenFaultFrames, type QwenEvent } from './qwen-events.ts';

const DEFAULT_SILENCE_MS = 800;
const AUDIO_MS_PER_TOKEN = 80;

interface Session {
  readonly speaks: boolean;
  readonly silenceMs: number;
  /** The 3.8 model tells a growing text in increments; the older ones repeat it, with its newest piece as "stash". */
  readonly increments: boolean;
}

/** Each generation reads only its own shape of a session, so a client that sends the wrong one notices. */
function readSession(model: string, asked: PlainRecord): Session {
  const is38 = model === QWEN38_MODEL;
  const modalities = is38 ? asked.output_modalities : asked.modalities;
  const { turn_detection } = is38 ? asRecord(asRecord(asked.audio).input) : asked;
  const silenceMs = Number(asRecord(turn_detection).silence_duration_ms ?? DEFAULT_SILENCE_MS);
  if (!(silenceMs >= 200 && silenceMs <= 6000)) throw new Error('Invalid parameter: silence_duration_ms.');
  return { speaks: Array.isArray(modalities) && modalities.includes('audio'), silenceMs, increments: is38 };
}

function describeSession(model: string, silenceMs: number) {
  const detection = { turn_detection: { type: 'server_vad', silence_duration_ms: silenceMs } } as const;
  return { model, ...(model === QWEN38_MODEL ? { audio: { input: detection } } : detection) };
}

/** Adds a sentence, and returns the usage of the whole connection so far. */
type CountUsage = (sentence: Sentence, heardMs: number) => QwenUsage;

function createUsageCounter({ speaks }: Session): CountUsage {
  let heard = 0;
  let written = 0;
  let spoken = 0;
  return (sentence, heardMs) => {
    heard += Math.ceil(heardMs / AUDIO_MS_PER_TOKEN);
    written += sentence.translation.split(' ').length;
    if (speaks) spoken += Math.ceil(durationMs(sentence.sound) / AUDIO_MS_PER_TOKEN);
    return {
      total_tokens: heard + written + spoken,
      input_tokens: heard,
      output_tokens: written + spoken,
      input_tokens_details: { text_tokens: 0, audio_tokens: heard },
      output_tokens_details: { text_tokens: written, audio_tokens: spoken },
    };
  };
}

function qwenTurn(
  send: (event: QwenEvent) => void,
  session: Session,
  countUsage: CountUsage,
  sentence: Sentence,
): Turn {
  const heard = { item_id: newId('item') };
  const answer = { item_id: newId('item'), response_id: newId('resp') };
  const transcription = 'conversation.item.input_audio_transcription';
  const translation = session.speaks ? 'response.audio_transcript' : 'response.text';
  const voice: Turn['voice'] = {
    sampleRate: QWEN_VOICE_RATE,
    started: () => send({ type: 'response.audio.started', ...answer }),
    audio: (pcm) => send({ type: 'response.audio.delta', ...answer, delta: pcm.toString('base64') }),
    ended: () => send({ type: 'response.audio.done', ...answer }),
  };
  return {
    started: (audio_start_ms) => send({ type: 'input_audio_buffer.speech_started', ...heard, audio_start_ms }),
    stopped: (audio_end_ms) => send({ type: 'input_audio_buffer.speech_stopped', ...heard, audio_end_ms }),
    source: {
      partial(piece, before) {
        if (session.increments) send({ type: `${transcription}.delta`, ...heard, delta: piece });
        else send({ type: `${transcription}.text`, ...heard, text: before, stash: piece });
      },
      final: () => send({ type: `${transcription}.completed`, ...heard, transcript: sentence.source }),
    },
    translation: {
      partial(piece, before) {
        if (before === '') {
          send({ type: 'response.created', response: { id: answer.response_id, status: 'in_progress' } });
          send({ type: 'response.output_item.added', ...answer });
          const item = { id: answer.item_id, type: 'message', role: 'assistant' } as const;
          send({ type: 'conversation.item.created', previous_item_id: heard.item_id, item });
          send({ type: 'response.content_part.added', ...answer });
        }
        if (session.increments) send({ type: `${translation}.delta`, ...answer, delta: piece });
        else send({ type: `${translation}.text`, ...answer, text: before, stash: piece });
      },
      final() {
        if (session.speaks)
          send({ type: 'response.audio_transcript.done', ...answer, transcript: sentence.translation });
        else send({ type: 'response.text.done', ...answer, text: sentence.translation });
      },
    },
    voice: session.speaks ? voice : undefined,
    done({ startMs, endMs }) {
      const usage = countUsage(sentence, endMs - startMs);
      send({ type: 'response.content_part.done', ...answer });
      send({ type: 'response.output_item.done', ...answer });
      send({ type: 'response.done', response: { id: answer.response_id, status: 'completed', usage } });
    },
  };
}

export function qwenTranslation(call: Call, model: string): Conversation<PlainRecord> {
  const send = (event: QwenEvent) => call.line.send(encodeEvent(event));
  const id = newId('sess');
  let interpreter: Interpreter | undefined;
  let hasHeard = false;

  function configure(asked: PlainRecord): void {
    if (hasHeard) throw new Error('Invalid request: the session has begun.');
    [model, asked.voice].forEach(call.requireKnown);
    const session = readSession(model, asked);
    const countUsage = createUsageCounter(session);
    interpreter = createInterpreter(call, session.silenceMs, (sentence) =>
      qwenTurn(send, session, countUsage, sentence),
    );
    send({ type: 'session.updated', session: { ...asked, id, ...describeSession(model, session.silenceMs) } });
  }

  /** The socket stays open: Qwen leaves the closing to the client. */
  const finished = () => send({ type: 'session.finished' });

  function receive({ type, session, audio }: PlainRecord): void {
    if (type === 'session.update') return configure(asRecord(session));
    if (type === 'session.finish') return interpreter ? interpreter.finish(finished) : finished();
    if (type !== 'input_audio_buffer.append' || typeof audio !== 'string') throw new Error('Invalid request.');
    if (!interpreter) throw new Error('Invalid request: audio came before session.update.');
    hasHeard = true;
    interpreter.hear(Buffer.from(audio, 'base64'));
  }

  const session = { id, ...describeSession(model, DEFAULT_SILENCE_MS) };
  return { greeting: encodeEvent({ type: 'session.created', session }), receive, faultFrames: qwenFaultFrames };
}
