// What a host of Qwen makes of a session, as the page sees it through the gateway.
import { sessionForModel } from '../../../src/providers/qwen/qwen-protocol.ts';
import { NO_SPEECH_CODE, reportsNoSpeech } from '../../../src/shared/providers/qwen-frames.ts';
import { QWEN38_MODEL, type TurnDetection } from '../../../src/shared/providers/realtime-events.ts';
import { asRecord, type PlainRecord } from '../../../src/shared/values.ts';
import type { ScriptedSocket } from '../../audio/testing/scripted-socket.ts';
import { SOCKET_OPEN } from '../../audio/text-socket.ts';
import type { QwenHost, VoiceIds } from './qwen-turn.ts';

const CHUNK_MS = 100;

export class QwenHabits {
  qwenHost: QwenHost = 'workspace';
  voiceIds: VoiceIds = 'item and response';
  /** What is said without a pause gets one answer. Otherwise each sentence has its own. */
  joinsSentences = true;
  /** These turn detections hear nothing that is said over music. */
  readonly deafOverMusic = new Set<TurnDetection['type']>();
  readonly saidOverMusic = new Set<number>();
  /** So much sound without speech ends a session. The noise of a quiet room is no sound. */
  unheardLimitMs = 60_000;
  /** Whether an error tells why before the connection is closed. */
  tellsUnheard: 'error' | 'close' = 'error';
  /** A session in which nobody speaks ends by itself, and leaves the socket open. */
  endsIdleAfterMs = Infinity;
}

export class QwenSession {
  readonly #habits: QwenHabits;
  readonly #socket: ScriptedSocket;
  readonly #onPlatform: boolean;
  /** As the service gets it. */
  #session: PlainRecord | null = null;
  #unheardMs = 0;
  #idleMs = 0;

  constructor(habits: QwenHabits, socket: ScriptedSocket, onPlatform: boolean) {
    this.#habits = habits;
    this.#socket = socket;
    this.#onPlatform = onPlatform;
  }

  /** Returns the service's confirmation, or null where it ends the connection instead. */
  configure(asked: unknown): PlainRecord | null {
    const session = asRecord(sessionForModel(asked, QWEN38_MODEL));
    const refusal = this.#session
      ? 'The session cannot be updated again'
      : !asRecord(session.translation).language && 'translation.language is missing';
    this.#session = session;
    if (refusal) this.#close(refusal);
    return refusal ? null : { type: 'session.updated', session: this.#echo(session) };
  }

  /** Returns the sentence if the service hears it as speech. */
  hear(sentence: number | null, isQuiet: boolean): number | null {
    const { deafOverMusic, saidOverMusic, unheardLimitMs, endsIdleAfterMs } = this.#habits;
    const isDeaf = deafOverMusic.has(this.#turnDetection.type as TurnDetection['type']);
    if (sentence !== null && !(isDeaf && saidOverMusic.has(sentence))) {
      this.#unheardMs = this.#idleMs = 0;
      return sentence;
    }
    this.#idleMs += CHUNK_MS;
    // No answer arrives while the page still sends.
    if (this.#idleMs === endsIdleAfterMs) queueMicrotask(() => this.#socket.receive({ type: 'session.finished' }));
    if (!isQuiet) this.#unheardMs += CHUNK_MS;
    if (this.#unheardMs > unheardLimitMs) this.#endUnheard();
    return null;
  }

  /** The old host gives such a session a voice that the model does not have. */
  refusesVoice(): boolean {
    const { voice, audio } = this.#session ?? {};
    const isRefused = this.#habits.qwenHost === 'old' && !voice && !asRecord(asRecord(audio).output).voice;
    if (isRefused) this.#fail("Voice 'Chelsie' is not supported.");
    return isRefused;
  }

  get #turnDetection(): PlainRecord {
    return asRecord(asRecord(asRecord(this.#session?.audio).input).turn_detection);
  }

  #echo({ output_modalities, voice, audio }: PlainRecord): PlainRecord {
    const { input, output } = asRecord(audio);
    if (this.#habits.qwenHost === 'old')
      return { model: QWEN38_MODEL, modalities: output_modalities, turn_detection: this.#turnDetection, voice };
    const heardVoice = asRecord(output).voice ?? 'Tina';
    return { model: QWEN38_MODEL, output_modalities, audio: { input, output: { voice: heardVoice } } };
  }

  #endUnheard(): void {
    this.#unheardMs = -Infinity;
    const reason = 'no semantic result after merged audio exceeded 60s';
    queueMicrotask(() => (this.#habits.tellsUnheard === 'error' ? this.#fail(reason) : this.#close(reason)));
  }

  #fail(message: string): void {
    this.#tell(message, { code: 'InvalidParameter', message });
    // The gateway ends a platform session at its first error.
    if (this.#onPlatform) this.#socket.hangUp(1011);
    else if (this.#socket.readyState === SOCKET_OPEN) this.#close(message);
  }

  #close(reason: string): void {
    if (reportsNoSpeech(reason)) this.#tell(reason, { code: NO_SPEECH_CODE, message: 'Closed by the provider' });
    this.#socket.hangUp(1011);
  }

  /** The page of a platform session learns only what kind of error it was. */
  #tell(reason: string, ownKeyError: PlainRecord): void {
    const type = reportsNoSpeech(reason) ? NO_SPEECH_CODE : undefined;
    const error = this.#onPlatform ? { type, code: 'DIRECT_PROVIDER_ERROR' } : ownKeyError;
    this.#socket.receive({ type: 'error', error });
  }
}
