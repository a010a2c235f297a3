// The pace at which the money screens ask the service again, and the read that goes on until it is answered.
import type { Mark } from '../../../src/shared/generation.ts';
import { sleep, type Timers } from '../../../src/shared/timers.ts';

export const POLL_MS = 3000;
/** Each failure doubles the pause, up to this one: a service in trouble is not to be asked every few seconds. */
const LONGEST_PAUSE_MS = 30_000;
/** The longest wait for a payment to be booked. */
export const BOOKING_MS = 60_000;

/** Never rejects. Gives null once `mark` is stale. */
export async function readUntilAnswered<Reply>(
  read: () => Promise<Reply | null>,
  mark: Mark,
  timers?: Timers,
): Promise<Reply | null> {
  let pauseMs = POLL_MS;
  while (mark.isCurrent()) {
    const reply = await read().catch(() => undefined);
    if (reply && mark.isCurrent()) return reply;
    await sleep(pauseMs, timers);
    pauseMs = reply === undefined ? Math.min(2 * pauseMs, LONGEST_PAUSE_MS) : POLL_MS;
  }
  return null;
}

/**
 * For `readUntilAnswered` after a payment, which the service may book some seconds after its order is paid. What is read
 * after a minute counts in any case.
 */
export function onceBooked<Reply>(read: () => Promise<Reply>, isBooked: (reply: Reply) => boolean) {
  let reads = 0;
  return async (): Promise<Reply | null> => {
    const reply = await read();
    return isBooked(reply) || ++reads >= BOOKING_MS / POLL_MS ? reply : null;
  };
}
