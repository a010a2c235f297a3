// Remembers, from one opening of the microphone to the next, whether opening it again can mend its signal.

/** Of exact silence. A device that has just been opened may begin with less. */
const GATE_SILENCE_CHUNKS = 5;
/** A noise gate or a mute key makes each pause exactly silent, and opening the microphone again costs a moment of speech. */
const SILENCES_OF_A_GATE = 3;
/** Behind a gate, only a silence that is longer than a seller's pauses tells that the microphone died. */
const DEAD_BEHIND_GATE_CHUNKS = 600;

export class SignalFaults {
  #pending = false;
  #reopenedInSilence = false;
  #silentChunks = 0;
  /** They ended by themselves, while the same opening went on. */
  #silencesEnded = 0;

  /** The microphone was opened again, and its signal has not been good since. */
  get pending(): boolean {
    return this.#pending;
  }

  noteReopening(): void {
    this.#pending = this.#reopenedInSilence = true;
    this.#silentChunks = 0;
  }

  noteChunk(silent: boolean): void {
    if (silent) {
      this.#silentChunks++;
      return;
    }
    if (this.#silentChunks >= GATE_SILENCE_CHUNKS) this.#silencesEnded++;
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
    const gated = this.#silencesEnded >= SILENCES_OF_A_GATE;
    return !this.#reopenedInSilence && (!gated || this.#silentChunks >= DEAD_BEHIND_GATE_CHUNKS);
  }
}
