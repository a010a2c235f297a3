// Keeps the wallet of the signed-in account, and joins it to the panel, the top-up dialog and the lines that show it.
import { Generation } from '../../../../src/shared/generation.ts';
import { playableText } from '../../../../src/shared/membership/bean-pricing.ts';
import type { TopupOrder, Wallet } from '../../../../src/shared/membership/membership-money-types.ts';
import { steadyNow } from '../../../../src/shared/timers.ts';
import { setDisabled } from '../../../dom/busy.ts';
import { on } from '../../../dom/listeners.ts';
import { setHidden, setText } from '../../../dom/update.ts';
import { SESSION_NOTICES } from '../../../messages/known-messages.ts';
import { markAccount } from '../../panel-action.ts';
import { formatBeans } from '../bean-format.ts';
import type { LiveWallet } from '../live-wallet.ts';
import type { MoneyPorts } from '../money-ports.ts';
import { createOrderFollower } from '../order/order-follower.ts';
import { BOOKING_MS, onceBooked, readUntilAnswered } from '../polling.ts';
import { priceLines } from '../price-lines.ts';
import type { TopupShop } from './topup-checkout.ts';
import { createSimpleTopupDialog } from './topup-dialog.ts';
import { askWallet, type WalletHost } from './wallet-host.ts';
import { createHostedWalletPanel } from './wallet-panel.ts';
import { topupTitle } from './wallet-view.ts';

const WALLET_FRESH_MS = 60_000;

export function createWalletScreens(ports: MoneyPorts, liveWallet: Pick<LiveWallet, 'walletRead'>) {
  const { host, elements, shell } = ports;
  const { account, live } = ports.state;
  const refreshes = new Generation();
  let walletRefreshedAt = 0;
  /** The balance without what a waiting order will add, even if it was read after its payment. Null while unknown. */
  let settledMicro: number | null = null;

  const walletHost: WalletHost = {
    ...host,
    openPricing: () => ports.complianceResources.pricing(),
    openMembershipTerms: () => host.openMembershipRegistrationDocument('membership'),
  };

  const fetchOrder = (orderId: string) => askWallet(host, 'getOrder', { orderId });
  const follower = createOrderFollower<TopupOrder>({
    listOrders: async () => (await askWallet(host, 'records')).orders,
    fetchOrder,
    paid: (order) => void reportTopup(order),
  });
  const shop: TopupShop = {
    host: walletHost,
    kind: {
      follower,
      titleOf: topupTitle,
      refreshOrder: fetchOrder,
      openPage: (orderId) => host.openPaymentOrder({ kind: 'MODEL', orderId }),
    },
  };

  const panel = createHostedWalletPanel({
    root: elements.hostedWalletPanel,
    packageField: elements.modelWalletPackage,
    shop,
    qr: { width: 210, margin: 1, level: 'M' },
    walletChanged: keepWallet,
    balanceHint: (micro) =>
      playableText(Math.max(0, micro), ports.currentPriceItems() ?? []).replace(/^约可直播 /, '约 '),
    membershipChanged: () => void ports.refreshMembership(),
  });

  const dialog = createSimpleTopupDialog({
    root: elements.simpleTopupRoot,
    shop,
    qr: { width: 240, margin: 1, level: 'M' },
    priceItems: ports.currentPriceItems,
    walletRead: keepWallet,
    dismissed: () => void refreshHostedWallet(true),
  });

  function renderPaymentHeader(): void {
    setHidden(elements.paymentHeader, account.signedInAccountId === null);
    setText(elements.paymentBalance, formatBeans(account.walletSnapshot?.availableMicro));
    setDisabled(elements.paymentTopup, account.agreementState !== 'accepted');
    setText(elements.hostedPrices, priceLines(ports.currentPriceItems() ?? []).join('\n'));
  }

  /** For every view. A refresh that is still under way was asked earlier, and is dropped. */
  function keepBalance(availableMicro: number | null): void {
    refreshes.advance();
    const lowest = follower.waiting().length > 0 ? (settledMicro ?? Infinity) : Infinity;
    settledMicro = availableMicro === null ? null : Math.min(lowest, availableMicro);
    account.keepWallet(availableMicro === null ? null : { availableMicro });
    walletRefreshedAt = availableMicro === null ? 0 : steadyNow();
    renderPaymentHeader();
    panel.showBalance(availableMicro);
    shell.notifyShell();
  }

  function keepWallet(wallet: Wallet | null, toppedUp = false): void {
    keepBalance(wallet && liveWallet.walletRead(wallet.availableMicro, toppedUp));
  }

  async function refreshHostedWallet(force = false): Promise<void> {
    if (account.signedInAccountId === null || (!force && steadyNow() - walletRefreshedAt < WALLET_FRESH_MS)) return;
    walletRefreshedAt = steadyNow();
    const request = refreshes.advance();
    // The last balance stays; the service checks the real one at every start.
    const wallet = await askWallet(host, 'wallet').catch(() => null);
    if (wallet && request.isCurrent()) keepWallet(wallet);
  }

  /** Without an answer the balance is unknown, so that an old one bars no start. */
  async function readBalance(): Promise<void> {
    const signedIn = markAccount(account);
    const wallet = await askWallet(host, 'wallet').catch(() => null);
    if (signedIn.isCurrent()) keepWallet(wallet);
  }

  async function reportTopup({ amountMicro }: TopupOrder): Promise<void> {
    const bookedMicro = (settledMicro ?? 0) + amountMicro;
    settledMicro = bookedMicro;
    const signedIn = markAccount(account);
    const paidIn = dialog.current();
    const isSelling = () => live.hostedSession !== null && !live.liveStopRequested;
    // Half of it is enough: the last session may have been charged since.
    const isBooked = ({ availableMicro }: Wallet) => availableMicro > bookedMicro - amountMicro / 2;
    const readWallet = (isEnough: (wallet: Wallet) => boolean) =>
      readUntilAnswered(
        onceBooked(() => askWallet(host, 'wallet'), isEnough),
        signedIn,
      );

    ports.announcePayment('充值已到账，正在更新余额…', BOOKING_MS);
    // Not "success", and then the old balance: the seller would pay again. A running session reports its balance itself.
    const wallet = await readWallet((read) => isBooked(read) || isSelling());
    if (!wallet) return;
    // The seller may have opened it again meanwhile, for another payment.
    if (dialog.current() === paidIn) dialog.close();
    panel.clear();
    ports.announcePayment(
      isSelling() ? SESSION_NOTICES.toppedUp : `充值成功，当前余额 ${formatBeans(wallet.availableMicro)}。`,
    );
    keepWallet(wallet, true);
    void panel.refresh();
    void ports.refreshMembership();
    // The session may end before it has reported the payment.
    const later = isBooked(wallet) ? null : await readWallet(isBooked);
    if (later) keepWallet(later, isBooked(later));
  }

  return {
    renderPaymentHeader,
    refreshHostedWallet,
    keepBalance,
    readBalance,
    openTopupDialog: dialog.open,

    setAccount(id: string | null): void {
      follower.reset();
      if (id !== null) void follower.begin();
      dialog.setAccount(id);
      panel.setAccount(id);
    },

    destroy(): void {
      follower.reset();
      dialog.close();
      panel.destroy();
    },

    listeners: [on(elements.paymentTopup, 'click', dialog.open)],
  };
}
