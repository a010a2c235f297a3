// One top-up, from its form to the new balance. The panel and the dialog each make one whenever they are shown.
import type { TopupOrder, TopupRequest, Wallet } from '../../../../src/shared/membership/membership-money-types.ts';
import { setDisabled } from '../../../dom/busy.ts';
import { runAfter } from '../../../dom/lifetime.ts';
import { attachListeners, on } from '../../../dom/listeners.ts';
import { setHidden, setOptions, setText } from '../../../dom/update.ts';
import { writeOwnMessage } from '../../../state/message-line.ts';
import { markLifetime, type Fresh } from '../../panel-action.ts';
import { MoneyRefusal, runMoneyAction } from '../money-action.ts';
import { createOrderCard } from '../order/order-card.ts';
import { POLL_MS } from '../order/order-follower.ts';
import { providerOptions } from '../order/order-view.ts';
import type { QrOptions } from '../order/payment-code.ts';
import { buildCheckoutParts } from './checkout-parts.ts';
import { askWallet, type WalletHost } from './wallet-host.ts';
import { fulfilsWish, topupTitle, unresolvedText } from './wallet-view.ts';

interface CheckoutOptions {
  readonly host: WalletHost;
  readonly signal: AbortSignal;
  readonly qr: QrOptions;
  readonly amountFields: readonly HTMLElement[];
  /** Null while the fields hold no valid amount. */
  amountMicro(): number | null;
  walletRead(wallet: Wallet): void;
  paid(wallet: Wallet, orderId: string): void;
}

export function createTopupCheckout(options: CheckoutOptions) {
  const { host, signal, qr } = options;
  const parts = buildCheckoutParts(options.amountFields);
  const { line } = parts;
  let wallet: Wallet | null = null;
  let unresolved: TopupRequest | null = null;

  const fetchOrder = (orderId: string) => askWallet(host, 'getOrder', { orderId });
  const card = createOrderCard<TopupOrder>(parts.order, {
    qr,
    signal,
    titleOf: topupTitle,
    fetchOrder,
    refreshOrder: fetchOrder,
    openPage: (orderId) => host.openPaymentOrder({ kind: 'MODEL', orderId }),
    drawn: draw,
    paid: ({ id }) => void reportNewBalance(id),
  });

  const run = (failureText: string, work: (fresh: Fresh) => Promise<unknown>, controls?: HTMLButtonElement) =>
    runMoneyAction({ mark: markLifetime(signal), line, failureText, controls }, work);

  function draw(): void {
    const order = card.current();
    setHidden(parts.form, order !== null || unresolved !== null);
    setHidden(parts.offer, order !== null || unresolved === null);
    setText(parts.offerText, unresolved ? unresolvedText(unresolved) : '');
    setOptions(parts.provider, providerOptions(wallet?.paymentProviders ?? []));
    setDisabled(parts.submit, !parts.provider.value || !parts.accepted.checked);
  }

  /** The money has arrived, so the balance is asked for until it comes. */
  async function reportNewBalance(orderId: string): Promise<void> {
    const read = await askWallet(host, 'wallet').catch(() => null);
    if (signal.aborted) return;
    if (read) return options.paid(read, orderId);
    writeOwnMessage(line, '充值已到账，正在更新余额…');
    runAfter(POLL_MS, () => void reportNewBalance(orderId), { signal });
  }

  async function readUnresolved(fresh: Fresh): Promise<void> {
    unresolved = await fresh(askWallet(host, 'pendingTopup'));
    draw();
  }

  async function read(fresh: Fresh): Promise<void> {
    await readUnresolved(fresh);
    const current = await fresh(askWallet(host, 'wallet'));
    if (wallet && current.agreement.version !== wallet.agreement.version) parts.accepted.checked = false;
    wallet = current;
    draw();
    options.walletRead(current);
    if (current.paymentProviders.length === 0) writeOwnMessage(line, '充值暂未开放，如需帮助请联系客服。', 'warning');
  }

  /** The order of the same wish that still waits, as after a restart. Without the records, a top-up must still work. */
  async function waitingOrder(wish: TopupRequest): Promise<TopupOrder | undefined> {
    const records = await askWallet(host, 'records').catch(() => null);
    return records?.orders.find((order) => fulfilsWish(order, wish, Date.now()));
  }

  async function placeOrder(request: TopupRequest, fresh: Fresh): Promise<void> {
    try {
      const waiting = unresolved ? undefined : await fresh(waitingOrder(request));
      const order = waiting ?? (await fresh(askWallet(host, 'createOrder', request)));
      unresolved = null;
      follow(order);
    } catch (error) {
      // A refusal may come from new terms. What is shown is the order's failure, not one of this second look.
      await (error instanceof MoneyRefusal ? read(fresh) : readUnresolved(fresh)).catch(() => {});
      throw error;
    }
  }

  async function orderFromForm(fresh: Fresh): Promise<void> {
    const amountMicro = options.amountMicro();
    const paymentProvider = wallet?.paymentProviders.find((provider) => provider === parts.provider.value);
    if (!wallet || !paymentProvider || !parts.accepted.checked) return;
    if (amountMicro === null) throw new MoneyRefusal('请输入大于 0 的金额。');
    await placeOrder({ amountMicro, paymentProvider, agreementVersion: wallet.agreement.version }, fresh);
  }

  function follow(order: TopupOrder): void {
    card.follow(order);
    parts.order.card.scrollIntoView({ block: 'nearest' });
  }

  const NOT_ORDERED = '充值订单未能生成，请重试；重试不会重复下单。';
  const goOn = async (fresh: Fresh) => unresolved && placeOrder(unresolved, fresh);
  const opens = (button: HTMLButtonElement, open: () => Promise<unknown>) =>
    on(button, 'click', () => run('暂时无法打开，请稍后重试。', open, button));
  const listeners = [
    ...card.listeners,
    on(parts.accepted, 'change', draw),
    on(parts.form, 'submit', () => run(NOT_ORDERED, orderFromForm, parts.submit)),
    on(parts.goOn, 'click', () => run(NOT_ORDERED, goOn, parts.goOn)),
    on(parts.startOver, 'click', card.clear),
    opens(parts.terms, host.openMembershipTerms),
    opens(parts.pricing, host.openPricing),
  ];
  attachListeners(listeners, reportError, signal);
  card.clear();

  return {
    element: parts.element,
    follow,
    /** Never rejects. */
    load: () => run('余额暂时无法读取，请稍后重试。', read),
  };
}
