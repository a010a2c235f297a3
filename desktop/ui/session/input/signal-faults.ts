// Remembers, from one opening of the microphone to the next, whether opening it again has mended its signal.

/** A noise gate that makes each pause silent looks like a dead microphone, and opening it again costs a moment of speech. */
const MOST_REOPENED_IN_VAIN = 2;

export class SignalFaults {
  #pending = false;
  #reopenedInVain = 0;

  /** The microphone was opened again, and its signal has not been good since. */
  get pending(): boolean {
    return this.#pending;
  }

  noteReopening(): void {
    this.#pending = true;
  }

  /** Returns whether a fault was pending. */
  noteGoodSignal(): boolean {
    const wasPending = this.#pending;
    this.#pending = false;
    return wasPending;
  }

  /** Call this when the microphone's signal is dead. */
  mayReopen(): boolean {
    if (this.#pending) this.#reopenedInVain++;
    return !this.#pending && this.#reopenedInVain < MOST_REOPENED_IN_VAIN;
  }
}
