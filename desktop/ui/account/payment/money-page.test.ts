// The money screens with the switch on, against a host whose answers a test can lose, delay or refuse.
import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import { until } from '../../../src/base/testing/until.ts';
import { ERROR_MESSAGES } from '../../../src/shared/membership/membership-errors.ts';
import type {
  TopupOrder,
  Wallet,
  WalletAction,
  WalletReply,
} from '../../../src/shared/membership/membership-money-types.ts';
import type { PlatformConnectionView } from '../../../src/shared/membership/membership-platform-types.ts';
import { signedIn, SIGNED_OUT } from '../../state/testing/sample-membership.ts';
import { memberPageTests, refuse } from '../testing/member-page-tests.ts';
import { POLL_MS } from './polling.ts';

const openMemberPage = memberPageTests(import.meta, { 'payment-flags.ts': '../../state/testing/payment-flags-on.ts' });

/**
 * A bean is 10_000 micro-units, so this is a balance of 500 beans and a package of 1,000. Once the
 * package is booked the balance has to read 15_000_000, or 1,500 beans.
 */
const WALLET: Wallet = {
  availableMicro: 5_000_000,
  agreement: { version: 'v1', url: '' },
  packages: [{ label: '十元', amountMicro: 10_000_000 }],
  paymentProviders: ['WECHAT'],
};
/**
 * The part that top-up orders and membership orders have in common. Each test adds the amount
 * fields of its own kind.
 */
const WAITING = {
  id: 'order-1',
  status: 'PENDING',
  payableMs: null,
  paymentProvider: 'WECHAT',
  qrContent: 'weixin://wxpay/1',
} as const;
const TOPUP: TopupOrder = { ...WAITING, amountMicro: 10_000_000, refundedMicro: 0 };
const PAID: TopupOrder = { ...TOPUP, status: 'PAID' };
const unreachable = refuse(ERROR_MESSAGES.MEMBERSHIP_UNREACHABLE);

/**
 * Opens the page signed in, with agreements accepted and no orders, and returns the helpers that
 * the tests share.
 */
async function openMoneyPage(t: TestContext) {
  // A test changes the host by assigning to this object, even while the page is open. An action
  // without an entry, such as `previewRefund`, must be given one before the page asks for it.
  const replies: Partial<Record<WalletAction, () => WalletReply | Promise<WalletReply>>> = {
    wallet: () => WALLET,
    records: () => ({ orders: [], entries: [] }),
    createOrder: () => TOPUP,
    getOrder: () => TOPUP,
  };
  const tested = await openMemberPage(t, {
    // The entry is looked up at each call, so an assignment counts from the next request on.
    hostedWallet: (action) => replies[action]!(),
    refreshMembership: () => signedIn(),
    listMembershipOrders: () => [],
    listMembershipRefunds: () => [],
  });
  const { page, host, window } = tested;
  await tested.untilAgreements('accepted');
  await page.clock.install();
  // Takes the last match in the document, because several buttons may have the same name.
  const press = (name: string) => page.getByRole('button', { name, exact: true }).last().click();
  return {
    ...tested,
    replies,
    press,
    // The inputs of every request for one action, in order: the length counts the requests, and
    // index 1 is the second one.
    asked: (action: WalletAction) =>
      host
        .calls('hostedWallet')
        .filter(([name]) => name === action)
        .map(([, input]) => input),
    /** `shows`, for what the page learns only by asking again. Instead of sleeping, its clock jumps from poll to poll. */
    async showsSoon(selector: string, text: string): Promise<void> {
      // A locator is only a description. Each `count()` searches the page afresh, so it can stay
      // outside the loop.
      const shown = page.locator(selector, { hasText: text });
      // Few enough that a payment which is never booked, and reported after a minute all the same, is still too late.
      for (let polls = 0; polls < 6 && (await shown.count()) === 0; polls++) {
        await page.clock.runFor(POLL_MS);
        await tested.settled();
      }
      // The loop gives up without an error after six polls; this is the check that then fails.
      await tested.shows(selector, text);
    },
    /** What the shell does for the display rules. */
    display: (features: 'payment' | 'membership') =>
      page.evaluate((name) => document.body.setAttribute(`data-${name}-features`, 'visible'), features),
    // Leaves the dialog ready to order: the packages have arrived and the terms are accepted.
    async openTopup(): Promise<void> {
      await window.evaluate(({ account }) => account.openTopupDialog());
      await tested.shows('dialog', '十元');
      await page.check('dialog[open] [type=checkbox]');
    },
    /** The page asks by itself, too. If it heard of the payment before the press, the button would be gone. */
    async askForPayment(): Promise<void> {
      const paid = Promise.withResolvers<WalletReply>();
      // Every lookup from here on gets the same promise, so the page's own polls wait as well.
      // After it is resolved, later lookups find the order paid too.
      replies.getOrder = () => paid.promise;
      await press('查询付款结果');
      paid.resolve(PAID);
    },
  };
}

test('a bad amount orders nothing, and new terms must be accepted before they are sent', async (t) => {
  const { page, replies, press, asked, shows, openTopup } = await openMoneyPage(t);
  await openTopup();
  assert.equal(await page.isVisible('dialog .order-card'), false);
  const amount = page.getByRole('textbox', { name: '充值金额' });
  // One for each rule: a sign, a third decimal, and a tenth digit before the point.
  for (const bad of ['-1', '10.555', '1000000000']) {
    await amount.fill(bad);
    await press('去付款');
    await shows('dialog .error', '请输入大于 0、小于 10 亿元的金额，最多保留 2 位小数。');
  }
  // The refusal has to come from the page itself, before the host is asked.
  assert.deepEqual(asked('createOrder'), []);

  replies.createOrder = () => ({ walletError: 'RECHARGE_POLICY_CHANGED' });
  // The wallet has to offer the new version together with the refusal, since the page gets the
  // terms from there.
  replies.wallet = () => ({ ...WALLET, agreement: { version: 'v2', url: '' } });
  await amount.fill('19.99');
  await press('去付款');
  await shows('dialog .error', '充值规则已更新');
  // The tick was given for v1 and must not be taken as consent to v2.
  assert.equal(await page.isChecked('dialog[open] [type=checkbox]'), false);
  replies.createOrder = () => TOPUP;
  await page.check('dialog[open] [type=checkbox]');
  await press('去付款');
  await shows('dialog', '待付款');
  assert.equal(await page.isVisible('dialog[open] [type=checkbox]'), false, 'nothing else can be ordered meanwhile');
  // Index 0 is the order that was refused. This one sends 19.99 yuan as 19_990_000 and names the
  // version that was accepted last.
  assert.deepEqual(asked('createOrder')[1], {
    amountMicro: 19_990_000,
    paymentProvider: 'WECHAT',
    agreementVersion: 'v2',
  });
});

test('a top-up dialog that was opened during an outage offers its amounts after it', async (t) => {
  const { window, replies, shows, showsSoon } = await openMoneyPage(t);
  replies.wallet = unreachable;
  await window.evaluate(({ account }) => account.openTopupDialog());
  await shows('dialog .error', '暂时无法连接服务');
  replies.wallet = () => WALLET;
  // The dialog is neither closed nor opened again; the page's own polling has to bring the
  // packages.
  await showsSoon('dialog', '十元');
  assert.equal(await window.evaluate(({ state }) => state.account.walletSnapshot?.availableMicro), 5_000_000);
});

test('a payment is reported once the balance shows it, and leaves open what the seller has opened since', async (t) => {
  const { page, replies, press, shows, showsSoon, openTopup, askForPayment } = await openMoneyPage(t);
  await openTopup();
  await press('去付款');
  // The payment gets confirmed while the balance can't be read, so the page may only say that the
  // balance is still being updated.
  replies.wallet = unreachable;
  await askForPayment();
  await shows('dialog', '已收到付款。');
  await shows('#payment-success', '充值已到账，正在更新余额');
  replies.wallet = () => WALLET;
  await press('关闭');
  await openTopup();
  // First without it, then with less, from another payment.
  const balances = [WALLET.availableMicro, 6_000_000, 15_000_000];
  // Each read takes the next value. 6_000_000 is more than before, but less than 5_000_000 +
  // 10_000_000, so it can't be this payment; only the third read proves the booking.
  replies.wallet = () => ({ ...WALLET, availableMicro: balances.shift()! });
  await showsSoon('#payment-success', '充值成功，当前余额 1,500 豆。');
  // The dialog that was opened again must survive the report of the earlier payment.
  assert.equal(await page.locator('dialog[open]').count(), 1);
});

test('a payment is reported at once if a read of the balance was quicker', async (t) => {
  const { replies, press, shows, showsSoon, openTopup } = await openMoneyPage(t);
  await openTopup();
  await press('去付款');
  await shows('dialog', '待付款');
  // The balance already holds the top-up while the order is still pending. Closing the dialog
  // reads it, so no further rise will follow once the order is found paid.
  replies.wallet = () => ({ ...WALLET, availableMicro: 15_000_000 });
  await press('关闭');
  await shows('#payment-balance', '1,500 豆');
  replies.getOrder = () => PAID;
  await showsSoon('#payment-success', '充值成功，当前余额 1,500 豆。');
});

function memberUntil(endsAt: string) {
  const member = signedIn();
  return { ...member, membership: { ...member.membership!, endsAt } };
}

test('a renewal is never reported with the old date', async (t) => {
  const orders = ['order-1', 'order-2'].map((id) => ({ ...WAITING, id, planCode: 'MONTHLY', amountFen: 1 }) as const);
  // `polls` counts the lookups of both membership orders together, `topupPolls` those of the
  // top-up, and `reads` how often the membership was read.
  let [polls, topupPolls, reads] = [0, 0, 0];
  const { page, host, replies, announce, showsSoon } = await openMoneyPage(t);
  // A top-up is reported meanwhile, which reads the membership too.
  replies.records = () => ({ orders: [TOPUP], entries: [] });
  // Pending twice and paid from the third lookup on. The wallet answer below switches at the same
  // count, so the payment and its booking arrive together.
  replies.getOrder = () => (++topupPolls < 3 ? TOPUP : PAID);
  replies.wallet = () => ({ ...WALLET, availableMicro: topupPolls < 3 ? 5_000_000 : 15_000_000 });
  host.answer({
    listMembershipOrders: () => orders,
    // Both are paid, the second a poll later, so that its wait takes over from the first.
    getMembershipOrder: (id) => ({
      ...orders.find((order) => order.id === id)!,
      status: ++polls === 2 ? 'PENDING' : 'PAID',
    }),
    // The first five reads still give the old date, and the sixth is the first with the new one.
    refreshMembership: () => memberUntil(++reads < 6 ? '2026-07-01' : '2027-07-01'),
  });
  // Collects each text of the success line in the page title, so that a message which is soon
  // replaced is caught as well. Looking at the line only at the end would miss it.
  await page.locator('#payment-success').evaluate((element) => {
    const note = () => (document.title += element.textContent);
    new MutationObserver(note).observe(element, { childList: true, characterData: true, subtree: true });
  });
  // Signing out and in again makes the page ask for its orders anew, now that the host has some to
  // give.
  await announce('logged-out', SIGNED_OUT);
  await announce('logged-in', memberUntil('2026-07-01'));
  await showsSoon('#payment-success', '会员有效期至 2027');
  // Fails if the old year was shown at any time, not just at the end.
  assert.doesNotMatch(await page.title(), /2026/);
});

test('a renewal is reported at once if the window had read its date before', async (t) => {
  const order = { ...WAITING, planCode: 'MONTHLY', amountFen: 1 } as const;
  const { host, announce, showsSoon } = await openMoneyPage(t);
  const renewed = memberUntil('2027-07-01');
  host.answer({
    listMembershipOrders: () => [order],
    getMembershipOrder: () => ({ ...order, status: 'PAID' }),
    refreshMembership: () => renewed,
  });
  await announce('logged-out', SIGNED_OUT);
  await announce('logged-in', memberUntil('2026-07-01'));
  // The orders are asked for while the window still has the 2026 date. The new date must come only
  // after that, or the test would not show a date that changed under a waiting order.
  await host.untilCalled('listMembershipOrders');
  // As when the seller comes back from the browser's payment page.
  await announce('status-refreshed', renewed);
  await showsSoon('#payment-success', '会员有效期至 2027');
});

test('closing the dialog reads the balance, and a change of account drops a late payment', async (t) => {
  const { page, window, replies, press, asked, shows, announce, settled, openTopup } = await openMoneyPage(t);
  await openTopup();
  // Nothing was ordered, yet closing must show the 700 beans.
  replies.wallet = () => ({ ...WALLET, availableMicro: 7_000_000 });
  await press('关闭');
  await shows('#payment-balance', '700 豆');

  const late = Promise.withResolvers<WalletReply>();
  replies.getOrder = () => late.promise;
  await openTopup();
  await press('去付款');
  await press('查询付款结果');
  // The request has to be under way before the sign-out; otherwise there would be no late answer
  // to drop.
  await until(() => asked('getOrder').length > 0);
  await announce('logged-out', SIGNED_OUT);
  late.resolve(PAID);
  await settled();
  // A late answer could show in three places: an open dialog, the success line and the stored
  // balance.
  assert.equal(await page.locator('dialog[open]').count(), 0);
  assert.equal(await page.textContent('#payment-success'), '');
  assert.equal(await window.evaluate(({ state }) => state.account.walletSnapshot), null);
});

test('the balance is read once a minute at most, but always after a session', async (t) => {
  const { asked, announce, settled } = await openMoneyPage(t);
  await announce('status-refreshed', signedIn());
  await settled();
  // The one read is that of opening the page. The refreshed status comes within the same minute
  // and adds none.
  assert.equal(asked('wallet').length, 1);
  await announce('translation-ended', signedIn());
  await until(() => asked('wallet').length === 2);
});

test('a running session and every view have one balance, which a top-up raises at once', async (t) => {
  const { window, replies, press, shows, display, settled, openTopup, askForPayment } = await openMoneyPage(t);
  await display('payment');
  await shows('#hosted-wallet-panel', '500 豆');
  // The wallet's balance beside the three values of the session's report, so that one comparison
  // shows whether they agree.
  const balances = () =>
    window.evaluate(({ state: { account, live } }) => [
      account.walletSnapshot?.availableMicro,
      Number(live.liveWallet?.sessionBalanceMicro),
      live.liveWallet?.graceActive,
      live.liveWallet?.estimatedRemainingSeconds,
    ]);
  await window.evaluate(({ account, state: { live } }) => {
    // The session must be known first, because a report is kept only if it belongs to the running
    // session.
    live.keepHostedSession({ sessionId: 'live' } as PlatformConnectionView);
    const amounts = { sessionBalanceMicro: '0', graceLeftMicro: '90000', consumptionMicroPerMinute: '100000' };
    account.handleDirectWallet({ ...amounts, sessionId: 'live', graceActive: true, estimatedRemainingSeconds: 0 });
  });
  assert.deepEqual(await balances(), [0, 0, true, 0]);
  await shows('#payment-balance', '0 豆');
  await shows('#hosted-wallet-panel .wallet-figures', /^平台余额0 豆/);

  // The session is charged later. The seller only looks, and must still see the reminder.
  replies.wallet = () => ({ ...WALLET, availableMicro: 2_000_000 });
  await openTopup();
  // The wallet now has 2_000_000, but without a top-up the session's own report of 0 counts, and
  // its grace state stays.
  assert.deepEqual(await balances(), [0, 0, true, 0]);
  await press('去付款');
  await askForPayment();
  await shows('#payment-balance', '200 豆');
  // After the payment the higher balance is taken over at once. The time left is worked out from
  // it: 2_000_000 × 60 / 100_000 = 1200 seconds.
  assert.deepEqual(await balances(), [2_000_000, 2_000_000, false, 1200]);
  await shows('#hosted-wallet-panel .wallet-figures', /^平台余额200 豆/);

  // The rest is set aside for the session.
  replies.wallet = () => ({ ...WALLET, availableMicro: 0 });
  await openTopup();
  await press('关闭');
  await settled();
  assert.deepEqual(await balances(), [2_000_000, 2_000_000, false, 1200]);

  // An old balance must not bar a start.
  replies.wallet = unreachable;
  // A failed read leaves the balance unknown, not at the last figure.
  await window.evaluate(({ account }) => account.readBalance());
  await shows('#payment-balance', '待核对');
});

test('a top-up that is booked only after the session has ended shows without being asked for', async (t) => {
  const { window, replies, press, shows, showsSoon, announce, settled, openTopup, askForPayment } =
    await openMoneyPage(t);
  await window.evaluate(({ state }) => state.live.keepHostedSession({ sessionId: 'live' } as PlatformConnectionView));
  await openTopup();
  await press('去付款');
  await askForPayment();
  // In a session the success is reported although the wallet still holds its old 5_000_000.
  await shows('#payment-success', '充值成功，本场继续。');
  await window.evaluate(({ state }) => state.live.noteStopRequested());
  await announce('translation-ended', signedIn());
  await settled();
  // Raised only after the read at the session's end has settled, so that a later read by the page
  // itself has to find it.
  replies.wallet = () => ({ ...WALLET, availableMicro: 15_000_000 });
  await showsSoon('#payment-balance', '1,500 豆');
});

test('the panel orders a package, and says why a refund must wait', async (t) => {
  const { page, replies, press, shows, display, askForPayment } = await openMoneyPage(t);
  await display('payment');
  await shows('#hosted-wallet-panel', '翻译服务条款：版本 v1');
  await page.check('#hosted-wallet-panel [type=checkbox]');
  // The order credits 9_000_000 for a package of 10_000_000, so the page must warn before the
  // seller pays.
  replies.createOrder = () => ({ ...TOPUP, amountMicro: 9_000_000 });
  await press('去付款');
  await shows('#hosted-wallet-panel .order-card', '这笔充值到账 900 豆，少于下单时的 1,000 豆，请核对后再付款。');
  await press('重新选择金额');
  // The opposite case: 1,500 beans instead of 1,000 are a bonus and need no warning.
  replies.createOrder = () => ({ ...TOPUP, id: 'order-2', amountMicro: 15_000_000 });
  await page.check('#hosted-wallet-panel [type=checkbox]');
  await press('去付款');
  await shows('#hosted-wallet-panel .order-card', '充值 1,500 豆');
  assert.equal(
    await page.locator('#hosted-wallet-panel', { hasText: /核对|¥/ }).count(),
    0,
    'a bonus is no other price',
  );
  // The old 5_000_000 and the 15_000_000 of this order. The paid order is also put into the
  // records, which gives the refund button its row.
  const paidWallet = () => ({ ...WALLET, availableMicro: 20_000_000 });
  Object.assign(replies, { wallet: paidWallet, records: () => ({ orders: [PAID], entries: [] }) });
  await askForPayment();
  await shows('#payment-success', '充值成功');

  replies.previewRefund = () => ({ walletError: 'REFUND_ACTIVE_SESSION' });
  await press('申请退款');
  await press('计算预计退款');
  // The refusal comes with the preview, before any refund has been requested, and has to name the
  // running session as the reason.
  await shows('dialog .error', '同传进行中不能退款');
});
