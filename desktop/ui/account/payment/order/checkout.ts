// Buying one thing, a top-up or a membership: the form, then the order until it is paid.
import type { Mark } from '../../../../src/shared/generation.ts';
import type { PayableOrder, PaymentProvider } from '../../../../src/shared/membership/membership-money-types.ts';
import { setDisabled } from '../../../dom/busy.ts';
import { on } from '../../../dom/listeners.ts';
import { setHidden, setOptions } from '../../../dom/update.ts';
import { writeOwnMessage } from '../../../state/message-line.ts';
import type { Fresh } from '../../panel-action.ts';
import { runMoneyAction } from '../money-action.ts';
import { createOrderCard, type OrderCardParts, type OrderKind } from './order-card.ts';
import { providerOptions } from './order-view.ts';
import type { QrOptions } from './payment-code.ts';

interface CheckoutParts {
  readonly form: HTMLElement;
  readonly provider: HTMLSelectElement;
  readonly accepted: HTMLInputElement;
  readonly submit: HTMLButtonElement;
  readonly order: OrderCardParts;
}

interface Offer {
  readonly agreementVersion: string;
  readonly paymentProviders: readonly PaymentProvider[];
}

interface Terms {
  readonly agreementVersion: string;
  readonly paymentProvider: PaymentProvider;
}

interface Goods<Order> {
  order(terms: Terms): Promise<Order>;
  /** What the order has changed to the buyer's disadvantage; or empty. */
  objectionTo(order: Order): string;
}

interface CheckoutOptions<Order extends PayableOrder> {
  readonly parts: CheckoutParts;
  readonly kind: OrderKind<Order>;
  readonly qr: QrOptions;
  readonly signal?: AbortSignal;
  mark(): Mark;
  /** Reads what is sold now, and draws it. */
  readOffer(fresh: Fresh): Promise<Offer>;
  /** What the form asks for. Fails with a `MoneyRefusal` while that cannot be ordered. */
  chosenGoods(): Goods<Order>;
  readonly closedText: string;
  readonly unreadText: string;
}

const NOT_ORDERED = '订单未能生成，请重试；重试不会重复下单。';

export function createCheckout<Order extends PayableOrder>(options: CheckoutOptions<Order>) {
  const { parts, kind, qr, signal } = options;
  const { line } = parts.order;
  const left = new Set<string>();
  let offer: Offer | null = null;
  const card = createOrderCard(parts.order, { ...kind, qr, signal, drawn: draw });

  const run = (failureText: string, work: (fresh: Fresh) => Promise<unknown>, controls?: HTMLButtonElement) =>
    runMoneyAction({ mark: options.mark(), line, failureText, controls }, work);

  /** Null until a way to pay is chosen and the agreement is accepted. */
  function terms(): Terms | null {
    const paymentProvider = offer?.paymentProviders.find((provider) => provider === parts.provider.value);
    if (!offer || !paymentProvider || !parts.accepted.checked) return null;
    return { agreementVersion: offer.agreementVersion, paymentProvider };
  }

  function draw(): void {
    // One code at a time, so that nothing is paid twice by mistake.
    setHidden(parts.form, card.current()?.status === 'PENDING');
    setOptions(parts.provider, providerOptions(offer?.paymentProviders ?? []));
    setDisabled(parts.submit, !terms());
  }

  async function readOffer(fresh: Fresh): Promise<void> {
    const read = await options.readOffer(fresh);
    if (read.agreementVersion !== offer?.agreementVersion) parts.accepted.checked = false;
    offer = read;
    draw();
    if (read.paymentProviders.length === 0) writeOwnMessage(line, options.closedText, 'warning');
  }

  async function placeOrder(fresh: Fresh): Promise<void> {
    const accepted = terms();
    if (!accepted) return;
    const goods = options.chosenGoods();
    try {
      const order = await fresh(goods.order(accepted));
      // The form shows again when the order is over, and one stray click must not order a second time.
      parts.accepted.checked = false;
      const objection = goods.objectionTo(order);
      card.show(order, objection && `${objection}，请核对后再付款。`);
      if (objection) await readOffer(fresh).catch(() => {});
    } catch (error) {
      // New terms or prices may be the reason. What is shown is this failure, not one of the second look.
      await readOffer(fresh).catch(() => {});
      throw error;
    }
  }

  function startOver(): void {
    left.add(card.current()?.id ?? '');
    card.clear();
  }

  card.clear();
  return {
    show: card.show,
    /** Never rejects. */
    load: () => run(options.unreadText, readOffer),

    /** Goes on with an order that still waits, as after a restart, unless the member has left it. */
    resume(): void {
      const waiting = kind.follower.waiting().find(({ id }) => !left.has(id));
      if (waiting && !card.current()) card.show(waiting);
    },

    /** The row of a button that opens a text. */
    opens: (button: HTMLButtonElement, open: () => Promise<unknown>) =>
      on(button, 'click', () => run('暂时无法打开，请稍后重试。', open, button)),

    listeners: [
      ...card.listeners,
      on(parts.accepted, 'change', draw),
      on(parts.order.startOver, 'click', startOver),
      on(parts.form, 'submit', () => run(NOT_ORDERED, placeOrder, parts.submit)),
    ],

    /** For another account. */
    reset(): void {
      offer = null;
      parts.accepted.checked = false;
      card.clear();
      writeOwnMessage(line, '');
    },
  };
}
