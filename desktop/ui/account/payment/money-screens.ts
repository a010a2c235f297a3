// Puts together the screens that sell and refund. Those that this release does not show are not even created.
import { Generation } from '../../../src/shared/generation.ts';
import type { MembershipSnapshot } from '../../../src/shared/membership/membership-types.ts';
import { LatestLifetime, runAfter } from '../../dom/lifetime.ts';
import { setTextOrHide } from '../../dom/update.ts';
import { monthlyPurchaseEnabled, paymentsUiEnabled } from '../../state/payment-flags.ts';
import { dayText } from '../date-text.ts';
import { markAccount } from '../panel-action.ts';
import { createLiveWallet } from './live-wallet.ts';
import type { MoneyPorts } from './money-ports.ts';
import { BOOKING_MS, onceBooked, readUntilAnswered } from './polling.ts';
import { createOrderHistory } from './purchase/order-history.ts';
import { createPurchasePanel } from './purchase/purchase-panel.ts';
import { createWalletScreens } from './wallet/wallet-screens.ts';

/** The shell's banner has no close button for it. */
const PAYMENT_SHOWN_MS = 10_000;

export function createMoneyScreens(given: Omit<MoneyPorts, 'refreshMembership' | 'announcePayment'>) {
  const { account } = given.state;
  const { paymentSuccess } = given.elements;
  const reads = new Generation();
  const announcements = new LatestLifetime();
  const ports: MoneyPorts = {
    ...given,
    async refreshMembership() {
      // After a payment for one, it is being read again and again already, until the payment shows.
      if (!account.membershipExpected) await refreshMembership();
    },
    announcePayment,
  };
  const liveWallet = createLiveWallet({ ...given, balanceReported: (micro) => wallet?.keepBalance(micro) });
  const wallet = paymentsUiEnabled() ? createWalletScreens(ports, liveWallet) : null;
  const history = paymentsUiEnabled() ? createOrderHistory(ports) : null;
  // Always, because it also reads the plans.
  const purchase = createPurchasePanel(ports, () => void membershipPaid());
  let accountId: string | null = null;
  /** The membership's end without what a waiting order will add, even if it was read after its payment. */
  let settledUntil: string | null | undefined;

  async function refreshMembership(isBooked: (snapshot: MembershipSnapshot) => boolean = () => true): Promise<void> {
    const [latest, signedIn] = [reads.advance(), markAccount(account)];
    const mark = { isCurrent: () => latest.isCurrent() && signedIn.isCurrent() };
    // The host reports each failure as an event.
    const read = onceBooked(() => ports.host.refreshMembership(), isBooked);
    const snapshot = await readUntilAnswered(read, mark);
    if (!snapshot) return;
    account.expectMembership(false);
    ports.applyMembershipState(snapshot);
  }

  function showPayment(text: string, shownMs?: number): void {
    setTextOrHide(paymentSuccess, text);
    const signal = announcements.renew();
    if (text) runAfter(shownMs ?? PAYMENT_SHOWN_MS, () => showPayment(''), { signal });
  }

  function announcePayment(text: string, shownMs?: number): void {
    ports.messages.showWorkbenchMessage(text, 'success');
    showPayment(text, shownMs);
  }

  async function membershipPaid(): Promise<void> {
    const paidUntil = settledUntil;
    announcePayment('已收到付款，正在更新会员状态…', BOOKING_MS);
    account.expectMembership(true);
    if (account.membershipState) ports.applyMembershipState(account.membershipState);
    void history?.loadOrdersAndRefunds();
    const signedIn = markAccount(account);
    const isBooked = ({ membership }: MembershipSnapshot) =>
      membership?.status === 'ACTIVE' && membership.endsAt !== paidUntil;
    await refreshMembership(isBooked);
    const snapshot = account.membershipState;
    // Not with the old date: the seller would pay again.
    if (!snapshot?.membership?.endsAt || !signedIn.isCurrent() || !isBooked(snapshot)) return;
    settledUntil = snapshot.membership.endsAt;
    announcePayment(`已收到付款，会员有效期至 ${dayText(snapshot.membership.endsAt)}。`);
  }

  /** Compares for itself, because the start-up's snapshot is no change of account for the other panels. */
  function followAccount(): void {
    if (account.signedInAccountId === accountId) return;
    accountId = account.signedInAccountId;
    showPayment('');
    purchase.setAccount(accountId);
    history?.reset();
    wallet?.setAccount(accountId);
  }

  return {
    liveWallet,
    loadMembershipPlans: purchase.loadMembershipPlans,
    renderPaymentHeader: () => wallet?.renderPaymentHeader(),
    openTopupDialog: () => wallet?.openTopupDialog(),
    readBalance: async () => wallet?.readBalance(),
    /** The service has said so, by refusing to go on. */
    walletUsedUp: () => wallet?.keepBalance(0),
    sessionEnded: () => void wallet?.refreshHostedWallet(true),

    /** After every membership snapshot, and when the state of the agreements changes. */
    followMembership(): void {
      followAccount();
      if (!purchase.hasWaitingOrder()) settledUntil = account.membershipState?.membership?.endsAt;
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
