// How long a piece of work holds up the event loop, which also relays the live sound.
import { existsSync, readFileSync } from 'node:fs';
import { performance } from 'node:perf_hooks';
import { setTimeout as sleep } from 'node:timers/promises';

const SCHEDULER_FIGURES = '/proc/thread-self/schedstat';

/** How long this thread has been ready to run while other programs had the processors. Only Linux tells. */
const displacedMs = existsSync(SCHEDULER_FIGURES)
  ? () => Number(readFileSync(SCHEDULER_FIGURES, 'utf8').split(' ')[1]) / 1e6
  : () => 0;

const reading = () => ({ displaced: displacedMs(), active: performance.eventLoopUtilization().active });

/**
 * Looks every millisecond at how long the event loop was busy since the last look. `own` leaves out the time in which
 * other programs had the processor, so it holds on a loaded machine; `withOthers` includes it.
 */
export async function longestStallMs(work: () => unknown): Promise<{ own: number; withOthers: number }> {
  // Node keeps no figures before the first turn of the event loop.
  await sleep(1);
  const longest = { own: 0, withOthers: 0 };
  let last = reading();
  function look(): void {
    const next = reading();
    const active = next.active - last.active;
    longest.withOthers = Math.max(longest.withOthers, active);
    longest.own = Math.max(longest.own, active - (next.displaced - last.displaced));
    last = next;
  }
  const looking = setInterval(look, 1);
  try {
    await work();
    look();
    return longest;
  } finally {
    clearInterval(looking);
  }
}
