/*
 * Checks that a purchase or refund repeated after a lost answer, a restart or a change of account
 * is carried out once, and that a finished one makes room for the next. The tests drive a real
 * client against a test service, set its next answer or move its clock, and then count two things:
 * the orders the service holds and the different request ids it was sent. Equal wishes must share
 * an id until they are settled, while different wishes stand side by side in one encrypted file.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { expireOrder, payOrder } from '../../../../stand-ins/membership/payment-app.ts';
import type { RequestFault } from '../../../../stand-ins/membership/state.ts';
import { PRIVACY_VERSION } from '../../shared/host/agreements.ts';
import { MEMBERSHIP_NOTICES } from '../../shared/membership/membership-notices.ts';
import { acceptanceOf, DEMO_LOGIN, OTHER_LOGIN, signedInMember } from '../testing/member.ts';

const ORDER = 'POST wallet/orders';
const TERMS = { paymentProvider: 'WECHAT', agreementVersion: PRIVACY_VERSION };
const WISH = { ...TERMS, amountMicro: 50_000_000 };
/**
 * Plans are bought through client.createOrder, not through the wallet, but their wishes are kept
 * under the same rules.
 */
const PLAN = { ...TERMS, planCode: 'MONTHLY', agreementAccepted: true };
const NO_STORAGE = { walletError: 'TOPUP_INTENT_STORAGE_UNAVAILABLE' };

async function buyer(t: TestContext) {
  const member = await signedInMember(t);
  const { state, service, client, folder } = member;
  state.shop.open = true;
  // The list keeps growing as requests come in, so requestIds gives the count up to the moment it
  // is called. A repeat under an old id does not raise it.
  const requests = service.watchRequests();
  return {
    ...member,
    orders: state.shop.orders,
    wishFile: join(folder, 'membership-topup-intents.vault.json'),
    order: (changes = {}) => client.hostedWallet('createOrder', { ...WISH, ...changes }),
    /** How many different ids the requests so far had. */
    requestIds: () =>
      new Set(requests.flatMap((request) => /"client_request_id":"(.*?)"/.exec(request)?.[1] ?? [])).size,
  };
}

/**
 * Its amount is below the 50_000_000 asked for, so it cannot pass as the same order with a bonus.
 */
const anotherOrder = { id: 'order-1234', status: 'PENDING', payment_provider: 'WECHAT', amount_micro: 10_000 };
/**
 * After each of these the order may or may not exist, so the wish must stay.
 * PAYMENT_NOT_CONFIGURED shows that the code alone does not decide: with status 503 it is
 * undecided here, yet from a closed shop it ends the wish.
 */
const undecided: RequestFault[] = [
  { drop: true },
  { raw: 'not JSON' },
  { raw: '<html>', status: 403 },
  { raw: '', status: 502 },
  { raw: JSON.stringify(anotherOrder) },
  { code: 'PAYMENT_NOT_CONFIGURED', status: 503 },
  { code: 'RATE_LIMITED', status: 429 },
  { code: 'PAYMENT_CREATION_IN_PROGRESS', status: 409 },
  { code: 'SESSION_EXPIRED', status: 401 },
  { code: 'ACCOUNT_FROZEN', status: 403 },
];
for (const fault of undecided)
  test(`after ${JSON.stringify(fault)}, another restart and another wish, one wish is still one order`, async (t) => {
    const { state, orders, order, restart, requestIds } = await buyer(t);
    state.next[ORDER] = fault;
    await assert.rejects(order());
    const client = await restart();
    // Some faults end the session too. Signing in to the same account leads back to its wishes.
    if (!client.snapshot().authenticated) await client.login(DEMO_LOGIN);
    // A different wish is not held up by the unsettled one; it gets its own id and its own order.
    assert.partialDeepStrictEqual(await client.hostedWallet('createOrder', { ...WISH, amountMicro: 10_000 }), {
      amountMicro: 10_000,
    });
    assert.partialDeepStrictEqual(await client.hostedWallet('createOrder', WISH), { amountMicro: WISH.amountMicro });
    assert.equal(orders.length, 2);
    // Three order requests went out, but the first and the last were for the same wish and shared
    // an id.
    assert.equal(requestIds(), 2);
  });

test('a wish is over when its order is, and when it was refused', async (t) => {
  const { client, clock, state, orders, order, requestIds } = await buyer(t);
  const buy = [order, () => client.createOrder(PLAN)];
  for (const place of buy) {
    // Emptied in place, because `orders` is the very array that the service fills.
    orders.length = 0;
    await place();
    await place();
    // The second call found the first order still payable and returned to it.
    assert.equal(orders.length, 1);
    payOrder(state, orders[0]!.id);
    await place();
    // Order 1 is the one made after order 0 was paid; its expiry makes the next call create order
    // 2.
    expireOrder(state, orders[1]!.id);
    await place();
    // Too little time is left to pay the third.
    clock.tick(14.5 * 60_000);
    await place();
    assert.equal(orders.length, 4);
  }

  // This amount has no standing wish. Each refusal ends the wish it answers, so every attempt has
  // a fresh id: first one more than before, then two.
  const before = requestIds();
  state.shop.open = false;
  for (const times of [1, 2]) {
    await assert.rejects(order({ amountMicro: 10_000 }), { code: 'PAYMENT_NOT_CONFIGURED' });
    assert.equal(requestIds(), before + times);
  }
  // The catch turns a thrown error into null, so an order or a walletError reply would fail here.
  assert.deepEqual(await order({ agreementVersion: 'old' }).catch(() => null), null);
  state.shop.open = true;
  assert.deepEqual(await order({ agreementVersion: 'old' }), { walletError: 'RECHARGE_POLICY_CHANGED' });
});

for (const [error, hours] of [
  ['ahead', 1],
  ['behind', -1],
] as const)
  test(`a clock that is an hour ${error} changes neither the time to pay nor the number of orders`, async (t) => {
    const { state, clock, orders, restart } = await buyer(t);
    // Only the client's clock is shifted, by 3_600_000 ms either way; the service keeps the
    // unshifted one.
    const client = await restart({ now: () => clock.now() + hours * 3_600_000 });
    const order = () => client.hostedWallet('createOrder', WISH);
    state.next[ORDER] = { drop: true };
    await assert.rejects(order());
    // The full 900_000 ms are left, so the time to pay does not come from comparing the service's
    // times with the host's own clock.
    assert.partialDeepStrictEqual(await order(), { status: 'PENDING', payableMs: 15 * 60_000 });
    clock.tick(14.5 * 60_000);
    assert.partialDeepStrictEqual(await client.hostedWallet('records'), { orders: [{ payableMs: 30_000 }] });
    assert.equal(orders.length, 1);
    // 30 seconds are too few to pay in, so this makes a new order instead of returning the old
    // one.
    await order();
    assert.equal(orders.length, 2);
  });

test('the service may add a bonus to a top-up', async (t) => {
  const { state, orders, order } = await buyer(t);
  state.shop.bonusMicro = 5_000_000;
  // 50_000_000 plus the bonus of 5_000_000. The second round shows that the larger amount still
  // counts as the answer to the same wish.
  for (const _ of [1, 2]) assert.partialDeepStrictEqual(await order(), { amountMicro: 55_000_000 });
  assert.equal(orders.length, 1);
});

test('a refund whose answer was lost is paid once, and a further one of the same amount is paid too', async (t) => {
  const { client, clock, state, orders, order, restart } = await buyer(t);
  await order();
  payOrder(state, orders[0]!.id, clock.now());
  const request = { orderId: orders[0]!.id, amountMicro: 10_000_000, refundedMicro: 0 };
  state.next['POST wallet/refunds'] = { drop: true };
  // Compared by message, as the text is what reaches the window when an error is thrown.
  const unconfirmed = { message: MEMBERSHIP_NOTICES.refundUnconfirmed };
  await assert.rejects(client.hostedWallet('requestRefund', request), unconfirmed);
  const again = await restart();
  assert.partialDeepStrictEqual(await again.hostedWallet('requestRefund', request), { amountFen: 1000 });
  // 50_000_000 less one refund of 10_000_000. Had the repeat been paid as well, 30_000_000 would
  // be left.
  assert.equal((await again.getWallet()).availableMicro, 40_000_000);
  // The raised refundedMicro marks a new occasion, so the same amount is refunded again.
  await again.hostedWallet('requestRefund', { ...request, refundedMicro: 10_000_000 });
  assert.equal((await again.getWallet()).availableMicro, 30_000_000);
});

test('a wish is on disk, encrypted, before the request is answered, and belongs to its account', async (t) => {
  const { client, orders, order, holdAnswer, wishFile, requestIds } = await buyer(t);
  const held = holdAnswer(ORDER);
  // The handlers are attached before either order can reject. Both orders belong to the account
  // that was signed in when they were called, so both turn stale when it changes.
  const stale = [order(), order()].map((request) => assert.rejects(request, { code: 'MEMBERSHIP_REQUEST_STALE' }));
  await held.arrived();
  // The answer is still held at this point, so the file must have been written before the request
  // went out.
  assert.deepEqual(Object.keys(JSON.parse(readFileSync(wishFile, 'utf8')) as object), ['version', 'ciphertext']);
  await client.login(OTHER_LOGIN);
  held.release();
  await Promise.all(stale);

  await assert.rejects(order(), { code: 'AGREEMENT_REQUIRED' });
  await client.compliance.acceptAgreements(acceptanceOf((await client.compliance.getAgreements()).agreements));
  await order();
  await client.login(DEMO_LOGIN);
  await order();
  assert.deepEqual(
    orders.map(({ accountId }) => accountId),
    ['account-demo', 'account-other'],
  );
  // The held request and its later repeat share one id, and the other account's equal wish has its
  // own.
  assert.equal(requestIds(), 2);
});

test('nothing is sent while the wish cannot be stored', async (t) => {
  const { client, codec, order, wishFile, requestsTo } = await buyer(t);
  t.mock.method(codec, 'available', async () => false, { times: 1 });
  assert.deepEqual(await order(), NO_STORAGE);
  t.mock.method(codec, 'encrypt', () => Promise.reject(new Error('locked')), { times: 1 });
  assert.deepEqual(await order(), NO_STORAGE);
  // A directory in place of the file makes reading fail with an error other than ENOENT, which
  // must not be taken for an empty file.
  mkdirSync(wishFile);
  assert.deepEqual(await order(), NO_STORAGE);
  // A plan order needs the same file. Its error is thrown with a text for the member, where the
  // wallet answers with a code.
  await assert.rejects(client.createOrder(PLAN), { message: MEMBERSHIP_NOTICES.wishNotKept });
  assert.equal(requestsTo(ORDER) + requestsTo('POST orders'), 0);
});

test('neither a damaged file nor a wish that cannot be removed blocks the next top-up', async (t) => {
  const { codec, state, orders, order, wishFile } = await buyer(t);
  // It has the keys of a sealed file but cannot be unsealed, so it is read as holding no wishes.
  writeFileSync(wishFile, '{"version":1,"ciphertext":"AAAA"}');
  assert.partialDeepStrictEqual(await order(), { status: 'PENDING' });
  payOrder(state, orders[0]!.id);
  // The one failure falls on removing the paid wish; had it hit the storing of the new one, no
  // second order would be sent. The settled id is kept in memory instead, so the old entry in the
  // file is ignored.
  t.mock.method(codec, 'encrypt', () => Promise.reject(new Error('locked')), { times: 1 });
  await order();
  assert.equal(orders.length, 2);
});
