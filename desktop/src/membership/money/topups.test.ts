/*
 * Runs top-up orders through a signed-in client against a test service whose answers can be
 * broken, held back or refused. Each test builds its own buyer, sets the next answer in the shared
 * state, and then compares the service's list of orders with what the client still holds as
 * pending. The intent file is the one thing that carries a wish over a restart, so several tests
 * damage it, block it or look into it while a request is under way.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import type { Fault } from '../../../../stand-ins/membership/state.ts';
import { PRIVACY_VERSION } from '../../shared/host/agreements.ts';
import { acceptanceOf, DEMO_LOGIN, OTHER_LOGIN, signedInMember } from '../testing/member.ts';

const ORDER = 'POST wallet/orders';
const WISH = { amountMicro: 50_000_000, paymentProvider: 'WECHAT', agreementVersion: PRIVACY_VERSION };
const NO_STORAGE = { walletError: 'TOPUP_INTENT_STORAGE_UNAVAILABLE' };

async function buyer(t: TestContext) {
  const member = await signedInMember(t);
  member.state.shop.open = true;
  return {
    ...member,
    orders: member.state.shop.orders,
    intentFile: join(member.folder, 'membership-topup-intents.vault.json'),
    order: (changes = {}) => member.client.hostedWallet('createOrder', { ...WISH, ...changes }),
    pending: () => member.client.hostedWallet('pendingTopup'),
  };
}

/**
 * An answer for 10_000 micro cannot settle a wish for 50_000_000, so the intent has to outlive it.
 */
const anotherOrder = { id: 'order-1234', status: 'PENDING', payment_provider: 'WECHAT', amount_micro: 10_000 };
/**
 * None of these proves that no order was made. A 4xx status alone is not enough: 401, retryable
 * errors and the undecided codes all keep the intent.
 */
const undecided: Fault[] = [
  { drop: true },
  { raw: 'not JSON' },
  { raw: '<html>', status: 403 },
  { raw: '', status: 502 },
  { raw: JSON.stringify(anotherOrder) },
  { code: 'RATE_LIMITED', status: 429 },
  { code: 'PAYMENT_CREATION_IN_PROGRESS', status: 409 },
  { code: 'SESSION_EXPIRED', status: 401 },
  { code: 'ACCOUNT_FROZEN', status: 403 },
];
for (const fault of undecided)
  test(`after ${JSON.stringify(fault)} and a restart, one wish is still one order`, async (t) => {
    const { state, orders, order, restart } = await buyer(t);
    state.next[ORDER] = fault;
    await assert.rejects(order());
    const client = await restart();
    // Some faults also end the session. The intent is found again because its key depends on the
    // account, not on the session.
    if (!client.snapshot().authenticated) await client.login(DEMO_LOGIN);
    assert.deepEqual(await client.hostedWallet('pendingTopup'), WISH);
    // Each variant changes one of the two fields that make a wish the same, so it is refused
    // before anything is sent.
    for (const other of [{ amountMicro: 10_000 }, { paymentProvider: 'ALIPAY' }])
      assert.deepEqual(await client.hostedWallet('createOrder', { ...WISH, ...other }), {
        walletError: 'TOPUP_INTENT_UNRESOLVED',
      });

    // The stored request goes out, not this one, which the service would refuse.
    const created = await client.hostedWallet('createOrder', { ...WISH, agreementVersion: 'another' });
    // The repeat carried the stored request id, so even an order made behind a lost answer is not
    // doubled.
    assert.equal(orders.length, 1);
    assert.partialDeepStrictEqual(created, { id: orders[0]!.id, qrContent: orders[0]!.qrContent });
    assert.equal(await client.hostedWallet('pendingTopup'), null);
  });

test('a refusal ends the intent, and only the listed codes come back as a reply', async (t) => {
  const { state, orders, order, pending } = await buyer(t);
  assert.deepEqual(await order({ agreementVersion: 'old' }), { walletError: 'RECHARGE_POLICY_CHANGED' });
  state.next[ORDER] = { code: 'REFUND_ACTIVE_SESSION', status: 409 };
  // This code is listed for refunds but not for createOrder, so it is thrown. The changed amount
  // also shows that the first refusal left no intent, which would have given
  // TOPUP_INTENT_UNRESOLVED.
  await assert.rejects(order({ amountMicro: 10_000 }), { code: 'REFUND_ACTIVE_SESSION' });
  state.shop.open = false;
  await assert.rejects(order(), { code: 'PAYMENT_NOT_CONFIGURED' });
  assert.equal(await pending(), null);
  assert.deepEqual(orders, []);
});

test('the intent is on disk, encrypted, before the request is answered, and belongs to its account', async (t) => {
  const { client, orders, order, pending, holdAnswer, intentFile } = await buyer(t);
  const held = holdAnswer(ORDER);
  // The rejection handlers are attached at once, before either order can fail. The second order
  // waits in the queue behind the first and finds its account mark outdated when its turn comes.
  const stale = [order(), order()].map((request) => assert.rejects(request, { code: 'MEMBERSHIP_REQUEST_STALE' }));
  await held.arrived();
  assert.deepEqual(Object.keys(JSON.parse(readFileSync(intentFile, 'utf8')) as object), ['version', 'ciphertext']);
  await client.login(OTHER_LOGIN);
  held.release();
  await Promise.all(stale);

  assert.equal(await pending(), null);
  await assert.rejects(order(), { code: 'AGREEMENT_REQUIRED' });
  await client.compliance.acceptAgreements(acceptanceOf((await client.compliance.getAgreements()).agreements));
  // It differs from the first account's standing wish and still goes through, because intents are
  // compared within one account.
  await order({ amountMicro: 10_000 });
  await client.login(DEMO_LOGIN);
  assert.deepEqual(await pending(), WISH);
  await order();
  // Two orders, not three: the last call repeated the held request under its old id.
  assert.deepEqual(
    orders.map(({ accountId }) => accountId),
    ['account-demo', 'account-other'],
  );
});

test('nothing is sent while the intent cannot be stored', async (t) => {
  const { codec, order, intentFile, requestsTo } = await buyer(t);
  t.mock.method(codec, 'available', async () => false, { times: 1 });
  assert.deepEqual(await order(), NO_STORAGE);
  t.mock.method(codec, 'encrypt', () => Promise.reject(new Error('locked')), { times: 1 });
  assert.deepEqual(await order(), NO_STORAGE);
  // Reading a directory fails with something other than ENOENT, so it does not count as an empty
  // file.
  mkdirSync(intentFile);
  assert.deepEqual(await order(), NO_STORAGE);
  assert.equal(requestsTo(ORDER), 0);
});

test('neither a damaged file nor an intent that cannot be removed blocks the next top-up', async (t) => {
  const { codec, orders, order, pending, holdAnswer, intentFile } = await buyer(t);
  writeFileSync(intentFile, '{"version":1,"ciphertext":"AAAA"}');
  const held = holdAnswer(ORDER);
  const first = order();
  await held.arrived();
  // The intent was already stored when the request arrived, so this single failure hits its
  // removal. The id is then remembered in memory, which hides the intent that is still in the
  // file.
  t.mock.method(codec, 'encrypt', () => Promise.reject(new Error('locked')), { times: 1 });
  held.release();
  assert.partialDeepStrictEqual(await first, { status: 'PENDING' });
  assert.equal(await pending(), null);
  await order();
  assert.equal(orders.length, 2);
});
