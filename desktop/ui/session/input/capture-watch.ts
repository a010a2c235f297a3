// Notices that nothing comes from the open microphone any more, not even silence.
import type { Timer, Timers } from '../../../src/shared/timers.ts';

const CHECK_INTERVAL_MS = 1000;
const STANDSTILL_CHECKS = 3;

export interface CaptureWatchOptions {
  readonly timers: Timers;
  readonly expectsSound: () => boolean;
  /** Called again with every third check as long as nothing comes. */
  readonly onStandstill: () => void;
}

export class CaptureWatch {
  readonly #options: CaptureWatchOptions;
  #timer: Timer | null = null;
  /** Checks are counted, and not time: what holds up the sound on its way, a busy page or a sleep, holds up these too. */
  #checksWithoutSound = 0;

  constructor(options: CaptureWatchOptions) {
    this.#options = options;
  }

  get standsStill(): boolean {
    return this.#checksWithoutSound >= STANDSTILL_CHECKS;
  }

  /** A second call changes nothing. */
  start(): void {
    this.#timer ??= this.#options.timers.setRepeatingTimer(() => this.#check(), CHECK_INTERVAL_MS);
  }

  stop(): void {
    this.#options.timers.clearTimer(this.#timer);
  }

  noteSound(): void {
    this.#checksWithoutSound = 0;
  }

  #check(): void {
    const { expectsSound, onStandstill } = this.#options;
    if (expectsSound() && ++this.#checksWithoutSound % STANDSTILL_CHECKS === 0) onStandstill();
  }
}
