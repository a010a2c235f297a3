// Qwen's live translation, in the events of the 3.8 model or of the older ones.
import { QWEN38_MODEL, type QwenUsage } from '../../../desktop/src/shared/providers/realtime-events.ts';
import { asRecord, type PlainRecord } from '../../../desktop/src/shared/values.ts';
import { durationMs } from '../../wav.ts';
import { createInterpreter, type Interpreter, type Turn } from '../answering/interpreter.ts';
import type { Sentence } from '../script.ts';
import type { Call, Conversation } from '../server.ts';
import { answerParts, encodeEvent, newId, QWEN_VOICE_RATE, qwenFaultFrames, type QwenEvent } from './qwen-events.ts';

const DEFAULT_SILENCE_MS = 1000;
/** Of text, whatever is said. */
const SESSION_TOKENS = 47;
const HEARD_TOKENS_A_SECOND = 7;
const SPOKEN_TOKENS_A_SECOND = 12.5;

interface Session {
  readonly conversationId: string;
  readonly modalities: readonly unknown[];
  readonly voice: unknown;
  readonly silenceMs: number;
  /** The 3.8 model tells a growing text in increments; the older ones repeat it, with its newest piece as "stash". */
  readonly increments: boolean;
  readonly countUsage: ReturnType<typeof createUsageCount>;
  /** As "session.updated" reports it. */
  readonly report: PlainRecord;
}

/** Each generation reads only its own shape of a session, so a client that sends the wrong one notices. */
function readSession(model: string, asked: PlainRecord): Session {
  const is38 = model === QWEN38_MODEL;
  const { modalities = ['text', 'audio'] } = is38 ? { modalities: asked.output_modalities } : asked;
  const { turn_detection } = is38 ? asRecord(asRecord(asked.audio).input) : asked;
  const { type = is38 ? 'speaker_detection' : 'server_vad', ...detection } = asRecord(turn_detection);
  const silenceMs = Number(detection.silence_duration_ms ?? DEFAULT_SILENCE_MS);
  if (!(silenceMs >= 200 && silenceMs <= 6000)) throw new Error('Invalid parameter: silence_duration_ms.');
  if (!Array.isArray(modalities) || !modalities.includes('text')) throw new Error('Invalid parameter: modalities.');
  const { voice = 'Tina', translation = { language: 'en' } } = asked;
  const reported = { turn_detection: { type, silence_duration_ms: silenceMs } };
  const report = is38
    ? { model, output_modalities: modalities, translation, audio: { input: reported, output: { voice } } }
    : { ...asked, model, modalities, translation, voice, ...reported };
  return {
    conversationId: newId('conv'),
    modalities,
    voice,
    silenceMs,
    increments: is38,
    countUsage: createUsageCount(),
    report,
  };
}

/** Counts up for as long as the connection lasts. */
function createUsageCount() {
  const heard = { text_tokens: SESSION_TOKENS, audio_tokens: 0 };
  const said = { text_tokens: 0, audio_tokens: 0 };
  return (heardMs: number, translation: string, spokenMs: number): QwenUsage => {
    heard.audio_tokens += Math.ceil((heardMs / 1000) * HEARD_TOKENS_A_SECOND);
    said.text_tokens += translation.split(' ').length;
    said.audio_tokens += Math.ceil((spokenMs / 1000) * SPOKEN_TOKENS_A_SECOND);
    const input_tokens = heard.text_tokens + heard.audio_tokens;
    const output_tokens = said.text_tokens + said.audio_tokens;
    const details = { input_tokens_details: { ...heard }, output_tokens_details: { ...said } };
    return { total_tokens: input_tokens + output_tokens, input_tokens, output_tokens, ...details };
  };
}

function qwenTurn(send: (event: QwenEvent) => void, session: Session, sentence: Sentence): Turn {
  const { modalities, voice, increments } = session;
  const speaks = modalities.includes('audio');
  const heard = { item_id: newId('item') };
  const spokenText = { language: 'zh', emotion: 'neutral' };
  const transcription = 'conversation.item.input_audio_transcription';
  const text = sentence.translation;
  const translation = speaks ? 'response.audio_transcript' : 'response.text';
  const content = speaks ? { type: 'audio', transcript: text } : { type: 'text', text };
  const { ids, piece, begun, whole } = answerParts(content);
  const response = { id: ids.response_id, conversation_id: session.conversationId, modalities, voice };

  function begin(): void {
    send({ type: 'response.created', response: { ...response, status: 'in_progress', output: [] } });
    send({ type: 'response.output_item.added', ...ids, output_index: 0, item: begun });
    send({ type: 'conversation.item.created', previous_item_id: heard.item_id, item: begun });
    send({ type: 'response.content_part.added', ...piece, part: { type: content.type } });
  }

  return {
    started: (audio_start_ms) => send({ type: 'input_audio_buffer.speech_started', ...heard, audio_start_ms }),
    stopped: (audio_end_ms) => send({ type: 'input_audio_buffer.speech_stopped', ...heard, audio_end_ms }),
    source: {
      partial(next, before) {
        if (increments) send({ type: `${transcription}.delta`, ...heard, content_index: 0, delta: next });
        else send({ type: `${transcription}.text`, ...heard, ...spokenText, text: before, stash: next });
      },
      final: () => send({ type: `${transcription}.completed`, ...heard, ...spokenText, transcript: sentence.source }),
    },
    translation: {
      partial(next, before) {
        if (before === '') begin();
        if (increments) send({ type: `${translation}.delta`, ...piece, delta: next });
        else send({ type: `${translation}.text`, ...piece, text: before, stash: next });
      },
      final() {
        if (!speaks) send({ type: 'response.text.done', ...piece, text });
      },
    },
    voice: speaks
      ? {
          sampleRate: QWEN_VOICE_RATE,
          audio: (pcm) => send({ type: 'response.audio.delta', ...piece, delta: pcm.toString('base64') }),
          ended() {
            send({ type: 'response.audio_transcript.done', ...piece, transcript: text });
            send({ type: 'response.audio.done', ...piece });
          },
        }
      : undefined,
    done({ startMs, endMs }) {
      const usage = session.countUsage(endMs - startMs, text, speaks ? durationMs(sentence.sound) : 0);
      send({ type: 'response.content_part.done', ...piece, part: content });
      send({ type: 'response.output_item.done', ...ids, output_index: 0, item: whole });
      send({ type: 'response.done', response: { ...response, status: 'completed', output: [whole], usage } });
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
    interpreter = createInterpreter(call, session.silenceMs, (sentence) => qwenTurn(send, session, sentence));
    send({ type: 'session.updated', session: { id, ...session.report } });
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

  const session = { id, ...readSession(model, {}).report };
  return { greeting: encodeEvent({ type: 'session.created', session }), receive, faultFrames: qwenFaultFrames };
}
