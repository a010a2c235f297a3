import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PayableOrder } from '../../../../src/shared/membership/membership-money-types.ts';
import { ManualClock } from '../../../../src/shared/testing/manual-clock.ts';
import { createOrderFollower, POLL_MS } from './order-follower.ts';

const order = (status: PayableOrder['status'], id = 'order-a'): PayableOrder => ({
  id,
  status,
  expiresAt: null,
  paymentProvider: 'WECHAT',
  qrContent: null,
});

/** Follows a waiting order, whose first poll is under way. */
async function following() {
  const clock = new ManualClock();
  const lifetime = new AbortController();
  const polls: PromiseWithResolvers<PayableOrder>[] = [];
  const paid: string[] = [];
  const drawn = { status: '', trouble: null as unknown };
  const follower = createOrderFollower<PayableOrder>({
    timers: clock,
    signal: lifetime.signal,
    fetchOrder() {
      polls.push(Promise.withResolvers());
      return polls.at(-1)!.promise;
    },
    draw: (shown, trouble) => Object.assign(drawn, { status: shown?.status, trouble }),
    paid: ({ id }) => paid.push(id),
  });
  follower.follow(order('PENDING'));
  await clock.advance(POLL_MS);
  return { clock, lifetime, polls, paid, drawn, follower };
}

test('the next poll waits for the last answer, and a failed one is shown until the next succeeds', async () => {
  const { clock, polls, drawn } = await following();
  await clock.advance(10 * POLL_MS);
  polls[0]!.reject('offline');
  await clock.advance(POLL_MS - 1);
  assert.equal(polls.length, 1);
  assert.equal(drawn.trouble, 'offline');
  await clock.advance(1);
  polls[1]!.resolve(order('EXPIRED'));
  await clock.advance(0);
  assert.deepEqual(drawn, { status: 'EXPIRED', trouble: null });
  assert.equal(clock.pendingTimers, 0);
});

test('a paid order never goes back, and is reported once', async () => {
  const { clock, polls, paid, drawn, follower } = await following();
  follower.take(order('PAID'));
  polls[0]!.resolve(order('PENDING'));
  for (const late of ['PENDING', 'PAID', 'EXPIRED'] as const) follower.follow(order(late));
  assert.equal(drawn.status, 'PAID');
  follower.clear();
  follower.follow(order('PENDING'));
  await clock.advance(POLL_MS);
  assert.equal(drawn.status, 'PAID');
  assert.deepEqual(paid, ['order-a']);
  assert.equal(clock.pendingTimers, 0);
});

test('a payment counts after the expiry, but not that of another order', async () => {
  const { clock, polls, paid, drawn, follower } = await following();
  polls[0]!.resolve(order('PAID', 'order-b'));
  await clock.advance(0);
  assert.equal(drawn.status, 'PENDING');
  follower.take(order('EXPIRED'));
  follower.take(order('PAID'));
  assert.deepEqual(paid, ['order-a']);
});

for (const end of ['clear', 'abort'])
  test(`after ${end}, a late answer is dropped and no timer is left`, async () => {
    const { clock, lifetime, polls, paid, follower } = await following();
    if (end === 'clear') follower.clear();
    else lifetime.abort();
    polls[0]!.resolve(order('PAID'));
    follower.take(order('PAID'));
    await clock.advance(0);
    assert.deepEqual(paid, []);
    assert.equal(clock.pendingTimers, 0);
  });
