// Notices that a sound device stands still: nothing comes from it, or nothing is taken by it, not even silence.
import type { Timer, Timers } from '../../../src/shared/timers.ts';

const CHECK_INTERVAL_MS = 1000;
const STANDSTILL_CHECKS = 3;

export interface StandstillWatchOptions {
  readonly timers: Timers;
  /** Any figure that changes as long as the device works. */
  readonly progress: () => number;
  readonly expectsProgress: () => boolean;
  /** Called again with every third check as long as nothing moves. */
  readonly onStandstill: () => void;
}

export class StandstillWatch {
  readonly #options: StandstillWatchOptions;
  #timer: Timer | null = null;
  #lastProgress = 0;
  /** Checks are counted, and not time: what holds up the sound on its way, a busy page or a sleep, holds up these too. */
  #idleChecks = 0;

  constructor(options: StandstillWatchOptions) {
    this.#options = options;
  }

  get standsStill(): boolean {
    return this.#idleChecks >= STANDSTILL_CHECKS && this.#options.progress() === this.#lastProgress;
  }

  /** A second call changes nothing. */
  start(): void {
    this.#timer ??= this.#options.timers.setRepeatingTimer(() => this.#check(), CHECK_INTERVAL_MS);
  }

  stop(): void {
    this.#options.timers.clearTimer(this.#timer);
  }

  #check(): void {
    const { progress, expectsProgress, onStandstill } = this.#options;
    const reached = progress();
    if (reached !== this.#lastProgress) this.#idleChecks = 0;
    else if (expectsProgress() && ++this.#idleChecks % STANDSTILL_CHECKS === 0) onStandstill();
    this.#lastProgress = reached;
  }
}
