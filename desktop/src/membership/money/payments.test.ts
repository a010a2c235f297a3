// What may be shown and opened of an order, and the refund of a top-up.
import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import { payOrder, signContract } from '../../../../stand-ins/membership/payment-app.ts';
import { orderView } from '../../../../stand-ins/membership/shop-orders.ts';
import { DEMO_ACCOUNT } from '../../../../stand-ins/membership/state.ts';
import { PRIVACY_VERSION } from '../../shared/host/agreements.ts';
import { OTHER_LOGIN, signedInMember } from '../testing/member.ts';
import { changeAutoRenew, createPagePaymentOpener } from './payment-pages.ts';

const SIGNING = { action: 'create', planCode: 'MONTHLY' };

/** A member with one open order of each kind. */
async function buyer(t: TestContext, paymentProvider: string) {
  const member = await signedInMember(t);
  const { client, state } = member;
  state.shop.open = true;
  const terms = { paymentProvider, agreementVersion: PRIVACY_VERSION, agreementAccepted: true };
  const orderPlan = (planCode = 'MONTHLY') => client.createOrder({ ...terms, planCode });
  await orderPlan();
  await client.hostedWallet('createOrder', { ...terms, amountMicro: 10_000_000 });
  const opened: string[] = [];
  // Addresses are collected instead of opened, so a test can tell what would have reached the
  // browser.
  const pages = { client, openExternal: async (address: string) => opened.push(address) };
  const [plan, topup] = [state.shop.orders[0]!, state.shop.orders[1]!];
  return { ...member, plan, topup, orderPlan, opened, pages, open: createPagePaymentOpener(pages) };
}

// The first code has the right beginning in the wrong place. The second lacks the slash after
// `wxpay`, so another name follows. The third would be sound for WECHAT, but an ALIPAY order may
// carry no code at all.
for (const [provider, content] of [
  ['WECHAT', 'https://pay.example/weixin://wxpay/'],
  ['WECHAT', 'weixin://wxpay.example/'],
  ['ALIPAY', 'weixin://wxpay/bizpayurl?pr=1'],
] as const)
  test(`the code ${content} of a ${provider} order never reaches the window`, async (t) => {
    const { client, state, plan, topup, orderPlan } = await buyer(t, provider);
    plan.qrContent = topup.qrContent = content;
    const reads = [
      client.getOrder(plan.id),
      client.refreshOrder(plan.id),
      client.hostedWallet('getOrder', { orderId: topup.id }),
    ];
    // A single order is refused as a whole, since without its code there is nothing to pay by.
    await Promise.all(reads.map((read) => assert.rejects(read, { code: 'PAYMENT_QR_INVALID' })));
    // The lists keep the row and lose only the code, so one bad order does not hide the others.
    assert.partialDeepStrictEqual(await client.listOrders(), [{ id: plan.id, qrContent: null }]);
    assert.partialDeepStrictEqual(await client.hostedWallet('records'), {
      orders: [{ id: topup.id, qrContent: null }],
    });
    // The answer names ANNUAL just as the request does. It therefore passes the comparison of plan
    // and provider, and only its code is left to fail.
    state.next['POST orders'] = { raw: JSON.stringify({ ...orderView(plan), plan_code: 'ANNUAL' }) };
    await assert.rejects(orderPlan('ANNUAL'), { code: 'PAYMENT_QR_INVALID' });
  });

test('a reply about another order, plan or refund is refused', async (t) => {
  const { client, state, plan, topup, orderPlan } = await buyer(t, 'WECHAT');
  // Holds the fields of a plan's order and of a top-up at once, so one object can answer for both
  // kinds, and what gives it away is the id.
  const order = {
    id: 'order-other',
    status: 'PAID',
    payment_provider: 'WECHAT',
    plan_code: 'MONTHLY',
    amount_fen: 1,
    amount_micro: 10_000,
  };
  // Wrong in two ways: its own id differs from the refund asked for by id, and its order differs
  // from the one named in a preview or a request.
  const refund = { ...order, id: 'refund-other', order_id: order.id, used_days: 1, created_at: '2026-01-01' };
  const ofPlan = { orderId: plan.id, reasonCode: 'OTHER' };
  const ofTopup = { orderId: topup.id, amountMicro: 10_000 };
  // The first two cases ask for MONTHLY by WECHAT and get one deviation each, in the plan and in
  // the provider.
  const cases: [string, object, () => Promise<unknown>][] = [
    ['POST orders', { ...order, plan_code: 'ANNUAL' }, orderPlan],
    ['POST orders', { ...order, payment_provider: 'ALIPAY' }, orderPlan],
    ['GET orders/:id', order, () => client.getOrder(plan.id)],
    ['POST refunds/preview', refund, () => client.previewRefund(ofPlan)],
    ['POST refunds', refund, () => client.submitRefund(ofPlan)],
    ['GET refunds/:id', refund, () => client.getRefund('refund-own')],
    ['POST refunds/:id/withdraw', refund, () => client.withdrawRefund('refund-own')],
    ['GET wallet/orders/:id', order, () => client.hostedWallet('getOrder', ofTopup)],
    ['POST wallet/refunds/preview', refund, () => client.hostedWallet('previewRefund', ofTopup)],
    ['POST wallet/refunds', refund, () => client.hostedWallet('requestRefund', ofTopup)],
  ];
  // One after another, because `state.next` keeps its answer under the route, and two cases share
  // `POST orders`.
  for (const [route, reply, request] of cases) {
    state.next[route] = { raw: JSON.stringify(reply) };
    await assert.rejects(request(), { code: 'MEMBERSHIP_RESPONSE_INVALID' }, route);
  }
});

test('a word that this version does not know costs no more than its own row', async (t) => {
  const { client, state } = await signedInMember(t);
  const plan = { code: 'MONTHLY', available: true, amount_fen: 9900 };
  const terms = { agreement_url: 'https://tingfan.example/', agreement_version: 'v1' };
  const providers = { payment_providers: ['UNIONPAY', 'WECHAT', 'ALIPAY'] };
  // The first order has the unknown status and is the row that may be lost. Both carry the fields
  // of either kind, to serve the list of orders and the wallet's records alike.
  const [paid, waiting] = [
    { id: 'order-paid', status: 'PARTLY_REFUNDED' },
    { id: 'order-waiting', status: 'PENDING', qr_content: '' },
  ].map((order) => ({
    ...order,
    payment_provider: 'WECHAT',
    amount_micro: 10_000,
    plan_code: 'ANNUAL',
    amount_fen: 1,
  }));
  // An entry of unknown kind is not dropped but shown as OTHER with its amount, so the money it
  // moved stays visible.
  const gift = { at: '2026-01-01', kind: 'GIFT', amount_micro: 5 };
  // UNIONPAY falls out of the list, and the two known providers keep their order.
  const known = { paymentProviders: ['WECHAT', 'ALIPAY'] };
  const orders = [{ id: waiting!.id }];
  const cases: [string, object, () => Promise<unknown>, object][] = [
    ['GET wallet', { available_micro: 7, ...providers }, client.getWallet, { availableMicro: 7, ...known }],
    ['GET plans', { plans: [{ ...plan, code: 'WEEKLY' }, plan], ...terms, ...providers }, client.getPlans, known],
    ['GET orders', { orders: [paid, waiting] }, client.listOrders, orders],
    [
      'GET wallet/records',
      // A year of daily sales.
      { orders: [paid, waiting], entries: Array(365).fill(gift) },
      () => client.hostedWallet('records'),
      { orders, entries: Array(365).fill({ kind: 'OTHER', amountMicro: 5 }) },
    ],
  ];
  for (const [route, reply, request, expected] of cases) {
    state.next[route] = { raw: JSON.stringify(reply) };
    assert.partialDeepStrictEqual(await request(), expected, route);
  }
});

test('only a plain address of the payment host is opened', async (t) => {
  const { state, plan, topup, open, opened, pages } = await buyer(t, 'ALIPAY');
  assert.deepEqual(await open({ kind: 'MEMBERSHIP', orderId: plan.id }), { opened: true });
  await open({ kind: 'MODEL', orderId: topup.id });
  // `splice` empties the list as well, so the check at the end of the test sees only what the
  // refused addresses might have added.
  assert.deepEqual(
    opened.splice(0).map((address) => new URL(address).searchParams.get('id')),
    [plan.id, topup.id],
  );

  for (const origin of [
    'http://openapi.alipay.com',
    'https://openapi.alipay.com:8443',
    'https://user@openapi.alipay.com',
    'https://openapi.alipay.com.pay.example',
    'https://pay.openapi.alipay.com',
    'https://openapi.alipay.com@pay.example',
    'file://openapi.alipay.com',
    '',
  ]) {
    state.shop.pageOrigin = origin;
    // Orders and contracts share the check of the address but report its failure differently, so
    // both are tried with every origin.
    await assert.rejects(open({ kind: 'MODEL', orderId: topup.id }), { code: 'MEMBERSHIP_RESPONSE_INVALID' }, origin);
    await assert.rejects(changeAutoRenew(pages, SIGNING), { message: '签约页面未通过校验，暂时无法打开。' }, origin);
  }
  assert.deepEqual(opened, []);
});

test('a ticket of another order and one of the former account open nothing', async (t) => {
  const { client, state, plan, open, opened, holdAnswer } = await buyer(t, 'ALIPAY');
  const [route, request] = ['POST orders/:id/page-payment', { kind: 'MEMBERSHIP', orderId: plan.id }];
  // The address itself would be accepted, which leaves the foreign order id as the reason for the
  // refusal.
  state.next[route] = { raw: JSON.stringify({ order_id: 'order-other', url: 'https://openapi.alipay.com/' }) };
  await assert.rejects(open(request), { code: 'MEMBERSHIP_RESPONSE_INVALID' });
  const held = holdAnswer(route);
  // The expectation is attached before the answer is released, so the rejection finds its handler
  // waiting.
  const late = assert.rejects(open(request), { code: 'MEMBERSHIP_REQUEST_STALE' });
  await held.arrived();
  // The request is under way when another member signs in. That makes its mark stale, and the page
  // of the former account is discarded although the answer is in order.
  await client.login(OTHER_LOGIN);
  held.release();
  await late;
  assert.deepEqual(opened, []);
});

test('a contract is signed on its page and ended, and no answer or failure carries the address', async (t) => {
  const { client, state, opened, pages } = await buyer(t, 'ALIPAY');
  const contract = async () => (await client.compliance.resource('autoRenew')).contract;
  assert.equal(await contract(), null);
  // The worst case for a leak: the error of the browser quotes the address. Neither the message
  // nor the cause of the new error may repeat it.
  const noBrowser = { client, openExternal: (address: string) => Promise.reject(new Error(address)) };
  await assert.rejects(
    changeAutoRenew(noBrowser, SIGNING),
    (error: Error) => !error.cause && !/alipay/.test(error.message),
  );

  // The failed attempt had already asked the service for the contract. Asking again still leads to
  // the page, so a member can retry.
  const answer = await changeAutoRenew(pages, SIGNING);
  const contractId = state.shop.contracts[DEMO_ACCOUNT.id]!.id;
  // The comparison is strict and complete, so a signing address left in the answer would fail it.
  assert.deepEqual(answer, {
    available: true,
    state: 'PENDING_SIGNATURE',
    contract_id: contractId,
    signing_opened: true,
  });
  signContract(state, DEMO_ACCOUNT.id);
  assert.equal((await contract())?.state, 'ACTIVE');
  assert.equal((await changeAutoRenew(pages, { action: 'cancel', contractId })).state, 'CANCELLED');
  // Only the second attempt is counted: the first had an opener of its own, and a cancellation
  // yields no address to open.
  assert.equal(opened.length, 1);
});

test('a paid top-up is refunded after its preview, and a rule against it comes back as a reply', async (t) => {
  const { client, state, clock, topup } = await buyer(t, 'WECHAT');
  const request = { orderId: topup.id, amountMicro: 2_500_001 };
  // An order that is not paid yet is an ordinary failure and rejects, unlike the wallet's rules
  // further down, which resolve with a `walletError`.
  await assert.rejects(client.hostedWallet('previewRefund', request), { code: 'REFUND_UNAVAILABLE' });
  payOrder(state, topup.id, clock.now());
  // One fen is 10,000 micro, so 2,500,001 micro come to 250.0001 fen, rounded down to 250.
  assert.deepEqual(await client.hostedWallet('previewRefund', request), { ...request, amountFen: 250 });
  assert.partialDeepStrictEqual(await client.hostedWallet('requestRefund', request), { amountFen: 250 });
  // The balance falls by the exact amount requested, not by the rounded one: 10,000,000 less
  // 2,500,001 leaves 7,499,999.
  assert.equal((await client.getWallet()).availableMicro, 7_499_999);
  const nothingBack = { walletError: 'MODEL_REFUND_BELOW_CENT' };
  // A preview worth 0 fen is a well-formed reply about the right order, yet it is turned into the
  // rule that nothing would be paid back.
  const worthless = { order_id: topup.id, amount_micro: request.amountMicro, amount_fen: 0 };
  state.next['POST wallet/refunds/preview'] = { raw: JSON.stringify(worthless) };
  assert.deepEqual(await client.hostedWallet('previewRefund', request), nothingBack);
  // 5000 micro are half a fen and round down to nothing, so the request meets the same rule as the
  // preview.
  assert.deepEqual(await client.hostedWallet('requestRefund', { ...request, amountMicro: 5000 }), nothingBack);
  state.shop.fullRefundsOnly = true;
  // The request covers about a quarter of the top-up, so a service that refunds only in full turns
  // down both steps.
  for (const action of ['previewRefund', 'requestRefund'])
    assert.deepEqual(await client.hostedWallet(action, request), { walletError: 'RECHARGE_REFUND_FULL_REQUIRED' });
});
