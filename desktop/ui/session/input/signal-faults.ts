// Remembers, from one opening of the microphone to the next, whether opening it again may mend its signal.
import { CHUNK_MS } from '../../audio/microphone/pcm-chunker.ts';
import { delayForAttempt } from '../session-policy.ts';

/** So much exact silence is a fault. A sound microphone gives some when it has just been opened, but less. */
const SILENCE_CHUNKS = 5;
/**
 * A dead microphone is exactly silent, but so is one with a noise gate or a mute key in every pause, and opening that again
 * costs a moment of speech. So each silence makes us wait longer in the next: after three, a whole minute.
 */
const PATIENCE_CHUNKS = [30, 100, 300, 600] as const;
/** The browser keeps half a minute of sound for a busy page. */
const MOST_WAITING_CHUNKS = 300;

export class SignalFaults {
  #pending = false;
  #heard = false;
  #silentChunks = 0;
  #silences = 0;
  /** So many silent chunks are heard before the microphone is opened again. Null until the silence has lasted too long. */
  #mostSilentChunks: number | null = null;

  /** The microphone was opened again, and its signal has not been good since. */
  get pending(): boolean {
    return this.#pending;
  }

  noteReopening(): void {
    this.#pending = true;
    this.#endSilence();
  }

  noteChunk(silent: boolean): void {
    if (silent) {
      this.#silentChunks++;
      return;
    }
    this.#heard = true;
    this.#endSilence();
  }

  /** Returns whether a fault was pending. */
  noteGoodSignal(): boolean {
    const wasPending = this.#pending;
    this.#pending = false;
    return wasPending;
  }

  /** Call this when the microphone's signal is dead or distorted. The chunk that tells of it has come so late. */
  mayReopen(lateMs: number): boolean {
    if (this.#silentChunks === 0) return !this.#pending;
    // Until something was heard, the microphone has only just been opened.
    const silences = Math.max(this.#silences, this.#heard ? 0 : 1);
    if (this.#silentChunks < delayForAttempt(PATIENCE_CHUNKS, silences + 1)) return false;
    // What waits behind a late chunk is heard first: the seller may have gone on speaking in it.
    const waitingChunks = Math.min(Math.floor(lateMs / CHUNK_MS), MOST_WAITING_CHUNKS);
    this.#mostSilentChunks ??= this.#silentChunks + waitingChunks;
    return this.#silentChunks >= this.#mostSilentChunks;
  }

  #endSilence(): void {
    if (this.#silentChunks >= SILENCE_CHUNKS) this.#silences++;
    this.#silentChunks = 0;
    this.#mostSilentChunks = null;
  }
}
