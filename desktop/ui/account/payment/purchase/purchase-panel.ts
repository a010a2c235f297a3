// Buying a membership: the plans and their checkout. Without the purchase, it only reads the plans.
import { SingleFlight } from '../../../../src/shared/async.ts';
import type { Order, PlanCatalog } from '../../../../src/shared/membership/membership-money-types.ts';
import { whileBusy } from '../../../dom/busy.ts';
import { on } from '../../../dom/listeners.ts';
import { setOptions, setText } from '../../../dom/update.ts';
import { agreementVersionLabel } from '../../../messages/agreement-version.ts';
import { monthlyPurchaseEnabled } from '../../../state/payment-flags.ts';
import { markAccount } from '../../panel-action.ts';
import { fenText } from '../amounts.ts';
import { MoneyRefusal } from '../money-action.ts';
import type { MoneyPorts } from '../money-ports.ts';
import { createCheckout } from '../order/checkout.ts';
import { createOrderFollower } from '../order/order-follower.ts';
import { orderTitle, PLAN_NAMES } from './purchase-view.ts';

const NO_PLAN = '暂无可购买的套餐';

export function createPurchasePanel({ host, elements, state: { account } }: MoneyPorts, paid: () => void) {
  const { membershipPlan: planField, membershipPlansRefresh: refresh, membershipAgreementOpen: read } = elements;
  let catalog: PlanCatalog | null = null;
  let plansLoading = new SingleFlight<void>();

  const follower = createOrderFollower<Order>({
    listOrders: () => host.listMembershipOrders(),
    fetchOrder: (id) => host.getMembershipOrder(id),
    paid,
  });

  const checkout = createCheckout<Order>({
    parts: {
      form: elements.membershipPurchaseForm,
      provider: elements.membershipPaymentProvider,
      accepted: elements.membershipAgreementAccepted,
      submit: elements.membershipCreateOrder,
      order: {
        card: elements.membershipOrderPanel,
        title: elements.membershipOrderTitle,
        status: elements.membershipOrderStatus,
        advice: elements.membershipOrderSummary,
        countdown: elements.membershipOrderCountdown,
        code: elements.membershipOrderQr,
        pay: elements.membershipOrderPay,
        refresh: elements.membershipOrderRefresh,
        startOver: elements.membershipOrderStartOver,
        line: elements.membershipPurchaseMessage,
      },
    },
    kind: {
      follower,
      titleOf: orderTitle,
      refreshOrder: (id) => host.refreshMembershipOrder(id),
      openPage: (orderId) => host.openPaymentOrder({ kind: 'MEMBERSHIP', orderId }),
    },
    qr: { width: 210, margin: 1, level: 'M' },
    mark: () => markAccount(account),
    closedText: NO_PLAN,
    unreadText: '套餐暂时无法读取，请点击“更新套餐”重试。',

    async readOffer(fresh) {
      catalog = await fresh(host.getMembershipPlans());
      drawPlans();
      return catalog;
    },

    chosenGoods() {
      const plan = chosenPlan();
      if (!plan) throw new MoneyRefusal(NO_PLAN);
      const request = { planCode: plan.code, agreementAccepted: true } as const;
      return {
        order: async (terms) => (await host.createMembershipOrder({ ...request, ...terms })).order,
        objectionTo: ({ amountFen }) =>
          amountFen === plan.amountFen
            ? ''
            : `这笔订单是 ${fenText(amountFen)}，下单时显示的是 ${fenText(plan.amountFen)}`,
      };
    },
  });

  const chosenPlan = () => catalog?.plans.find(({ code, available }) => available && code === planField.value);

  function drawPlans(): void {
    const plans = catalog?.plans ?? [];
    const options = plans.map(({ code, available }) => ({ id: code, label: PLAN_NAMES[code], disabled: !available }));
    setOptions(planField, options);
    const plan = chosenPlan();
    setText(elements.membershipPurchaseAmount, plan ? fenText(plan.amountFen) : NO_PLAN);
    setText(elements.membershipAgreementVersion, agreementVersionLabel(catalog?.agreementVersion));
  }

  function loadMembershipPlans(): Promise<void> {
    return plansLoading.run(async () => {
      await checkout.load();
      checkout.resume();
    });
  }

  return {
    loadMembershipPlans,
    stopOrderTimers: follower.reset,
    hasWaitingOrder: () => follower.waiting().length > 0,

    setAccount(id: string | null): void {
      catalog = null;
      plansLoading = new SingleFlight();
      follower.reset();
      checkout.reset();
      drawPlans();
      if (id !== null && monthlyPurchaseEnabled()) void follower.begin().then(checkout.resume);
    },

    listeners: [
      ...checkout.listeners,
      checkout.opens(read, () => host.openMembershipAgreement()),
      on(planField, 'change', drawPlans),
      on(refresh, 'click', () => whileBusy(refresh, loadMembershipPlans)),
    ],
  };
}
