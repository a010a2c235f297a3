// The part of the membership panel that holds the account area and the purchase, and which of the two shows.
import { on } from '../../dom/listeners.ts';
import { setHidden } from '../../dom/update.ts';
import { monthlyPurchaseEnabled } from '../../state/payment-flags.ts';
import type { AccountPorts, PaymentView } from '../account-panel-types.ts';
import { serviceMode } from '../membership/membership-rules.ts';

export function createPaymentSection({ elements, state }: Pick<AccountPorts, 'elements' | 'state'>) {
  const { account } = state;
  let paymentView: PaymentView = 'home';

  function showPaymentView(view: PaymentView): void {
    const selling = monthlyPurchaseEnabled() && serviceMode(account.membershipState) !== 'PUBLIC_BETA';
    // "more" stays during the public beta: the shell's account dialog shows it.
    paymentView = view === 'monthly' && !selling ? 'home' : view;
    setHidden(elements.paymentSecondary, account.signedInAccountId === null);
    setHidden(elements.paymentMonthlyOpen, !selling);
    setHidden(elements.paymentMonthlyContent, paymentView !== 'monthly');
    // Also at "home", which has no button that leads to the account area.
    setHidden(elements.paymentMoreContent, paymentView === 'monthly');
    setHidden(elements.paymentBack, paymentView !== 'monthly');
  }

  /** The pressed button is hidden with its view, so the focus moves to the one that leads back. */
  const switches = (button: HTMLElement, view: PaymentView, back: HTMLElement) =>
    on(button, 'click', () => {
      showPaymentView(view);
      back.focus();
    });

  return {
    showPaymentView,
    render: () => showPaymentView(paymentView),
    reset: () => showPaymentView('home'),
    listeners: [
      switches(elements.paymentMonthlyOpen, 'monthly', elements.paymentBack),
      switches(elements.paymentBack, 'home', elements.paymentMonthlyOpen),
    ],
  };
}
