// Timers as something that is handed in, so that a test passes its own and never sleeps.

export type Timer = object | number;

export interface Timers {
  setTimer(run: () => void, delayMs: number): Timer;
  setRepeatingTimer(run: () => void, intervalMs: number): Timer;
  /** Ends a timer of either kind; without one it does nothing. */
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
