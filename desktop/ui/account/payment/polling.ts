// The pace at which the money screens ask the service again, and the read that goes on until it is answered.
import type { Mark } from '../../../src/shared/generation.ts';
import { sleep, type Timers } from '../../../src/shared/timers.ts';

export const POLL_MS = 3000;

/** Never rejects. Gives null once `mark` is stale. */
export async function readUntilAnswered<Reply>(
  read: () => Promise<Reply>,
  mark: Mark,
  timers?: Timers,
): Promise<Reply | null> {
  while (mark.isCurrent()) {
    const reply = await read().catch(() => null);
    if (reply && mark.isCurrent()) return reply;
    await sleep(POLL_MS, timers);
  }
  return null;
}
