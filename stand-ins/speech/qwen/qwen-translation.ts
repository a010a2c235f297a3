// Qwen's live translation: its sessions, and what ends them. Its newer hosts and the old ones read a session differently.
import { QWEN38_VOICE_IDS } from '../../../desktop/src/providers/catalog/qwen38-voices.ts';
import { errorMessage } from '../../../desktop/src/shared/errors.ts';
import { PROVIDER_HOSTS } from '../../../desktop/src/shared/providers/provider-hosts.ts';
import { QWEN38_MODEL, type QwenUsage } from '../../../desktop/src/shared/providers/realtime-events.ts';
import { asRecord, isOneOf, type PlainRecord } from '../../../desktop/src/shared/values.ts';
import { createInterpreter, type Interpreter } from '../answering/interpreter.ts';
import type { Call, Conversation } from '../server.ts';
import { encodeError, encodeEvent, newId, qwenFaultFrames, type QwenEvent } from './qwen-events.ts';
import { qwenTurn, type QwenSession } from './qwen-turn.ts';

const DEFAULT_SILENCE_MS = 1000;
/** While somebody speaks on, a piece of the translation comes with so much speech. */
const UNIT_MS = 3000;
/** Sound without speech ends a session after this time. */
const NOISE_MS = 60_000;
/** Of text, whatever is said. */
const SESSION_TOKENS = 47;
const HEARD_TOKENS_A_SECOND = 7;
const SPOKEN_TOKENS_A_SECOND = 12.5;
const OLD_HOSTS: readonly string[] = [PROVIDER_HOSTS.dashscopeMainland, PROVIDER_HOSTS.dashscopeInternational];

/** Counts up for as long as the connection lasts. */
function createUsageCount(): QwenSession['countUsage'] {
  const heard = { text_tokens: SESSION_TOKENS, audio_tokens: 0 };
  const said = { text_tokens: 0, audio_tokens: 0 };
  return (heardMs, translation, spokenMs): QwenUsage => {
    heard.audio_tokens += Math.ceil((heardMs / 1000) * HEARD_TOKENS_A_SECOND);
    said.text_tokens += translation.split(' ').length;
    said.audio_tokens += Math.ceil((spokenMs / 1000) * SPOKEN_TOKENS_A_SECOND);
    const input_tokens = heard.text_tokens + heard.audio_tokens;
    const output_tokens = said.text_tokens + said.audio_tokens;
    const details = { input_tokens_details: { ...heard }, output_tokens_details: { ...said } };
    return { total_tokens: input_tokens + output_tokens, input_tokens, output_tokens, ...details };
  };
}

/** Each generation reads only its own shape of a session, so a client that sends the wrong one notices. */
function readSession(model: string, isOldHost: boolean, asked: PlainRecord) {
  const is38 = model === QWEN38_MODEL;
  const { input, output } = asRecord(asked.audio);
  const { modalities = ['text', 'audio'] } = is38 ? { modalities: asked.output_modalities } : asked;
  const { turn_detection } = is38 ? asRecord(input) : asked;
  const { type = is38 ? 'speaker_detection' : 'server_vad', ...detection } = asRecord(turn_detection);
  const silenceMs = Number(detection.silence_duration_ms ?? DEFAULT_SILENCE_MS);
  if (!(silenceMs >= 200 && silenceMs <= 6000)) throw new Error('Invalid parameter: silence_duration_ms.');
  if (!Array.isArray(modalities) || !modalities.includes('text')) throw new Error('Invalid parameter: modalities.');
  // An old host takes a voice of an older model in place of none.
  const { voice = isOldHost ? 'Chelsie' : 'Tina' } = is38 && !isOldHost ? asRecord(output) : asked;
  const detected = { turn_detection: { type, silence_duration_ms: silenceMs } };
  const { translation } = asked;
  const isNested = is38 && !isOldHost;
  const report = {
    model,
    [is38 ? 'output_modalities' : 'modalities']: modalities,
    translation,
    ...(isNested ? { audio: { input: detected, output: { voice } } } : { voice, ...detected }),
  };
  return { modalities, voice, isOldHost, increments: is38, silenceMs, report };
}

export function qwenTranslation(call: Call, model: string): Conversation<PlainRecord> {
  const { line } = call;
  const send = (event: QwenEvent) => line.send(encodeEvent(event));
  const id = newId('sess');
  const isOldHost = OLD_HOSTS.includes(call.url.hostname);
  let interpreter: Interpreter | undefined;

  /** The service confirms any voice, and refuses the first speech that it would have to answer in it. */
  function requireVoice(voice: unknown): void {
    call.requireKnown(voice);
    if (model === QWEN38_MODEL && !isOneOf(voice, QWEN38_VOICE_IDS)) throw new Error('Invalid parameter: voice.');
  }

  function isNoise(ms: number): void {
    if (ms > NOISE_MS) throw new Error('no semantic result after merged audio exceeded 60s');
  }

  function configure(asked: PlainRecord): void {
    if (interpreter) throw new Error('Invalid request: a session is configured only once.');
    if (!asRecord(asked.translation).language) throw new Error('Invalid parameter: translation.language is missing.');
    call.requireKnown(model);
    const { silenceMs, report, ...asAsked } = readSession(model, isOldHost, asked);
    const session = { ...asAsked, conversationId: newId('conv'), countUsage: createUsageCount(), translationId: null };
    interpreter = createInterpreter({ silenceMs, isNoise, stepMs: UNIT_MS }, (say) => {
      requireVoice(session.voice);
      return qwenTurn(call, send, session, say);
    });
    send({ type: 'session.updated', session: { id, ...report } });
  }

  /** The socket stays open: Qwen leaves the closing to the client. */
  const finished = () => send({ type: 'session.finished' });

  function take({ type, session, audio }: PlainRecord): void {
    if (type === 'session.update') return configure(asRecord(session));
    if (type === 'session.finish') return interpreter ? interpreter.finish(finished) : finished();
    if (type !== 'input_audio_buffer.append' || typeof audio !== 'string') throw new Error('Invalid request.');
    if (!interpreter) throw new Error('Invalid request: audio came before session.update.');
    interpreter.hear(Buffer.from(audio, 'base64'));
  }

  function receive(event: PlainRecord): void {
    try {
      take(event);
    } catch (error) {
      const message = errorMessage(error);
      line.send(encodeError('InvalidParameter', message));
      line.finish(1007, message);
    }
  }

  const session = { id, ...readSession(model, isOldHost, {}).report };
  return { greeting: encodeEvent({ type: 'session.created', session }), receive, faultFrames: qwenFaultFrames };
}
