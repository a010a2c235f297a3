// A load that many events ask for. The first request sets its time, so a steady stream cannot put it off for ever.
import { systemTimers, type Timer } from '../../src/shared/timers.ts';

/** `load` reports its own failure. */
export function createPendingLoad(load: () => unknown, delayMs: number, timers = systemTimers) {
  let timer: Timer | null = null;

  function loadNow(): void {
    timers.clearTimer(timer);
    timer = null;
    load();
  }

  return {
    /** Takes the place of a load that is pending. */
    loadNow,
    schedule(): void {
      timer ??= timers.setTimer(loadNow, delayMs);
    },
  };
}
