// The part of the membership panel that holds the account area and the purchase: which of them shows, and the plans.
import type { PlanCatalog } from '../../../src/shared/membership/membership-money-types.ts';
import { on } from '../../dom/listeners.ts';
import { setHidden } from '../../dom/update.ts';
import { monthlyPurchaseEnabled } from '../../state/payment-flags.ts';
import type { AccountPorts, PaymentView } from '../account-panel-types.ts';
import { serviceMode } from '../membership/membership-rules.ts';
import { markAccount } from '../panel-action.ts';

export function createPaymentSection({ host, elements, state }: Pick<AccountPorts, 'host' | 'elements' | 'state'>) {
  const { account } = state;
  let paymentView: PaymentView = 'home';
  let planCatalog: PlanCatalog | null = null;

  function showPaymentView(view: PaymentView): void {
    const selling = monthlyPurchaseEnabled() && serviceMode(account.membershipState) !== 'PUBLIC_BETA';
    // "more" stays during the public beta: the shell's account dialog shows it.
    paymentView = view === 'monthly' && !selling ? 'home' : view;
    setHidden(elements.paymentSecondary, account.signedInAccountId === null);
    setHidden(elements.paymentMonthlyContent, paymentView !== 'monthly');
    // Also at "home", which has no button that leads to the account area.
    setHidden(elements.paymentMoreContent, paymentView === 'monthly');
    setHidden(elements.paymentBack, paymentView !== 'monthly');
  }

  async function loadMembershipPlans(): Promise<void> {
    const mark = markAccount(account);
    // Nothing depends on the plans yet that a seller could see, so a failure is not worth a message.
    const catalog = await host.getMembershipPlans().catch(() => null);
    if (catalog && mark.isCurrent()) planCatalog = catalog;
  }

  return {
    showPaymentView,
    loadMembershipPlans,
    membershipPlanCatalog: () => planCatalog,
    render: () => showPaymentView(paymentView),
    reset(): void {
      planCatalog = null;
      showPaymentView('home');
    },
    listeners: [on(elements.paymentBack, 'click', () => showPaymentView('home'))],
  };
}
