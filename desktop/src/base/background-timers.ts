// Timers for housekeeping: they never keep the host alive.
import { systemTimers, type Timers } from '../shared/timers.ts';

export const backgroundTimers: Timers = {
  setTimer: (run, delayMs) => setTimeout(run, delayMs).unref(),
  setRepeatingTimer: (run, intervalMs) => setInterval(run, intervalMs).unref(),
  clearTimer: systemTimers.clearTimer,
};
