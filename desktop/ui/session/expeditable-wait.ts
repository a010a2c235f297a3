// The wait before a next attempt, or for a subtitle to be read, which an event may end early.
import { systemTimers, type Timer, type Timers } from '../../src/shared/timers.ts';

export const RECONNECT_EXPEDITE_MS = 300;

/** One wait at a time. It can be ended early, for example when the network comes back. */
export class ExpeditableWait {
  readonly #timers: Timers;
  #timer: Timer | null = null;
  #complete: ((elapsed: boolean) => void) | null = null;

  constructor(timers = systemTimers) {
    this.#timers = timers;
  }

  /** Resolves to false when the wait was cancelled or replaced by another one. */
  wait(ms: number): Promise<boolean> {
    this.cancel();
    return new Promise((resolve) => {
      this.#complete = resolve;
      this.#endIn(ms);
    });
  }

  /** The wait ends after `ms` from now, even if less of it was left. Returns false when none is running. */
  expedite(ms = RECONNECT_EXPEDITE_MS): boolean {
    if (this.#complete) this.#endIn(ms);
    return this.#complete !== null;
  }

  cancel(): void {
    this.#end(false);
  }

  #endIn(ms: number): void {
    this.#timers.clearTimer(this.#timer);
    this.#timer = this.#timers.setTimer(() => this.#end(true), ms);
  }

  #end(elapsed: boolean): void {
    this.#timers.clearTimer(this.#timer);
    this.#complete?.(elapsed);
    this.#timer = this.#complete = null;
  }
}
