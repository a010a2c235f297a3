// Each request that moves money or cannot be taken back, with its answer lost, garbled, late or refused. The member tries
// again, as members do. Afterwards the window, the service's books and the member's money must agree.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { expireOrder, payOrder } from '../../../stand-ins/membership/payment-app.ts';
import { DAY_MS } from '../../../stand-ins/membership/shop.ts';
import { DEMO_ACCOUNT, VERIFICATION_CODE } from '../../../stand-ins/membership/state.ts';
import { until } from '../../src/base/testing/until.ts';
import { ERROR_MESSAGES } from '../../src/shared/membership/membership-errors.ts';
import { refuse } from './testing/member-page-tests.ts';
import { FAULTS, payingMemberTests } from './testing/paying-member.ts';

const openPayingMember = payingMemberTests(import.meta);
/**
 * `Object.keys` gives plain strings; the cast lets `withFault` accept them. There are four faults,
 * on which the sums below rest.
 */
const faults = Object.keys(FAULTS) as (keyof typeof FAULTS)[];
/**
 * One yuan in the millionths in which the wallet counts. The dialogs show it as 100 豆.
 */
const YUAN = 1_000_000;

type Member = Awaited<ReturnType<typeof openPayingMember>>;

/**
 * Pays only what is still pending, so an expired order is left out and has to be paid by its id.
 */
function payWaitingOrders({ state }: Member): void {
  for (const { id, status } of state.shop.orders) if (status === 'PENDING') payOrder(state, id);
}

test('each top-up is ordered once, and every payment is noticed after the dialog was closed', async (t) => {
  const member = await openPayingMember(t);
  const { page, state, press, sees, agree, openTopup, withFault, account } = member;
  await openTopup();
  for (const [index, fault] of faults.entries()) {
    await sees('50 元');
    // A different amount in each round makes it a new order, and lets the title prove which one is
    // shown: 20 yuan gives 2,000 豆, 21 yuan gives 2,100 豆.
    await page.getByRole('textbox', { name: '充值金额' }).fill(String(20 + index));
    await agree();
    // The fault hits the first press only. The test waits for the error before it presses again,
    // so that the second press is a real second try.
    await withFault('POST wallet/orders', fault, () => press('去付款'));
    await page.locator('dialog[open] .error').waitFor();
    await press('去付款');
    await sees(`充值 2,${index}00 豆`);
    // The service's clock is weeks behind this page's.
    await sees(/^请在 1[45] 分 \d\d 秒内完成付款$/);
    // One order more per round, although the button was pressed twice: an order that was stored
    // despite its lost answer must be taken up again, not made anew.
    assert.equal(state.shop.orders.length, index + 1, fault);
    await press('重新选择金额');
  }
  await press('关闭');
  // The first order expires before the others are paid, so `payWaitingOrders` skips it. It is paid
  // last, which shows that money arriving after the expiry is noticed too.
  expireOrder(state, state.shop.orders[0]!.id);
  payWaitingOrders(member);
  payOrder(state, state.shop.orders[0]!.id);
  await sees('充值成功，当前余额 8,600 豆。');
  // The rounds paid 20 + 21 + 22 + 23 = 86 yuan, shown as 8,600 豆. A payment that was missed or
  // counted twice would change the sum.
  assert.equal(account.walletMicro, 86 * YUAN);
});

/**
 * Waiting for the monthly price makes sure that the plans are there before a test chooses one.
 */
async function openPurchase({ display, window, press, sees }: Member): Promise<void> {
  await display('membership');
  await window.evaluate(({ account }) => account.loadMembershipPlans());
  await press('开通或续费');
  await sees('¥99.00');
}

test('a membership is ordered once, and another plan is another order', async (t) => {
  const member = await openPayingMember(t);
  const { page, state, account, press, sees, agree, withFault, shows } = member;
  await openPurchase(member);
  for (const fault of faults) {
    await page.selectOption('#membership-plan-select', 'MONTHLY');
    await agree();
    await withFault('POST orders', fault, () => press('生成订单'));
    await page.locator('#membership-purchase-message.error').waitFor();
    // Another plan is ordered straight after the failed try. The window must not hand out the
    // monthly order that may already exist, and must still find that one when the member returns
    // to the monthly plan.
    await page.selectOption('#membership-plan-select', 'ANNUAL');
    await press('生成订单');
    await shows('#membership-order-title', '年度会员 ¥999.00');
    await press('重新选择套餐');
    await page.selectOption('#membership-plan-select', 'MONTHLY');
    await agree();
    await press('生成订单');
    await shows('#membership-order-title', '月度会员 ¥99.00');
    await press('重新选择套餐');
    // Two in every round, not two more each time: the unpaid monthly and annual orders of the
    // first round are used again in the later ones.
    assert.equal(state.shop.orders.length, 2, fault);
  }
  payOrder(state, state.shop.orders.find(({ goods }) => 'plan_code' in goods && goods.plan_code === 'MONTHLY')!.id);
  // The service books the payment later.
  account.membership.status = 'NONE';
  // Emptying the log makes the wait below end only on a status request sent after the payment. The
  // window thus asks while the membership is still `NONE`, and has to ask again to see it become
  // active.
  state.requests.length = 0;
  await until(() => state.requests.includes('GET membership/status'));
  account.membership.status = 'ACTIVE';
  await sees('已收到付款，会员有效期至');
});

test('a price that rose and new terms are pointed out, and a payment says no more than is known', async (t) => {
  const member = await openPayingMember(t);
  const { page, state, account, real, press, sees, agree, shows } = member;
  await openPurchase(member);
  await agree();
  // Only the next order is turned down. The plans are then answered with version v2, so that the
  // window finds new terms when it reads them again.
  state.next['POST orders'] = { code: 'AGREEMENT_VERSION_MISMATCH', status: 409 };
  const { plans, ...terms } = await real.ask('getMembershipPlans');
  member.host.answer({ getMembershipPlans: () => ({ ...terms, plans, agreementVersion: 'v2' }) });
  await press('生成订单');
  await shows('#membership-purchase-message', '服务条款已更新，请重新阅读并同意。');
  await shows('#membership-agreement-version', 'v2');
  // The consent was given to the old terms, so it must not carry over to v2.
  assert.equal(await page.isChecked('#membership-agreement-accepted'), false);

  member.host.answer({ getMembershipPlans: () => real.ask('getMembershipPlans') });
  await press('更新套餐');
  // The consent may be given only once the real terms are back, or it would be given to terms
  // about to be replaced.
  await page.locator('#membership-agreement-version', { hasNotText: 'v2' }).waitFor();
  // The price rises after the window has loaded its plans: 12,900 fen are ¥129.00, while the
  // window still shows ¥99.00.
  state.shop.pricesFen.MONTHLY = 12_900;
  await agree();
  await press('生成订单');
  await sees('这笔订单是 ¥129.00，下单时显示的是 ¥99.00，请核对后再付款。');
  // The payment can be seen but the membership cannot be read. The window may then say that the
  // order is paid, but not that the membership is active.
  member.host.answer({ refreshMembership: refuse(ERROR_MESSAGES.MEMBERSHIP_UNREACHABLE) });
  payWaitingOrders(member);
  await shows('#membership-order-status', '已付款');
  await shows('#membership-status-detail', '会员状态尚未确认。');
  // Nothing is pressed after this: the window has to find out by itself that the membership is
  // active.
  member.host.answer({ refreshMembership: () => real.ask('refreshMembership') });
  await shows('#membership-status-title', '有效会员');

  // A renewal in a state of a later version of the service may still take money.
  state.shop.contracts[account.id] = { id: 'contract-1', state: 'SUSPENDED' as 'ACTIVE' };
  await member.window.evaluate(({ account: { complianceResources } }) => complianceResources.autoRenew());
  await sees('自动续费状态待核对');
  // The first press is cancelled in the question that follows, and must leave the renewal as it
  // was. Only the second is confirmed, and loses its answer.
  await press('关闭自动续费');
  await press('取消');
  await press('关闭自动续费');
  await member.withFault('POST compliance/auto-renew', 'lost', () => press('确定'));
  await sees('自动续费未开通');

  // The host has not learned the page's address.
  await member.withFault('POST compliance/auto-renew', 'lost', () => press('开通按月自动续费'));
  await sees('签约页面没有打开，请重试。');
  // Until the page has been opened the text names the button to press; afterwards it only points
  // to the browser.
  await sees('等待签约，请点击“打开签约页面”，在浏览器中完成');
  await member.savePictures('auto-renew-unopened');
  await press('打开签约页面');
  await sees('等待签约，请在浏览器中完成');
});

test('a refund of a top-up is paid once for each time that it is asked for', async (t) => {
  const member = await openPayingMember(t);
  const { page, real, state, press, sees, button, display, withFault, account } = member;
  const { agreement } = await real
    .ask('hostedWallet', 'wallet')
    .then((reply) => reply as { agreement: { version: string } });
  // The top-up is ordered through the host, not the dialog, because here it only supplies money to
  // refund. The order has to name the version of the agreement, which is read first.
  await real.ask('hostedWallet', 'createOrder', {
    amountMicro: 100 * YUAN,
    paymentProvider: 'WECHAT',
    agreementVersion: agreement.version,
  });
  payWaitingOrders(member);
  await display('payment');
  for (const [index, fault] of faults.entries()) {
    await press('申请退款');
    await page.getByRole('textbox', { name: '退款金额' }).fill('5');
    // Each round asks for the same 5 yuan on purpose. Trying again within a round must not pay
    // twice, yet the same amount in the next round is a new refund and must be paid.
    await press('计算预计退款');
    await sees('预计原路退回 ¥5.00');
    await withFault('POST wallet/refunds', fault, () => press('提交退款申请'));
    await page.locator('dialog[open] .error').waitFor();
    await press('提交退款申请');
    await sees('退款申请已提交，金额 ¥5.00');
    // Of the 100 yuan, 95 are left after the first round and 80 after the fourth. A refund paid
    // twice would already show here.
    assert.equal(account.walletMicro, (95 - 5 * index) * YUAN, fault);
    await sees(`${(9500 - 500 * index).toLocaleString('en-US')} 豆`);
  }
  await press('申请退款');
  // The field offers what is left to refund: 100 less four times 5.
  assert.equal(await page.getByRole('textbox', { name: '退款金额' }).inputValue(), '80.00');
  await press('计算预计退款');
  await sees('预计原路退回 ¥80.00');
  await page.getByRole('textbox', { name: '退款金额' }).fill('8');
  assert.equal(await button('提交退款申请').isDisabled(), true, 'the quote was for another amount');
  // Half a fen, less than the smallest sum that can be paid back, so there is no quote to submit.
  await page.getByRole('textbox', { name: '退款金额' }).fill('0.005');
  await press('计算预计退款');
  await sees('本次金额不足以按原订单退回 1 分钱');
  assert.equal(await button('提交退款申请').isDisabled(), true);
  // One refund per round; the quotes after the loop were never submitted and must not have moved
  // money.
  assert.equal(state.shop.entries.filter(({ kind }) => kind === 'REFUND').length, faults.length);
});

test('a refund of a membership stands once, and can be withdrawn', async (t) => {
  const member = await openPayingMember(t);
  const { page, state, press, sees, agree, display, withFault, shows } = member;
  await openPurchase(member);
  await agree();
  await press('生成订单');
  await sees('请用微信扫码付款');
  payWaitingOrders(member);
  await sees('已收到付款，会员有效期至');
  await press('返回');
  await display('payment');
  await page.click('#membership-order-history-details summary');
  for (const [index, fault] of faults.entries()) {
    await press('申请退款');
    await press('计算预计退款');
    await sees('¥95.70');
    await agree();
    if (index === 0) {
      // Two days later.
      const { paidAt } = state.shop.orders[0]!;
      // Moving the payment two days back lowers the refund from ¥95.70 to ¥89.10, which is ¥3.30 a
      // day. The window still holds the old quote, so submitting it must store nothing and show
      // the new amount.
      state.shop.orders[0]!.paidAt! -= 2 * DAY_MS;
      await press('提交退款申请');
      await sees('预计退款已变化');
      await sees('¥89.10');
      assert.equal(state.shop.refunds.length, 0);
      // The later rounds expect ¥95.70 again, so the time of payment is put back and a new quote
      // is fetched.
      state.shop.orders[0]!.paidAt = paidAt;
      await press('计算预计退款');
      await agree();
    }
    await withFault('POST refunds', fault, () => press('提交退款申请'));
    // Only a refusal has to be tried again: the list shows the others.
    if (fault === 'refused') await press('提交退款申请');
    await shows('#membership-refund-list', '审核中');
    assert.equal(state.shop.refunds.length, index + 1, fault);
    // The withdrawal also clears the way for the next round, which asks for a refund of the same
    // order.
    await withFault('POST refunds/:id/withdraw', fault, () => press('撤回申请'));
    if (fault === 'refused') await press('撤回申请');
    await until(async () => !(await page.textContent('#membership-refund-list'))!.includes('审核中'));
    // The faults were overcome, so the list must not be left showing an error.
    assert.equal(await page.locator('#membership-refund-summary.error').count(), 0);
    assert.equal(state.shop.refunds[index]!.view.status, 'WITHDRAWN');
  }
});

test('a ticket and a reply arrive once', async (t) => {
  const { page, real, host, state, press, sees, shows, withFault } = await openPayingMember(t);
  await page.click('#membership-ticket-details summary');
  await shows('#membership-ticket-summary', '暂无工单');
  for (const [index, fault] of faults.entries()) {
    await page.fill('#membership-ticket-body', `第 ${index} 次直播时字幕没有显示`);
    await withFault('POST tickets', fault, () => press('提交工单'));
    if (fault === 'refused') await press('提交工单');
    // The number tells of duplicates as well: a ticket stored twice would push the next round's
    // number up by one.
    await shows('#membership-ticket-message', `工单 T00000${index + 1} 已提交`);
    assert.equal(state.tickets.length, index + 1, fault);
    await shows('#membership-ticket-summary', `共 ${index + 1} 个`);

    await page.getByRole('button', { name: '查看工单' }).last().click();
    await page.fill('#membership-ticket-reply', `补充第 ${index} 次：重启之后还是不显示`);
    await withFault('POST tickets/:id/messages', fault, () => press('发送回复'));
    if (fault === 'refused') await press('发送回复');
    await sees('回复已发送。');
    // The ticket's own text and one reply; a reply sent twice would make three.
    assert.equal(state.tickets[index]!.view.messages.length, 2, fault);
    // Closing asks for confirmation, so the fault has to cover both presses: the request goes out
    // after the second.
    await withFault('POST tickets/:id/close', fault, async () => {
      await press('关闭工单');
      await press('确定');
    });
    if (fault === 'refused') {
      await press('关闭工单');
      await press('确定');
    }
    await sees('工单已关闭。');
    await press('关闭');
  }

  // The list cannot be read after the lost answer, so it is read before the next try.
  const list = () => real.ask('listMembershipTickets');
  const unreachable = refuse(ERROR_MESSAGES.MEMBERSHIP_UNREACHABLE);
  let reads = 0;
  // The first read succeeds and later ones fail, until the real list is put back below.
  host.answer({ listMembershipTickets: () => (++reads > 1 ? unreachable() : list()) });
  await page.fill('#membership-ticket-body', '工单列表也暂时读取不到了');
  await withFault('POST tickets', 'lost', () => press('提交工单'));
  await shows('#membership-ticket-message', '暂时无法连接服务');
  host.answer({ listMembershipTickets: list });
  await press('提交工单');
  await shows('#membership-ticket-message', `工单 T00000${faults.length + 1} 已提交`);
  // The ticket with the lost answer had been stored, so the second press must recognise it: five
  // tickets, not six.
  assert.equal(state.tickets.length, faults.length + 1);
});

async function fillCancellation({ page, press, shows }: Member): Promise<void> {
  await page.click('#membership-profile-details summary');
  await page.fill('#membership-cancel-password', DEMO_ACCOUNT.password);
  await press('获取验证码');
  // The code is filled in only after the window has said that it was sent.
  await shows('#membership-cancel-message', '验证码已发送');
  await page.fill('#membership-cancel-code', VERIFICATION_CODE);
  await page.check('#membership-cancel-confirmed');
}

test('a cancellation says that it was refused, or that it may stand, and leads to its progress', async (t) => {
  const member = await openPayingMember(t);
  const { account, press, sees, shows, withFault } = member;
  // The next test leaves the wallet alone, and there the account is cancelled at once.
  account.walletMicro = YUAN;
  await fillCancellation(member);
  await withFault('POST account/cancel', 'refused', () => press('注销账号'));
  await shows('#membership-cancel-message', '访问繁忙，请稍后再试。');
  // The form is sent again as it stands. After a refusal the window can say that nothing was done;
  // after a lost answer it can only say that the request may stand, and points to its progress.
  await withFault('POST account/cancel', 'lost', () => press('注销账号'));
  await shows('#membership-cancel-message', '注销申请可能已经提交');
  await press('注销申请进度');
  await sees('账号注销说明');
});

test('a cancellation that was carried out at once signs out, although its answer was lost', async (t) => {
  const member = await openPayingMember(t);
  await fillCancellation(member);
  // The account is cancelled although the answer comes too late, so the window has to sign out and
  // not offer another try.
  await member.withFault('POST account/cancel', 'late', () => member.press('注销账号'));
  await member.shows('#member-message', '账号已注销。');
  assert.equal(member.account.cancelled, true);
});
