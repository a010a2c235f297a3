// Remembers, from one opening of the microphone to the next, whether opening it again may mend its signal.
import { delayForAttempt } from '../session-policy.ts';

/** Of exact silence, which a sound microphone gives only when it has just been opened, and then for less. */
const SILENCE_CHUNKS = 5;
/**
 * A dead microphone is exactly silent, but so is one with a noise gate or a mute key in every pause, and opening that again
 * costs a moment of speech. So each silence that has ended makes us wait longer in the next: after three, a whole minute.
 */
const PATIENCE_CHUNKS = [30, 100, 300, 600] as const;

export class SignalFaults {
  #pending = false;
  #silentChunks = 0;
  #silencesEnded = 0;
  #reopenedInSilence = false;

  /** The microphone was opened again, and its signal has not been good since. */
  get pending(): boolean {
    return this.#pending;
  }

  noteReopening(): void {
    this.#pending = this.#reopenedInSilence = true;
  }

  noteChunk(silent: boolean): void {
    if (silent) {
      this.#silentChunks++;
      return;
    }
    if (this.#silentChunks >= SILENCE_CHUNKS) this.#silencesEnded++;
    this.#silentChunks = 0;
    this.#reopenedInSilence = false;
  }

  /** Returns whether a fault was pending. */
  noteGoodSignal(): boolean {
    const wasPending = this.#pending;
    this.#pending = false;
    return wasPending;
  }

  /** Call this when the microphone's signal is dead or distorted. */
  mayReopen(): boolean {
    if (this.#silentChunks === 0) return !this.#pending;
    return !this.#reopenedInSilence && this.#silentChunks >= delayForAttempt(PATIENCE_CHUNKS, this.#silencesEnded + 1);
  }
}
