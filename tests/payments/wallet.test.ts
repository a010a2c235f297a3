// A paid account with an empty wallet, in the real application: topping up, selling, running dry, and a bad line.
import assert from 'node:assert/strict';
import { after } from 'node:test';
import { until } from '../../desktop/src/base/testing/until.ts';
import { payOrder } from '../../stand-ins/membership/payment-app.ts';
import { launchAccepted } from '../harness/started-application.ts';
import { stepsIn } from '../harness/steps.ts';
import { heard, listed, SALE } from '../live/sale.ts';
import { screenOf, startPayingSeller, switchPaymentsOn } from './paying-seller.ts';

/**
 * Follows one paid account from an empty wallet through top-ups, a live session, a stop for lack
 * of money, a refund and a crash. The service counts in millionths of a yuan, and the window shows
 * 豆: 1,000,000 is 1 yuan or 100 豆. The steps run in order, because they share the list of orders
 * and, unless they set it themselves, the balance. Payments are made at the service with
 * `payOrder`, while `state.next` holds what should go wrong with the next request to a route.
 */
const HEARTBEAT = 'POST platform-sessions/:id/heartbeat';
const { seller, screen, state, account } = await startPayingSeller({ after });
const { main } = seller;
const { press, sees, agree, inspect, picture, scanCode } = screen;
const { orders } = state.shop;
const step = stepsIn(main);

/**
 * The amount is in yuan. Seeing "50 元" first makes sure that the form is there before it is filled
 * in.
 */
async function orderTopup(yuan: string): Promise<void> {
  await sees('50 元');
  await main.getByRole('textbox', { name: '充值金额' }).fill(yuan);
  await agree();
  await press('去付款');
}

/** Waits until the header shows the service's balance, which the live screen's line must show as well. */
async function bothBalances(): Promise<void> {
  const read = () =>
    main.evaluate(() =>
      ['.tf-wallet strong', '.tf-live-billing'].map((part) => document.querySelector(part)!.textContent),
    );
  const [header, line] = await until(async () => {
    const shown = await read();
    // One 豆 is 10,000 millionths, rounded down: 17,654,322 gives "1,765 豆". Header and line are
    // read in a single call, so they are compared as they stood at the same moment.
    return shown[0] === `${Math.floor(account.walletMicro / 10_000).toLocaleString('en-US')} 豆` && shown;
  });
  assert.ok(line!.startsWith(`余额 ${header} ·`), line!);
}

step('as shipped, the window shows no money and asks only for the plans, whatever the shop offers', async () => {
  const money = /充值|余额|豆|续费|资费/;
  assert.doesNotMatch(await main.innerText('body'), money);
  await press('我的');
  await press('更多账户选项');
  await sees('客服工单');
  assert.doesNotMatch(await main.innerText('body'), money);
  await picture('off');
  // Sets leave out repeats: of all the routes about money, only the one for the plans may have
  // been asked, however often.
  assert.deepEqual(
    new Set(state.requests.filter((route) => /plans|wallet|orders|refunds/.test(route))),
    new Set(['GET plans']),
  );
});

step('a start finds the money that was paid in on another device, and asks for none', async () => {
  await switchPaymentsOn(main);
  await main.reload();
  await sees('0 豆');
  // The money arrives at the service only. The window still says 0, and has to ask again when the
  // start is pressed.
  account.walletMicro = 1_000_000;
  await press('开始翻译');
  await sees('100 豆');
  assert.equal(await main.locator('dialog[open]').count(), 0);
  await picture('home-credited');
  // The next step begins with an empty wallet.
  account.walletMicro = 0;
});

step(
  'switched on, the start leads to the top-up, whose code is the order’s, and paying shows the balance',
  async () => {
    await main.reload();
    await sees('0 豆');
    await seller.shows('#hosted-price-lines', '每分钟约 13 豆');
    await picture('home-empty');
    await press('开始翻译');
    await sees(/到账 1,000 豆，约可直播/);
    await inspect('topup-form');
    await orderTopup('1');
    // The code is read from a picture of the window, so this compares what a phone would see with
    // the order at the service.
    assert.equal(await scanCode(), orders[0]!.qrContent);
    assert.deepEqual(orders[0]!.goods, { amount_micro: 1_000_000 });
    await inspect('topup-code');
    payOrder(state, orders[0]!.id);
    await sees('充值成功，当前余额 100 豆。');
    await picture('home-paid');
  },
);

step('the session spends, warns, and goes on through a top-up', async () => {
  // A start needs a microphone that was chosen and has been heard.
  await press('重新检测');
  await until(async () => {
    await seller.say(0);
    return screen.button('重新检测').isHidden();
  });
  await press('开始翻译');
  await seller.pressDialogButton('开始同传');
  await screen.button('结束翻译').waitFor();
  await seller.say(0);
  // The balance was exactly 1,000,000 after the top-up, so anything below it means that the
  // session is being charged.
  await until(() => account.walletMicro < 1_000_000);
  await sees('请及时充值；直播中充值立即生效。');
  await inspect('live-low');
  await bothBalances();
  await press('去充值');
  await orderTopup('50');
  assert.equal(await scanCode(), orders[1]!.qrContent);
  // Spoken while the order is still unpaid: the session must go on translating during the top-up.
  await seller.say(1);
  await listed(seller, SALE.slice(0, 2));
  payOrder(state, orders[1]!.id);
  await sees('充值成功，本场继续。');
  assert.equal(await main.isVisible('text=请及时充值'), false);
  await bothBalances();
  await picture('live-topped-up');
});

step('an empty wallet stops the session after its last sentence has been spoken', async () => {
  const refusal = Promise.withResolvers<void>();
  account.walletMicro = 0;
  // The next heartbeat gets no answer until `refusal` is resolved. The entry disappears when the
  // service has received that heartbeat, so from then on the test decides when the host learns
  // that the money is gone.
  state.next[HEARTBEAT] = { until: refusal.promise };
  await until(() => !state.next[HEARTBEAT]);
  // The recording starts before the sentence, or the beginning of its speech could be missed.
  const cable = await seller.audio.recordCable();
  const speaking = seller.say(2);
  await listed(seller, SALE.slice(0, 3));
  // Let go only when the third sentence is listed. Its speech must still reach the cable, although
  // the session is already being stopped.
  refusal.resolve();
  await sees('余额已用完，本场同传已停止。请充值后重新开始。');
  await Promise.all([speaking, heard(cable, SALE[2]!)]);
  await cable.stop();
  // The session's last use is reported after the stop and still charged, which takes the wallet
  // from 0 to below it.
  await until(() => state.platformSessions[0]!.reports.at(-1)?.final);
  assert.ok(account.walletMicro < 0);
  // What the last sentences cost is not fixed, so 0 and any debt of one digit are accepted.
  await main.locator('.tf-wallet', { hasText: /余额(0|-\d) 豆/ }).waitFor();
  await picture('summary');

  await press('充值');
  await orderTopup('50');
  await scanCode();
  payOrder(state, orders[2]!.id);
  await sees('本场因余额用完而停止。');
  assert.doesNotMatch(await main.innerText('body'), /请充值/);
  await picture('summary-topped-up');
});

step('the records show it all, and a top-up is refunded after its preview', async () => {
  // Thirty yuan, which the window must show as 3,000 豆.
  account.walletMicro = 30_000_000;
  await press('我的');
  await press(/消费/);
  await sees('3,000 豆');
  await sees('同传消费');
  await inspect('wallet-panel');
  await screen.button('申请退款').first().click();
  // 12.345678 yuan are 12,345,678 millionths. The money paid back is cut to whole cents, ¥12.34,
  // but the wallet gives up the exact amount: 30,000,000 less 12,345,678 leaves 17,654,322, shown
  // as 1,765 豆. The record rounds the 1,234.5678 豆 to 1,234.57.
  await main.getByRole('textbox', { name: '退款金额' }).fill('12.345678');
  await press('计算预计退款');
  await sees('预计原路退回 ¥12.34');
  await inspect('wallet-refund');
  await press('提交退款申请');
  await sees('1,765 豆');
  assert.equal(account.walletMicro, 17_654_322);
  await sees('−1,234.57 豆');
  await main.getByText('−1,234.57 豆').scrollIntoViewIfNeeded();
  await picture('wallet-records');
  await press('关闭');
  await picture('account');
});

step('a lost answer, a killed host and a reloaded window leave one order for one wish', async () => {
  const before = orders.length;
  state.next['POST wallet/orders'] = { drop: true };
  await press('充值');
  await orderTopup('20');
  await sees('暂时无法连接服务，请检查网络后重试。');
  await picture('topup-unanswered');
  // This promise never settles, so the second try gets no answer at all. Once the entry is gone
  // the service has the request, and the host is killed while it waits.
  state.next['POST wallet/orders'] = { until: new Promise(() => {}) };
  await press('去付款');
  await until(() => !state.next['POST wallet/orders']);
  await seller.kill();

  const second = await launchAccepted(seller.desktop, { standIns: seller.standIns });
  const again = screenOf(second.main);
  // The switch was set on the old page and does not carry over, so the new page needs its own, and
  // a reload.
  await switchPaymentsOn(second.main);
  await second.main.reload();
  await again.sees('1,765 豆');
  await again.press('充值');
  await again.sees('50 元');
  await second.main.getByRole('textbox', { name: '充值金额' }).fill('20');
  await again.agree();
  await again.press('去付款');
  assert.equal(await again.scanCode(), orders[before]!.qrContent);
  // Three tries to pay in 20 yuan, across two applications, have added a single order.
  assert.equal(orders.length, before + 1);

  await again.press('关闭');
  // Paid only now: 17,654,322 and 20,000,000 make 37,654,322, which is 3,765 豆.
  payOrder(state, orders[before]!.id);
  await again.sees('充值成功，当前余额 3,765 豆。');
  await again.picture('home-paid-later');
});
