// Waits for a real event (of a socket, a process or a window) without guessing how long it takes.
import { setTimeout as sleep } from 'node:timers/promises';

type Nothing = false | 0 | '' | null | undefined;

/**
 * Returns the first truthy result of `look`. The limit only turns a hang into a failure that names what was awaited.
 */
export async function until<Result>(
  look: () => Result | Nothing | Promise<Result | Nothing>,
  limitMs = 30_000,
): Promise<Result> {
  const begun = performance.now();
  for (;;) {
    const result = await look();
    if (result) return result;
    const waitedMs = performance.now() - begun;
    if (waitedMs > limitMs) throw new Error(`Never came true: ${look.toString()}`);
    // A look may ask a browser for its layout. A long wait looks less often, and ends at most 5 % late.
    await sleep(Math.min(10 + waitedMs / 20, 100));
  }
}
