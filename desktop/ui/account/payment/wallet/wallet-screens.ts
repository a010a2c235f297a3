// Keeps the wallet of the signed-in account, and joins it to the panel, the top-up dialog and the lines that show it.
import { Generation } from '../../../../src/shared/generation.ts';
import { playableText } from '../../../../src/shared/membership/bean-pricing.ts';
import type { Wallet } from '../../../../src/shared/membership/membership-money-types.ts';
import { setDisabled } from '../../../dom/busy.ts';
import { LatestLifetime, runAfter } from '../../../dom/lifetime.ts';
import { on } from '../../../dom/listeners.ts';
import { setHidden, setText, setTextOrHide } from '../../../dom/update.ts';
import { SESSION_NOTICES } from '../../../messages/known-messages.ts';
import { formatBeans } from '../bean-format.ts';
import type { MoneyPorts } from '../money-ports.ts';
import { priceLines } from '../price-lines.ts';
import { createSimpleTopupDialog } from './topup-dialog.ts';
import { askWallet, type WalletHost } from './wallet-host.ts';
import { createHostedWalletPanel } from './wallet-panel.ts';

const WALLET_FRESH_MS = 60_000;
/** The shell's banner has no close button for it. */
const SUCCESS_SHOWN_MS = 10_000;

export function createWalletScreens(ports: MoneyPorts) {
  const { host, elements, shell } = ports;
  const { account, live } = ports.state;
  const refreshes = new Generation();
  const successes = new LatestLifetime();
  let walletRefreshedAt = 0;
  let paidOrderHandledId = '';

  const walletHost: WalletHost = {
    ...host,
    openPricing: () => ports.complianceResources.pricing(),
    openMembershipTerms: () => host.openMembershipRegistrationDocument('membership'),
  };

  const panel = createHostedWalletPanel({
    root: elements.hostedWalletPanel,
    packageField: elements.modelWalletPackage,
    host: walletHost,
    qr: { width: 210, margin: 1, level: 'M' },
    walletChanged: keepWallet,
    balanceHint: (micro) =>
      playableText(Math.max(0, micro), ports.currentPriceItems() ?? []).replace(/^约可直播 /, '约 '),
    paid: onPaid,
    membershipChanged: () => void ports.refreshMembership(),
  });

  const dialog = createSimpleTopupDialog({
    root: elements.simpleTopupRoot,
    host: walletHost,
    qr: { width: 240, margin: 1, level: 'M' },
    priceItems: ports.currentPriceItems,
    paid: onPaid,
    dismissed: () => void refreshHostedWallet(true),
  });

  function renderPaymentHeader(): void {
    setHidden(elements.paymentHeader, account.signedInAccountId === null);
    setText(elements.paymentBalance, formatBeans(account.walletSnapshot?.availableMicro));
    setDisabled(elements.paymentTopup, account.agreementState !== 'accepted');
    setText(elements.hostedPrices, priceLines(ports.currentPriceItems() ?? []).join('\n'));
  }

  /** A refresh that is still under way was asked earlier, and is dropped. */
  function keepWallet(wallet: Wallet | null): void {
    refreshes.advance();
    account.keepWallet(wallet);
    walletRefreshedAt = wallet ? Date.now() : 0;
    renderPaymentHeader();
    shell.notifyShell();
  }

  async function refreshHostedWallet(force = false): Promise<void> {
    if (account.signedInAccountId === null || (!force && Date.now() - walletRefreshedAt < WALLET_FRESH_MS)) return;
    walletRefreshedAt = Date.now();
    const request = refreshes.advance();
    // The last balance stays; the service checks the real one at every start.
    const wallet = await askWallet(host, 'wallet').catch(() => null);
    if (wallet && request.isCurrent()) keepWallet(wallet);
  }

  function showSuccess(text: string): void {
    setTextOrHide(elements.paymentSuccess, text);
    const signal = successes.renew();
    if (text) runAfter(SUCCESS_SHOWN_MS, () => showSuccess(''), { signal });
  }

  function onPaid(wallet: Wallet, orderId: string): void {
    // The panel and the dialog above it may both follow the same order.
    if (orderId === paidOrderHandledId) return;
    paidOrderHandledId = orderId;
    const selling = live.hostedSession !== null && !live.liveStopRequested;
    const text = selling ? SESSION_NOTICES.toppedUp : `充值成功，当前余额 ${formatBeans(wallet.availableMicro)}。`;
    panel.clear();
    // A warning about the old balance would hide the good news, or contradict it.
    ports.messages.showWorkbenchMessage(text, 'success');
    live.keepWalletReminder(null);
    showSuccess(text);
    keepWallet(wallet);
    void panel.refresh();
    void ports.refreshMembership();
  }

  return {
    renderPaymentHeader,
    refreshHostedWallet,
    openTopupDialog: dialog.open,

    setAccount(id: string | null): void {
      showSuccess('');
      dialog.setAccount(id);
      panel.setAccount(id);
    },

    destroy(): void {
      dialog.destroy();
      panel.destroy();
    },

    listeners: [on(elements.paymentTopup, 'click', dialog.open)],
  };
}
