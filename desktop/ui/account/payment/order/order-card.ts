// Shows the order that is being paid: its code or the button for its page, the time left, and the outcome.
import type { Mark } from '../../../../src/shared/generation.ts';
import type { PayableOrder } from '../../../../src/shared/membership/membership-money-types.ts';
import { steadyNow } from '../../../../src/shared/timers.ts';
import { LatestLifetime, runEvery } from '../../../dom/lifetime.ts';
import { on } from '../../../dom/listeners.ts';
import { setAttributes, setHidden, setText, setTextOrHide } from '../../../dom/update.ts';
import { errorText } from '../../../messages/user-message.ts';
import { writeOwnMessage } from '../../../state/message-line.ts';
import { runMoneyAction } from '../money-action.ts';
import type { Followed, OrderFollower } from './order-follower.ts';
import { orderStatusTag, orderView } from './order-view.ts';
import { drawPaymentCode, type QrOptions } from './payment-code.ts';

export interface OrderCardParts extends Readonly<
  Record<'card' | 'title' | 'status' | 'advice' | 'countdown', HTMLElement>
> {
  readonly code: HTMLImageElement;
  readonly pay: HTMLButtonElement;
  readonly refresh: HTMLButtonElement;
  /** Leaves an order that still waits. */
  readonly startOver: HTMLButtonElement;
  /** For the outcome of the two buttons. */
  readonly line: HTMLElement;
}

/** How the host is asked about one kind of order, and how such an order is named. */
export interface OrderKind<Order extends PayableOrder> {
  readonly follower: OrderFollower<Order>;
  titleOf(order: Order): string;
  refreshOrder(orderId: string): Promise<Order>;
  openPage(orderId: string): Promise<unknown>;
}

interface CardOptions<Order extends PayableOrder> extends OrderKind<Order> {
  readonly qr: QrOptions;
  readonly signal?: AbortSignal;
  /** After each draw. */
  drawn(): void;
}

const NO_RESULT = '暂时查不到付款结果，请稍后再查；已经付款的不要重复支付。';
const NO_PAGE = '付款页面未能打开，请检查默认浏览器后重试。';

export function createOrderCard<Order extends PayableOrder>(parts: OrderCardParts, options: CardOptions<Order>) {
  const { line } = parts;
  const { follower } = options;
  const showings = new LatestLifetime(options.signal);
  let shownId = '';
  /** Stands before the advice while the order can be paid. */
  let notice = '';
  let drawnCode = '';
  let drawnState = '';

  const current = () => follower.find(shownId)?.order;

  function drawCode(content: string): void {
    setHidden(parts.code, !content);
    if (content === drawnCode) return;
    drawnCode = content;
    if (content) drawPaymentCode(parts.code, content, options.qr);
    else parts.code.removeAttribute('src');
  }

  function drawOrder({ order, payableUntil, trouble }: Followed<Order>): void {
    const view = orderView(order, payableUntil && payableUntil - steadyNow());
    const { label, good } = orderStatusTag(order);
    const warning = order.status === 'PENDING' ? notice : '';
    setText(parts.title, options.titleOf(order));
    setText(setAttributes(parts.status, { 'data-active': good }), label);
    writeOwnMessage(
      parts.advice,
      trouble ? errorText(trouble, NO_RESULT) : warning + view.advice,
      trouble || warning ? 'warning' : 'normal',
    );
    setTextOrHide(parts.countdown, view.countdown);
    setHidden(parts.pay, !view.paysOnPage);
    setHidden(parts.refresh, view.settled);
    setHidden(parts.startOver, order.status !== 'PENDING');
    drawCode(view.code);
  }

  function draw(): void {
    const shown = follower.find(shownId);
    const state = shown ? `${shownId} ${shown.order.status}` : '';
    // "Not paid yet" must not stay beside a paid order.
    if (state !== drawnState) writeOwnMessage(line, '');
    drawnState = state;
    setHidden(parts.card, !shown);
    if (shown) drawOrder(shown);
    else drawCode('');
    options.drawn();
  }

  /** The row of a button that acts on the shown order. Its outcome is dropped once the order or its status has changed. */
  function onPress(button: HTMLButtonElement, failureText: string, work: (orderId: string) => Promise<string>) {
    return on(button, 'click', async () => {
      const id = current()?.id;
      if (!id) return;
      const pressedState = drawnState;
      const mark: Mark = { isCurrent: () => drawnState === pressedState };
      await runMoneyAction({ mark, line, failureText, controls: button }, async (fresh) => {
        writeOwnMessage(line, await fresh(work(id)));
      });
    });
  }

  follower.watch(draw, options.signal);

  return {
    current,

    show(order: Order, warning = ''): void {
      shownId = order.id;
      notice = warning;
      // One that is followed is known better than by an answer that may be minutes old.
      if (!follower.find(order.id)) follower.take(order);
      // For the time left.
      runEvery(1000, draw, { signal: showings.renew() });
      draw();
      parts.card.scrollIntoView({ block: 'nearest' });
    },

    clear(): void {
      showings.end();
      shownId = '';
      draw();
    },

    listeners: [
      onPress(parts.pay, NO_PAGE, async (id) => {
        await options.openPage(id);
        return '付款页面已在浏览器中打开。';
      }),
      onPress(parts.refresh, NO_RESULT, async (id) => {
        follower.take(await options.refreshOrder(id));
        return '还没有收到付款。';
      }),
    ],
  };
}
