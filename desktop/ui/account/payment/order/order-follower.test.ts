/*
 * Drives an order follower with a hand-moved clock and polls that the test settles itself, so that
 * late, failed and disordered answers come just when wanted. `following` waits until the listed
 * orders are known, then moves the clock to the first poll. A test settles entries of `polls` and
 * advances the clock, by 0 if only the answer has to get through.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PayableOrder } from '../../../../src/shared/membership/membership-money-types.ts';
import { ManualClock } from '../../../../src/shared/testing/manual-clock.ts';
import { POLL_MS } from '../polling.ts';
import { createOrderFollower, LATE_PAYMENT_MS } from './order-follower.ts';

const START = Date.UTC(2026, 10, 1);

/**
 * `payableMs` counts from now, so a negative one means that the time to pay is already over.
 */
const order = (status: PayableOrder['status'], id = 'order-a', payableMs: number | null = null): PayableOrder => ({
  id,
  status,
  payableMs,
  paymentProvider: 'WECHAT',
  qrContent: null,
});

/** Follows what `listed` names. The test answers each poll. */
async function following(...listed: PayableOrder[]) {
  const clock = new ManualClock(START);
  const polls: (PromiseWithResolvers<PayableOrder> & { id: string })[] = [];
  const paid: string[] = [];
  const follower = createOrderFollower<PayableOrder>({
    timers: clock,
    now: clock.now,
    listOrders: async () => listed,
    fetchOrder(id) {
      polls.push({ id, ...Promise.withResolvers<PayableOrder>() });
      return polls.at(-1)!.promise;
    },
    paid: ({ id }) => paid.push(id),
  });
  await follower.begin();
  await clock.advance(POLL_MS);
  // `shown` looks again at each call, because the follower replaces its entry with each accepted
  // answer.
  return { clock, polls, paid, follower, shown: () => follower.find('order-a') };
}

test('every order that can still be paid is followed, and no other', async () => {
  const { polls } = await following(
    order('PENDING', 'waiting'),
    order('PENDING', 'never-ended', -LATE_PAYMENT_MS),
    order('EXPIRED', 'just-expired', -60_000),
    order('EXPIRED', 'long-expired', -LATE_PAYMENT_MS),
    order('CLOSED', 'without-expiry'),
    order('PAYMENT_CREATE_FAILED', 'failed'),
    order('PAID', 'paid'),
  );
  // `just-expired` has 540,000 ms left, from -60,000 + 600,000. For `long-expired` the same sum is
  // 0, and the end must lie after now.
  assert.deepEqual(
    polls.map(({ id }) => id),
    ['waiting', 'just-expired'],
  );
});

test('a list that is never answered is asked for ever more seldom', async () => {
  const clock = new ManualClock(START);
  let asked = 0;
  const follower = createOrderFollower<PayableOrder>({
    timers: clock,
    now: clock.now,
    listOrders: () => Promise.reject(new Error(`refused ${++asked} times`)),
    fetchOrder: () => Promise.reject(new Error('unknown')),
    paid() {},
  });
  // Not awaited, because it does not resolve while the list is refused.
  void follower.begin();
  await clock.advance(POLL_MS);
  assert.equal(asked, 2);
  await clock.advance(600_000);
  assert.ok(asked < 30, `${asked} requests in ten minutes`);
  follower.reset();
});

test('the next poll waits for the last answer, and a failure stands until the next success', async () => {
  const { clock, polls, shown } = await following(order('PENDING'));
  // Ten intervals pass with one request open: the next timer is set only after its answer.
  await clock.advance(10 * POLL_MS);
  polls[0]!.reject('offline');
  await clock.advance(POLL_MS - 1);
  assert.equal(polls.length, 1);
  assert.equal(shown()?.trouble, 'offline');
  await clock.advance(1);
  polls[1]!.resolve(order('PENDING'));
  await clock.advance(0);
  assert.equal(shown()?.trouble, null);
});

test('an order that ends unpaid is followed for some minutes more, and a payment then still counts', async () => {
  const { clock, polls, paid } = await following(order('PENDING'));
  polls[0]!.resolve(order('EXPIRED'));
  await clock.advance(POLL_MS);
  polls[1]!.resolve(order('EXPIRED'));
  // Stops one interval short of the limit, which runs from the first EXPIRED.
  await clock.advance(LATE_PAYMENT_MS - 2 * POLL_MS);
  polls[2]!.resolve(order('PAID'));
  await clock.advance(0);
  assert.deepEqual(paid, ['order-a']);
  assert.equal(clock.pendingTimers, 0);

  const unpaid = await following(order('PENDING'));
  unpaid.polls[0]!.resolve(order('EXPIRED'));
  await unpaid.clock.advance(LATE_PAYMENT_MS);
  // A repeated EXPIRED keeps the first limit, reached just now. If it started a new one, polling
  // would go on.
  unpaid.polls[1]!.resolve(order('EXPIRED'));
  await unpaid.clock.advance(POLL_MS);
  assert.equal(unpaid.clock.pendingTimers, 0);
});

test('a paid order never goes back, and is reported once', async () => {
  const { clock, polls, paid, follower, shown } = await following(order('PENDING'));
  follower.take(order('PAID'));
  polls[0]!.resolve(order('PENDING'));
  await clock.advance(0);
  // The second PAID is accepted as the same status, yet not reported, since the stored order was
  // already paid.
  for (const late of ['PENDING', 'PAID', 'EXPIRED'] as const) follower.take(order(late));
  assert.equal(shown()?.order.status, 'PAID');
  assert.deepEqual(paid, ['order-a']);
});

test('after a change of account, a late answer is dropped and no timer is left', async () => {
  const { clock, polls, paid, follower, shown } = await following(order('PENDING'));
  follower.reset();
  polls[0]!.resolve(order('PAID'));
  await clock.advance(0);
  assert.deepEqual(paid, []);
  // An accepted answer would show here and not in `paid`, because an order the follower does not
  // know is stored without a report.
  assert.equal(shown(), undefined);
  assert.equal(clock.pendingTimers, 0);
});
