// A membership in the real application: bought with Alipay, renewed by contract, and refunded.
import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after } from 'node:test';
import { until } from '../../desktop/src/base/testing/until.ts';
import { completeRefund, expireOrder, payOrder, signContract } from '../../stand-ins/membership/payment-app.ts';
import { stepsIn } from '../harness/steps.ts';
import { startPayingSeller, switchPaymentsOn } from './paying-seller.ts';

const { seller, screen, state, account } = await startPayingSeller({ after });
const { main, desktop } = seller;
const { press, sees, agree, inspect, picture, scanCode } = screen;
const { orders } = state.shop;
const step = stepsIn(main);

/**
 * The reload makes the payments switch take effect, and throws away what the page held in memory.
 * An order that shows up after it was therefore found again, not remembered by the page.
 */
async function openPurchase(): Promise<void> {
  await main.reload();
  await press('我的');
  await press('更多账户选项');
  await press('开通或续费');
}

step('an order whose answer was lost is found again, also by a new window, and can expire', async () => {
  // The membership is changed at the service only, so the host has to be told to fetch it.
  account.membership.status = 'NONE';
  await seller.ask('refreshMembership');
  await switchPaymentsOn(main);
  await openPurchase();
  await sees('¥99.00');
  assert.equal(await screen.button('生成订单').isDisabled(), true);
  await agree();
  await inspect('purchase-form');
  // The answer to the next order request is lost, and the page shows an error. Pressing again and
  // opening a fresh page must both lead to the same code, with one order in all.
  state.next['POST orders'] = { drop: true };
  await press('生成订单');
  await main.waitForSelector('#membership-purchase-message.error');
  await press('生成订单');
  assert.equal(await scanCode(), orders[0]!.qrContent);
  await picture('purchase-code');
  await openPurchase();
  assert.equal(await scanCode(), orders[0]!.qrContent);
  assert.equal(orders.length, 1);

  // The order expires at the service, and the page finds out by asking for the result.
  expireOrder(state, orders[0]!.id);
  await press('查询付款结果');
  await sees('订单已过期');
  assert.equal(await main.isVisible('#membership-order-qr'), false);
});

step('Alipay opens one address, and paying there makes the membership active', async () => {
  await main.selectOption('#membership-payment-provider', 'ALIPAY');
  await agree();
  await press('生成订单');
  await press('打开付款页面');
  await sees('付款页面已在浏览器中打开。');
  await inspect('purchase-alipay');
  // An empty array is truthy as well, so without the test of its length the wait would end before
  // any address was opened.
  const [address, ...others] = await until(() => desktop.openedAddresses().length > 0 && desktop.openedAddresses());
  assert.deepEqual(others, []);
  // The expired order keeps the first place in the list, so the new one is the second.
  assert.ok(address!.startsWith(`https://openapi.alipay.com/gateway.do?id=${orders[1]!.id}&`));
  payOrder(state, orders[1]!.id);
  await sees('已收到付款。');
  await picture('purchase-paid');
  await press('关闭');
  await sees('会员有效');
  await inspect('account-member');
});

step('automatic renewal is signed in the browser, and ended after a question', async () => {
  await press('历史会员与解约管理');
  await press('开通按月自动续费');
  await sees('等待签约');
  // The payment page was the first opened address, so the contract's page makes two. Signing waits
  // until it has been opened.
  await until(() => desktop.openedAddresses().length === 2);
  signContract(state, account.id);
  await sees('自动续费已开通');
  await inspect('auto-renew');
  await press('关闭自动续费');
  await press('确定');
  await sees('自动续费未开通');
  assert.equal(state.shop.contracts[account.id]?.state, 'CANCELLED');
  await press('知道了');
});

step('a refund needs its preview, pauses the membership, can be withdrawn, and is paid out', async () => {
  // Leaves a request under review and a paused membership. The button to submit starts out
  // disabled, so the preview and the consent have to come first. It runs twice, which proves that
  // a withdrawn request does not stand in the way of a new one.
  async function applyForRefund(): Promise<void> {
    await press('申请退款');
    assert.equal(await screen.button('提交退款申请').isDisabled(), true);
    await press('计算预计退款');
    await sees('¥95.70');
    await agree();
    await inspect('refund');
    await press('提交退款申请');
    await sees('会员已暂停');
    await sees('审核中');
  }
  await press('更多账户选项');
  await main.click('#membership-order-history-details summary');
  await applyForRefund();
  await inspect('orders');
  await press('撤回申请');
  await sees('已撤回');
  await sees('有效会员');
  await applyForRefund();
  // Completed at the service, so the list needs a refresh before it shows the refund.
  completeRefund(state, orders[1]!.id);
  await main.click('#membership-refund-refresh');
  await main.locator('#membership-order-history-list', { hasText: '已退款' }).waitFor();
  assert.equal(await screen.button('申请退款').count(), 0);
});

step('no opened address is in the page or in a log', async () => {
  const logs = globSync('logs/*', { cwd: desktop.userData }).map((file) =>
    readFileSync(join(desktop.userData, file), 'utf8'),
  );
  // Without any log file, the search below would pass for want of something to read.
  assert.notEqual(logs.length, 0);
  // `gateway.do` is part of the Alipay address from the second step. The page, the program's
  // output and each log are searched for it.
  for (const text of [await main.content(), seller.output(), ...logs]) assert.doesNotMatch(text, /gateway\.do/);
});
