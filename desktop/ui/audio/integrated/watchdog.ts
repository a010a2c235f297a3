// Watches the time since the last activity.
import type { Timer } from '../../../src/shared/timers.ts';
import type { PlayerSettings } from './player-options.ts';

type Clock = Pick<PlayerSettings, 'now' | 'timers' | 'enableInternalWatchdog'>;

interface Watch {
  readonly silenceMs: number;
  /** Acts on the deadline if it has passed. Returns false to stop watching. */
  readonly check: () => boolean;
}

/** The timer is never that late unless the whole page stood still, as it does while the computer sleeps. */
const STANDSTILL_MS = 1000;

export class Watchdog {
  readonly #clock: Clock;
  readonly #watch: Watch;
  #lastActivityAtMs: number;
  #timer: Timer | null = null;

  constructor(clock: Clock, watch: Watch) {
    this.#clock = clock;
    this.#watch = watch;
    this.#lastActivityAtMs = clock.now();
    if (clock.enableInternalWatchdog) this.#arm();
  }

  hasExpired(now: number): boolean {
    const overdueMs = now - this.#deadlineMs;
    if (this.#timer === null || overdueMs < STANDSTILL_MS) return overdueMs >= 0;
    // Nobody could have been heard meanwhile, so that time does not count.
    this.#lastActivityAtMs = now;
    return false;
  }

  /** Leaves the timer alone: it fires at the old time, finds nothing due and is armed again. */
  feed(now: number): void {
    this.#lastActivityAtMs = Math.max(this.#lastActivityAtMs, now);
  }

  clear(): void {
    this.#clock.timers.clearTimer(this.#timer);
    this.#timer = null;
  }

  get #deadlineMs(): number {
    return this.#lastActivityAtMs + this.#watch.silenceMs;
  }

  #arm(): void {
    const { timers, now } = this.#clock;
    const fire = () => {
      if (this.#watch.check() && this.#timer !== null) this.#arm();
    };
    this.#timer = timers.setTimer(fire, Math.max(0, this.#deadlineMs - now()));
  }
}
