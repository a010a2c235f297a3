// Puts together the screens that sell and refund. Those that this release does not show are not even created.
import { monthlyPurchaseEnabled, paymentsUiEnabled } from '../../state/payment-flags.ts';
import { markAccount } from '../panel-action.ts';
import type { MoneyPorts } from './money-ports.ts';
import { createOrderHistory } from './purchase/order-history.ts';
import { createPurchasePanel } from './purchase/purchase-panel.ts';
import { createWalletScreens } from './wallet/wallet-screens.ts';

export function createMoneyScreens(given: Omit<MoneyPorts, 'refreshMembership'>) {
  const { account } = given.state;
  const ports: MoneyPorts = { ...given, refreshMembership };
  const wallet = paymentsUiEnabled() ? createWalletScreens(ports) : null;
  const history = paymentsUiEnabled() ? createOrderHistory(ports) : null;
  // Always, because it also reads the plans.
  const purchase = createPurchasePanel(ports, membershipPaid);
  let accountId: string | null = null;

  async function refreshMembership(): Promise<void> {
    const mark = markAccount(account);
    // The host reports the failure as an event, and refreshes again by itself.
    const snapshot = await ports.host.refreshMembership().catch(() => null);
    if (snapshot && mark.isCurrent()) ports.applyMembershipState(snapshot);
  }

  function membershipPaid(): void {
    void refreshMembership();
    void history?.loadOrdersAndRefunds();
  }

  /** Compares for itself, because the start-up's snapshot is no change of account for the other panels. */
  function followAccount(): void {
    if (account.signedInAccountId === accountId) return;
    accountId = account.signedInAccountId;
    purchase.reset();
    history?.reset();
    wallet?.setAccount(accountId);
  }

  return {
    loadMembershipPlans: purchase.loadMembershipPlans,
    renderPaymentHeader: () => wallet?.renderPaymentHeader(),
    openTopupDialog: () => wallet?.openTopupDialog(),
    sessionEnded: () => void wallet?.refreshHostedWallet(true),

    /** After every membership snapshot, and when the state of the agreements changes. */
    followMembership(): void {
      followAccount();
      purchase.renderPurchaseControls();
      wallet?.renderPaymentHeader();
      void wallet?.refreshHostedWallet();
    },

    /** For the page's unload. */
    stopOrderTimers(): void {
      purchase.stopOrderTimers();
      wallet?.destroy();
    },

    listeners: [wallet, history, monthlyPurchaseEnabled() ? purchase : null].flatMap((part) => part?.listeners ?? []),
  };
}
