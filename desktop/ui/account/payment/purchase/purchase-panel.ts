// Buying a membership: the plans, the form, and the order until it is paid.
import { SingleFlight } from '../../../../src/shared/async.ts';
import { errorMessage } from '../../../../src/shared/errors.ts';
import { ERROR_MESSAGES } from '../../../../src/shared/membership/membership-errors.ts';
import type { Order, OrderRequest, PlanCatalog } from '../../../../src/shared/membership/membership-money-types.ts';
import { setDisabled, whileBusy } from '../../../dom/busy.ts';
import { on } from '../../../dom/listeners.ts';
import { setHidden, setOptions, setText } from '../../../dom/update.ts';
import { agreementVersionLabel } from '../../../messages/agreement-version.ts';
import { writeMessage } from '../../../state/message-line.ts';
import { monthlyPurchaseEnabled } from '../../../state/payment-flags.ts';
import { markAccount, type Fresh } from '../../panel-action.ts';
import { fenText } from '../amounts.ts';
import { runMoneyAction } from '../money-action.ts';
import type { MoneyPorts } from '../money-ports.ts';
import { createOrderCard } from '../order/order-card.ts';
import { providerOptions } from '../order/order-view.ts';
import { orderTitle, PLAN_NAMES } from './purchase-view.ts';

/** After these refusals, the same request id could never make an order. */
const SPENT_REQUEST = [ERROR_MESSAGES.ORDER_NOT_PAYABLE, ERROR_MESSAGES.ORDER_IDEMPOTENCY_CONFLICT];

export function createPurchasePanel({ host, elements, state: { account } }: MoneyPorts, paid: () => void) {
  const { membershipPlan: planField, membershipPaymentProvider: providerField } = elements;
  const { membershipAgreementAccepted: accepted, membershipPurchaseMessage: line } = elements;
  let catalog: PlanCatalog | null = null;
  /** Survives a failed creation, so that a retry makes no second order. */
  let orderClientRequestId = '';
  let ordersRead = false;
  let plansLoading = new SingleFlight<void>();

  const card = createOrderCard<Order>(
    {
      card: elements.membershipOrderPanel,
      title: elements.membershipOrderTitle,
      status: elements.membershipOrderStatus,
      advice: elements.membershipOrderSummary,
      countdown: elements.membershipOrderCountdown,
      code: elements.membershipOrderQr,
      pay: elements.membershipOrderPay,
      refresh: elements.membershipOrderRefresh,
      line,
    },
    {
      qr: { width: 210, margin: 1, level: 'M' },
      titleOf: orderTitle,
      fetchOrder: (id) => host.getMembershipOrder(id),
      refreshOrder: (id) => host.refreshMembershipOrder(id),
      openPage: (orderId) => host.openPaymentOrder({ kind: 'MEMBERSHIP', orderId }),
      drawn: renderPurchaseControls,
      paid() {
        // The form shows again, and one stray click must not order a second membership.
        accepted.checked = false;
        renderPurchaseControls();
        paid();
      },
    },
  );

  const isWaiting = () => card.current()?.status === 'PENDING';
  const chosenPlan = () => catalog?.plans.find(({ code, available }) => available && code === planField.value);

  const run = (failureText: string, work: (fresh: Fresh) => Promise<unknown>, controls?: HTMLButtonElement) =>
    runMoneyAction({ mark: markAccount(account), line, failureText, controls }, work);

  /** Null until the form is complete. */
  function formRequest(): OrderRequest | null {
    const planCode = chosenPlan()?.code;
    const paymentProvider = catalog?.paymentProviders.find((provider) => provider === providerField.value);
    if (!catalog || !planCode || !paymentProvider || !accepted.checked || account.agreementState !== 'accepted')
      return null;
    return { planCode, paymentProvider, agreementVersion: catalog.agreementVersion, agreementAccepted: true };
  }

  function renderPurchaseControls(): void {
    if (!monthlyPurchaseEnabled()) return;
    const plans = (catalog?.plans ?? []).map(({ code, available }) => ({
      id: code,
      label: PLAN_NAMES[code],
      disabled: !available,
    }));
    setOptions(planField, plans);
    setOptions(providerField, providerOptions(catalog?.paymentProviders ?? []));
    const plan = chosenPlan();
    setText(elements.membershipPurchaseAmount, plan ? fenText(plan.amountFen) : '暂无可购买的套餐');
    setText(elements.membershipAgreementVersion, agreementVersionLabel(catalog?.agreementVersion));
    setDisabled(elements.membershipCreateOrder, !formRequest());
    // One payable order at a time, so that a membership is not paid twice.
    setHidden(elements.membershipPurchaseForm, isWaiting());
  }

  async function resumePendingOrder(fresh: Fresh): Promise<void> {
    const pending = (await fresh(host.listMembershipOrders())).find(({ status }) => status === 'PENDING');
    ordersRead = true;
    if (!pending || isWaiting()) return;
    orderClientRequestId = '';
    card.follow(pending);
  }

  function loadMembershipPlans(): Promise<void> {
    return plansLoading.run(() =>
      run('套餐暂时无法读取，请点击“更新套餐”重试。', async (fresh) => {
        const read = await fresh(host.getMembershipPlans());
        if (read.agreementVersion !== catalog?.agreementVersion) accepted.checked = false;
        catalog = read;
        renderPurchaseControls();
        if (monthlyPurchaseEnabled()) await resumePendingOrder(fresh);
      }),
    );
  }

  async function createOrderFromForm(fresh: Fresh): Promise<void> {
    // An earlier run may have left an order that waits, and its request id is gone.
    if (!ordersRead) await resumePendingOrder(fresh);
    const request = formRequest();
    if (!request || isWaiting()) return;
    orderClientRequestId ||= crypto.randomUUID();
    try {
      const { order } = await fresh(host.createMembershipOrder({ ...request, clientRequestId: orderClientRequestId }));
      orderClientRequestId = '';
      card.follow(order);
    } catch (error) {
      if (SPENT_REQUEST.some((text) => errorMessage(error).includes(text))) dropRequestId();
      throw error;
    }
  }

  function dropRequestId(): void {
    // The order of a lost answer may exist, and the next request id would not find it.
    if (orderClientRequestId) ordersRead = false;
    orderClientRequestId = '';
  }

  function changeChoice(): void {
    dropRequestId();
    renderPurchaseControls();
  }

  const { membershipCreateOrder: create, membershipPlansRefresh: refresh, membershipAgreementOpen: read } = elements;
  return {
    renderPurchaseControls,
    loadMembershipPlans,
    stopOrderTimers: card.clear,
    reset(): void {
      catalog = null;
      orderClientRequestId = '';
      ordersRead = false;
      plansLoading = new SingleFlight();
      accepted.checked = false;
      card.clear();
      writeMessage(line, '');
    },
    listeners: [
      ...card.listeners,
      ...[planField, providerField].map((field) => on(field, 'change', changeChoice)),
      on(accepted, 'change', renderPurchaseControls),
      on(refresh, 'click', () => whileBusy(refresh, loadMembershipPlans)),
      on(read, 'click', () => run('协议暂时无法打开，请稍后重试。', () => host.openMembershipAgreement(), read)),
      on(create, 'click', () => run('订单未能生成，请重试；重试不会重复下单。', createOrderFromForm, create)),
    ],
  };
}
