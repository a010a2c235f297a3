// Waits for a file that another program holds for a moment, such as a virus scanner or a backup on Windows.
// Whatever the host reads, replaces or opens is waited for here.
import { errorCode } from '../shared/errors.ts';
import { sleep } from '../shared/timers.ts';

/** Three seconds together. */
const PAUSES_MS: readonly number[] = [5, 15, 30, 50, 100, 200, 400, 600, 800, 800];
const BRIEF_PAUSES = 3;
/** Ten seconds together. */
const SCAN_PAUSES_MS = [...PAUSES_MS, ...Array<number>(9).fill(800)];

/** The files that outlasted all pauses. One that is held for good must not stop the host at every use. */
const heldForLong = new Set<string>();

/** Without a host, as in a tool, nobody is told to be patient. */
let mustBeBrief = () => true;

/** A wait can stop the whole process, so its host says here when sound depends on it. */
export function waitBrieflyWhile(soundRuns: () => boolean): void {
  mustBeBrief = soundRuns;
}

function isFileHeld(error: unknown): boolean {
  return ['EACCES', 'EBUSY', 'EPERM'].includes(errorCode(error));
}

type IsHeld = typeof isFileHeld;

/** Gives the pause after each refusal. Throws the error when it is of another kind, or the last one. */
function pausesFor(path: string, brief: boolean, isHeld: IsHeld, allPauses: readonly number[] = PAUSES_MS) {
  const pauses = allPauses.slice(0, brief || heldForLong.has(path) ? BRIEF_PAUSES : undefined);
  return function pauseAfter(error: unknown): number {
    const pause = pauses.shift();
    if (isHeld(error) && pause !== undefined) return pause;
    if (isHeld(error) && !brief) heldForLong.add(path);
    throw error;
  };
}

/** Stops the thread while it waits. */
export function whileHeld<Result>(
  path: string,
  attempt: () => Result,
  isHeld: IsHeld = isFileHeld,
  pauses?: readonly number[],
): Result {
  const pauseAfter = pausesFor(path, mustBeBrief(), isHeld, pauses);
  for (;;)
    try {
      const result = attempt();
      heldForLong.delete(path);
      return result;
    } catch (error) {
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pauseAfter(error));
    }
}

/** For a step of a rescue, which would be in vain otherwise: a virus scanner may examine a new database for seconds. */
export const whileScanned = <Result>(path: string, attempt: () => Result) =>
  whileHeld(path, attempt, isFileHeld, SCAN_PAUSES_MS);

/** Stops nothing while it waits, so it has time for every pause during a session too. */
export async function whileHeldAsync<Result>(
  path: string,
  attempt: () => Promise<Result>,
  wait: (delayMs: number) => Promise<void> = sleep,
): Promise<Result> {
  const pauseAfter = pausesFor(path, false, isFileHeld);
  for (;;)
    try {
      const result = await attempt();
      heldForLong.delete(path);
      return result;
    } catch (error) {
      await wait(pauseAfter(error));
    }
}
