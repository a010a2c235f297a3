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
  const deadline = performance.now() + limitMs;
  for (;;) {
    const result = await look();
    if (result) return result;
    if (performance.now() > deadline) throw new Error(`Never came true: ${look.toString()}`);
    await sleep(10);
  }
}
