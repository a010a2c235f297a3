// Shows the order that is being paid: its code or the button for its page, the time left, and the outcome.
import type { Mark } from '../../../../src/shared/generation.ts';
import type { PayableOrder } from '../../../../src/shared/membership/membership-money-types.ts';
import { on } from '../../../dom/listeners.ts';
import { setAttributes, setHidden, setText, setTextOrHide } from '../../../dom/update.ts';
import { errorText } from '../../../messages/user-message.ts';
import { writeOwnMessage } from '../../../state/message-line.ts';
import { runMoneyAction } from '../money-action.ts';
import { createOrderFollower, type FollowerOptions } from './order-follower.ts';
import { orderStatusTag, orderView } from './order-view.ts';
import { drawPaymentCode, type QrOptions } from './payment-code.ts';

export interface OrderCardParts extends Readonly<
  Record<'card' | 'title' | 'status' | 'advice' | 'countdown', HTMLElement>
> {
  readonly code: HTMLImageElement;
  readonly pay: HTMLButtonElement;
  readonly refresh: HTMLButtonElement;
  /** For the outcome of the two buttons. */
  readonly line: HTMLElement;
}

interface CardOptions<Kind> extends Omit<FollowerOptions<Kind>, 'draw'> {
  readonly qr: QrOptions;
  titleOf(order: Kind): string;
  refreshOrder(orderId: string): Promise<Kind>;
  openPage(orderId: string): Promise<unknown>;
  /** After each draw. */
  drawn(): void;
}

const NO_RESULT = '暂时查不到付款结果，请稍后再查；已经付款的不要重复支付。';
const NO_PAGE = '付款页面未能打开，请检查默认浏览器后重试。';

export function createOrderCard<Kind extends PayableOrder>(parts: OrderCardParts, options: CardOptions<Kind>) {
  const { line } = parts;
  const follower = createOrderFollower({ ...options, draw });
  let drawnCode = '';
  let drawnState = '';

  function drawCode(content: string): void {
    setHidden(parts.code, !content);
    if (content === drawnCode) return;
    drawnCode = content;
    if (content) drawPaymentCode(parts.code, content, options.qr);
    else parts.code.removeAttribute('src');
  }

  function drawOrder(order: Kind, trouble: unknown): void {
    const view = orderView(order, Date.now());
    const { label, good } = orderStatusTag(order);
    setText(parts.title, options.titleOf(order));
    setText(setAttributes(parts.status, { 'data-active': good }), label);
    writeOwnMessage(
      parts.advice,
      trouble ? errorText(trouble, NO_RESULT) : view.advice,
      trouble ? 'warning' : 'normal',
    );
    setTextOrHide(parts.countdown, view.countdown);
    setHidden(parts.pay, !view.paysOnPage);
    setHidden(parts.refresh, view.settled);
    drawCode(view.code);
  }

  function draw(order: Kind | null, trouble: unknown): void {
    const state = order ? `${order.id} ${order.status}` : '';
    // "Not paid yet" must not stay beside a paid order.
    if (state !== drawnState) writeOwnMessage(line, '');
    drawnState = state;
    setHidden(parts.card, !order);
    if (order) drawOrder(order, trouble);
    else drawCode('');
    options.drawn();
  }

  /** The row of a button that acts on the shown order. Its outcome is dropped once the order or its status has changed. */
  function onPress(button: HTMLButtonElement, failureText: string, work: (orderId: string) => Promise<string>) {
    return on(button, 'click', async () => {
      const id = follower.current()?.id;
      if (!id) return;
      const pressedState = drawnState;
      const mark: Mark = { isCurrent: () => drawnState === pressedState };
      await runMoneyAction({ mark, line, failureText, controls: button }, async (fresh) => {
        writeOwnMessage(line, await fresh(work(id)));
      });
    });
  }

  return {
    ...follower,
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
