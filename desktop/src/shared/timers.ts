// Timers as an injected dependency, so that a test can pass its own and never sleeps.

export type Timer = object | number;

export interface Timers {
  setTimer(run: () => void, delayMs: number): Timer;
  setRepeatingTimer(run: () => void, intervalMs: number): Timer;
  /** Clears a timeout or an interval. Does nothing for null or undefined. */
  clearTimer(timer: Timer | null | undefined): void;
}

export const systemTimers: Timers = {
  setTimer: (run, delayMs) => setTimeout(run, delayMs),
  setRepeatingTimer: (run, intervalMs) => setInterval(run, intervalMs),
  clearTimer: (timer) => clearTimeout(timer as number | undefined),
};

export function sleep(delayMs: number, timers = systemTimers): Promise<void> {
  return new Promise((resolve) => timers.setTimer(resolve, delayMs));
}

/** Milliseconds since 1970 like `Date.now`, but it does not jump when the computer's clock is set. For durations. */
export const steadyNow = () => Math.round(performance.timeOrigin + performance.now());
