// The member's orders and refunds. Both lists are read together, because each decides what the other offers.
import { Generation } from '../../../../src/shared/generation.ts';
import type { Order, Refund, RefundOutcome } from '../../../../src/shared/membership/membership-money-types.ts';
import { whileBusy } from '../../../dom/busy.ts';
import { on } from '../../../dom/listeners.ts';
import { setOptions } from '../../../dom/update.ts';
import { writeMessage } from '../../../state/message-line.ts';
import { askOrFind } from '../../ask-or-find.ts';
import { minuteText } from '../../date-text.ts';
import { markAccount, runPanelAction } from '../../panel-action.ts';
import { fenText } from '../amounts.ts';
import { createMoneyList, type MoneyRecord } from '../money-list.ts';
import type { MoneyPorts } from '../money-ports.ts';
import { orderDetail, orderStatusTag } from '../order/order-view.ts';
import { isRefundable, orderTitle, refundStatusTag } from './purchase-view.ts';
import { createRefundDialog, findRefund } from './refund-dialog.ts';

export function createOrderHistory(ports: MoneyPorts) {
  const { host, elements, state } = ports;
  const { membershipOrderHistorySummary: orderLine, membershipRefundSummary: refundLine } = elements;
  const { membershipOrderHistoryDetails: orderSection, membershipRefundDetails: refundSection } = elements;
  const orderList = createMoneyList(elements.membershipOrderHistoryList, '还没有会员订单。');
  const refundList = createMoneyList(elements.membershipRefundList, '还没有退款申请。');
  const loads = new Generation();
  let refundable: readonly Order[] = [];
  const dialog = createRefundDialog(ports, {
    offersRefund: (orderId) => refundable.some(({ id }) => id === orderId),
    submitted: applyOutcome,
  });

  const orderRecord = (order: Order): MoneyRecord => ({
    id: order.id,
    title: orderTitle(order),
    detail: orderDetail(order),
    status: orderStatusTag(order),
    action: refundable.includes(order) && { label: '申请退款', run: () => dialog.open(order) },
  });

  const refundRecord = (refund: Refund): MoneyRecord => ({
    id: refund.id,
    title: `退款 ${fenText(refund.amountFen)}`,
    detail: minuteText(refund.createdAt),
    status: refundStatusTag(refund),
    action: refund.status === 'PENDING' && { label: '撤回申请', run: (button) => withdraw(refund, button) },
  });

  function draw(orders: readonly Order[], refunds: readonly Refund[]): void {
    refundable = orders.filter((order) => isRefundable(order, refunds));
    orderList.draw(orders.map(orderRecord));
    refundList.draw(refunds.map(refundRecord));
    writeMessage(orderLine, orders.length > 0 ? `${orders.length} 笔` : '');
    writeMessage(refundLine, refunds.length > 0 ? `${refunds.length} 笔` : '');
    const related = orders.map((order) => ({ id: order.id, label: `${orderTitle(order)} · ${order.id}` }));
    setOptions(elements.membershipTicketOrder, [{ id: '', label: '不关联订单' }, ...related]);
  }

  /** A failure goes into `line`, the heading of the section that asked. */
  function loadOrdersAndRefunds(line = orderLine): Promise<void> {
    return runPanelAction({ mark: loads.advance(), line, failureText: '订单和退款进度读取失败。' }, async (fresh) => {
      draw(...(await fresh(Promise.all([host.listMembershipOrders(), host.listMembershipRefunds()]))));
    });
  }

  async function applyOutcome({ state: snapshot, statusRefreshRequired }: RefundOutcome): Promise<void> {
    if (snapshot) ports.applyMembershipState(snapshot);
    if (statusRefreshRequired) void ports.refreshMembership();
    refundSection.open = true;
    await loadOrdersAndRefunds(refundLine);
  }

  function withdraw({ id }: Refund, button: HTMLButtonElement): Promise<void> {
    const action = { mark: markAccount(state.account), line: refundLine, controls: button };
    const withdrawn = (refund: Refund) => refund.id === id && refund.status === 'WITHDRAWN';
    return runPanelAction({ ...action, failureText: '退款申请撤回失败。' }, async (fresh) =>
      applyOutcome(await fresh(askOrFind(() => host.withdrawMembershipRefund(id), findRefund(host, withdrawn)))),
    );
  }

  const loadsOnOpening = (section: HTMLDetailsElement, line: HTMLElement) =>
    on(section, 'toggle', () => section.open && loadOrdersAndRefunds(line));
  const loadsOnClick = (button: HTMLButtonElement, line: HTMLElement) =>
    on(button, 'click', () => whileBusy(button, () => loadOrdersAndRefunds(line)));

  return {
    loadOrdersAndRefunds,
    reset(): void {
      loads.advance();
      dialog.close();
      orderSection.open = refundSection.open = false;
      draw([], []);
    },
    listeners: [
      ...dialog.listeners,
      loadsOnOpening(orderSection, orderLine),
      loadsOnOpening(refundSection, refundLine),
      // A ticket can name an order.
      loadsOnOpening(elements.membershipTicketDetails, orderLine),
      loadsOnClick(elements.membershipOrderHistoryRefresh, orderLine),
      loadsOnClick(elements.membershipRefundRefresh, refundLine),
    ],
  };
}
