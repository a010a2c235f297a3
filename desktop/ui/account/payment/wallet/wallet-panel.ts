// The wallet in the account area: its balance, a top-up by package, and its records. It reads them whenever it is shown.
import { Generation } from '../../../../src/shared/generation.ts';
import type { Refund, TopupOrder, Wallet } from '../../../../src/shared/membership/membership-money-types.ts';
import { whileBusy } from '../../../dom/busy.ts';
import { shellButton, shellField, statusLine } from '../../../dom/controls.ts';
import { LatestLifetime, whenEnded } from '../../../dom/lifetime.ts';
import { shellElement, shellTextElement } from '../../../dom/shell-element.ts';
import { setOptions, setText } from '../../../dom/update.ts';
import { agreementVersionLabel } from '../../../messages/agreement-version.ts';
import { writeMessage } from '../../../state/message-line.ts';
import { markLifetime } from '../../panel-action.ts';
import { fenText } from '../amounts.ts';
import { formatBeans } from '../bean-format.ts';
import { MoneyRefusal, runMoneyAction } from '../money-action.ts';
import { createMoneyList, type MoneyRecord } from '../money-list.ts';
import { orderDetail, orderStatusTag } from '../order/order-view.ts';
import type { QrOptions } from '../order/payment-code.ts';
import { createTopupCheckout, type TopupShop } from './topup-checkout.ts';
import { openTopupRefundDialog } from './topup-refund-dialog.ts';
import { askWallet } from './wallet-host.ts';
import { entryRecord, newestEntries, topupTitle } from './wallet-view.ts';

/**
 * Shows the wallet while its root is visible and an account is set, and takes everything down
 * otherwise. `createHostedWalletPanel` decides when: a `refresh` or a change of size calls
 * `showWallet`, which builds the content for one lifetime, and `clear` ends that lifetime. Each
 * reading runs two requests side by side, the checkout's wallet and the records. A wallet goes out
 * through `walletChanged`, and the balance to display comes back through `showBalance`, so the
 * owner has the last word on the figure.
 */
interface WalletPanelOptions {
  readonly root: HTMLElement;
  readonly packageField: HTMLSelectElement;
  readonly shop: TopupShop;
  readonly qr: QrOptions;
  walletChanged(wallet: Wallet | null): void;
  balanceHint(micro: number): string;
  membershipChanged(): void;
}

/**
 * Returning `never` lets it stand after `||` where a number is expected.
 */
function refuseAmount(): never {
  throw new MoneyRefusal('请选择充值金额。');
}

interface ShownWallet {
  /** Reads all of it. */
  read(): Promise<void>;
  drawBalance(micro: number): void;
}

/** Builds the panel's content, which lasts as long as `signal`. */
function showWallet(options: WalletPanelOptions, signal: AbortSignal): ShownWallet {
  const { root, packageField, shop, qr } = options;
  const { host, kind } = shop;
  const [balance, hint] = [shellTextElement('strong', formatBeans(null)), shellElement('small', 'tf-muted')];
  const [outcome, recordsLine] = [statusLine(), statusLine()];
  const [orderRows, entryRows] = [shellElement('div'), shellElement('div')];
  const orders = createMoneyList(orderRows, '还没有充值订单。');
  const entries = createMoneyList(entryRows, '还没有余额变动。');
  const reload = shellButton('刷新', () => void whileBusy(reload, read));
  const terms = shellButton(agreementVersionLabel(), () => void openTerms(), 'text');
  // Orders the record readings: a newer one outdates the one before.
  const loads = new Generation();
  let wallet: Wallet | null = null;

  const checkout = createTopupCheckout(shop, qr, signal, {
    amountFields: [shellField('充值金额', packageField)],
    // An empty select gives `Number('')`, which is 0, and so ends in the refusal, as does a
    // package of 0.
    amountMicro: () => Number(packageField.value) || refuseAmount(),
    walletRead: keepWallet,
  });

  function drawBalance(micro: number): void {
    setText(balance, formatBeans(micro));
    setText(hint, options.balanceHint(micro));
  }

  // Does not draw the balance itself. The owner may correct the figure first and then returns it
  // through `drawBalance`.
  function keepWallet(read: Wallet): void {
    wallet = read;
    setText(terms, agreementVersionLabel(read.agreement?.version));
    setOptions(
      packageField,
      read.packages.map(({ label, amountMicro }) => ({ id: String(amountMicro), label })),
    );
    options.walletChanged(read);
  }

  function refundRequested(refund: Refund | null): void {
    // The answer may come after the panel was cleared; its elements are detached then, and a
    // reading would be for nothing.
    if (signal.aborted) return;
    // Null clears the line, because nothing certain can be said; the reading below shows what
    // became of the request.
    writeMessage(outcome, refund ? `退款申请已提交，金额 ${fenText(refund.amountFen)}。` : '', 'success');
    outcome.scrollIntoView({ block: 'nearest' });
    options.membershipChanged();
    void read();
  }

  function openRefund(order: TopupOrder): void {
    openTopupRefundDialog({
      host,
      signal,
      order,
      availableMicro: wallet?.availableMicro ?? 0,
      requested: refundRequested,
    });
  }

  function orderAction(order: TopupOrder): MoneyRecord['action'] {
    if (order.status === 'PAID') return { label: '申请退款', run: () => openRefund(order) };
    // A pending order goes back into the checkout above the list. Any other status yields false,
    // which means no action.
    return order.status === 'PENDING' && { label: '继续付款', run: () => checkout.show(order) };
  }

  function readRecords(): Promise<void> {
    // `advance` instead of `mark`, so that of two overlapping readings the older cannot draw its
    // rows over the newer ones.
    const action = { mark: loads.advance(), line: recordsLine, failureText: '订单和退款进度读取失败。' };
    return runMoneyAction(action, async (fresh) => {
      const records = await fresh(askWallet(host, 'records'));
      // The follower gets the same list that is drawn, so both work from one state of the orders.
      kind.follower.takeList(records.orders);
      entries.draw(newestEntries(records.entries).map(entryRecord));
      orders.draw(
        records.orders.map((order) => ({
          id: order.id,
          title: topupTitle(order),
          detail: orderDetail(order),
          status: orderStatusTag(order),
          action: orderAction(order),
        })),
      );
    });
  }

  async function read(): Promise<void> {
    // Side by side, and each with its own message line, so a failure of one does not hide the
    // other's result.
    await Promise.all([checkout.load(), readRecords()]);
  }

  function openTerms(): Promise<void> {
    const action = {
      mark: markLifetime(signal),
      line: outcome,
      controls: terms,
      failureText: '协议暂时无法打开，请稍后重试。',
    };
    // Before a wallet with an agreement has been read, a click does nothing.
    return runMoneyAction(action, async () => wallet?.agreement && host.openModelAgreement(wallet.agreement.version));
  }

  // The select belongs to the caller and outlives each showing; this removes the packages of an
  // earlier one.
  setOptions(packageField, []);
  const figures = shellElement(
    'div',
    'wallet-figures',
    shellTextElement('small', '平台余额', 'tf-muted'),
    balance,
    hint,
  );
  const content = shellElement(
    'div',
    'account-form wallet-content',
    shellElement('div', 'money-summary', figures, reload),
    shellElement('p', 'wallet-terms', '翻译服务条款：', terms),
    outcome,
    checkout.element,
    recordsLine,
    shellTextElement('h3', '充值订单'),
    orderRows,
    shellTextElement('h3', '最近的余额明细'),
    entryRows,
  );
  root.replaceChildren(content);
  // Empties the root with the lifetime, so no old balance stays in a hidden panel.
  whenEnded(signal, () => root.replaceChildren());
  return { read, drawBalance };
}

export function createHostedWalletPanel(options: WalletPanelOptions) {
  const showings = new LatestLifetime();
  let accountId: string | null = null;
  let shown: ShownWallet | null = null;

  /** Does nothing while the panel is not displayed. Never rejects. */
  async function refresh(): Promise<void> {
    // Both conditions matter: without an account there is nothing to ask for, and a hidden panel
    // is built later by the size observer.
    if (accountId === null || !options.root.checkVisibility()) return;
    // Content that already stands is kept and just read again; a new lifetime begins only after
    // `clear`.
    shown ??= showWallet(options, showings.renew());
    await shown.read();
  }

  function clear(): void {
    shown = null;
    showings.end();
  }

  // The shell's dialog and the workbench both show and hide the panel, and each changes its size by that.
  const sizes = new ResizeObserver(() => {
    // A hidden panel loses its content, so the next showing starts with fresh figures.
    if (!options.root.checkVisibility()) clear();
    // In a later task, because a change of size inside this callback counts as an error of the page.
    else if (!shown) setTimeout(() => void (shown || refresh()));
  });
  sizes.observe(options.root);

  return {
    refresh,
    clear,

    showBalance(micro: number | null): void {
      // Null, an unknown balance, leaves the last figure standing. Without content there is
      // nothing to draw on.
      if (micro !== null) shown?.drawBalance(micro);
    },

    setAccount(id: string | null): void {
      // Set first, because `refresh` checks it. Then the old account's content goes, and its
      // wallet is reported as unknown before the new one is read.
      accountId = id;
      clear();
      options.walletChanged(null);
      void refresh();
    },

    destroy(): void {
      // Comes before `clear`, since emptying the root can change its size, and the observer would
      // then build the content again.
      sizes.disconnect();
      clear();
    },
  };
}
