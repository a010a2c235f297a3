// Money has moved, so what it has changed is read until the answer comes.
import type { Mark } from '../../../src/shared/generation.ts';
import { sleep } from '../../../src/shared/timers.ts';
import { POLL_MS } from './order/order-follower.ts';

/** Never rejects. Gives null once `mark` is stale. */
export async function readUntilAnswered<Reply>(read: () => Promise<Reply>, mark: Mark): Promise<Reply | null> {
  while (mark.isCurrent()) {
    const reply = await read().catch(() => null);
    if (reply && mark.isCurrent()) return reply;
    await sleep(POLL_MS);
  }
  return null;
}
