// What the orders of memberships and of top-ups have in common: placing, finding, showing, and the payment page.
import { PRIVACY_VERSION } from '../../desktop/src/shared/host/agreements.ts';
import { PAYMENT_PROVIDERS } from '../../desktop/src/shared/membership/membership-money-types.ts';
import { isOneOf, textOf } from '../../desktop/src/shared/values.ts';
import { isoTime, member, newId, newToken, refuse, type Call } from './routes.ts';
import { refundedMicro, type Goods, type ShopOrder } from './shop.ts';
import type { Account } from './state.ts';

const PAYABLE_MS = 15 * 60_000;

/** The field by which the goods of one kind of order are known. */
type Kind = 'plan_code' | 'amount_micro';

/** A route that moves money, and so needs the open shop. */
export const selling: typeof member = (route) =>
  member((account, call) => (call.state.shop.open ? route(account, call) : refuse('PAYMENT_NOT_CONFIGURED', 409)));

export const offeredProviders = ({ state }: Call) => (state.shop.open ? PAYMENT_PROVIDERS : []);

/** The newest first. */
export function ordersOf(kind: Kind, account: Account, { state, now }: Call): ShopOrder[] {
  const orders = state.shop.orders.filter(({ accountId, goods }) => accountId === account.id && kind in goods);
  for (const order of orders) if (order.status === 'PENDING' && order.expiresAt <= now) order.status = 'EXPIRED';
  return orders.reverse();
}

/** The order that the path names, or else the body. */
export function orderOf(kind: Kind, account: Account, call: Call): ShopOrder {
  const wanted = call.ids[0] ?? call.body.order_id;
  return ordersOf(kind, account, call).find(({ id }) => id === wanted) ?? refuse('ORDER_NOT_FOUND', 404);
}

export function orderView(order: ShopOrder) {
  const { id, status, goods, expiresAt, paymentProvider, qrContent } = order;
  return {
    id,
    status,
    ...goods,
    ...('amount_micro' in goods && { refunded_micro: refundedMicro(order) }),
    expires_at: isoTime(expiresAt),
    payment_provider: paymentProvider,
    qr_content: status === 'PENDING' ? qrContent : null,
  };
}

/** A request id that is known gets its order again. `outdatedTerms` is the refusal of another agreement version. */
export function placeOrder(goods: Goods, outdatedTerms: string, account: Account, { state, body, now }: Call) {
  const { payment_provider: paymentProvider } = body;
  const clientRequestId = textOf(body.client_request_id);
  if (!clientRequestId || !isOneOf(paymentProvider, PAYMENT_PROVIDERS)) refuse('INVALID_REQUEST');
  if ((paymentProvider === 'ALIPAY') !== (body.payment_scene === 'PAGE')) refuse('INVALID_REQUEST');
  const wish = JSON.stringify([paymentProvider, body.plan_code, body.amount_micro]);
  const known = state.shop.orders.find(
    (order) => order.accountId === account.id && order.clientRequestId === clientRequestId,
  );
  if (known) {
    return known.wish === wish ? orderView(known) : refuse('ORDER_IDEMPOTENCY_CONFLICT', 409);
  }
  if (body.agreement_version !== PRIVACY_VERSION) refuse(outdatedTerms, 409);
  const order: ShopOrder = {
    id: newId('order'),
    accountId: account.id,
    clientRequestId,
    wish,
    goods,
    paymentProvider,
    expiresAt: now + PAYABLE_MS,
    status: 'PENDING',
    qrContent: paymentProvider === 'WECHAT' ? `weixin://wxpay/bizpayurl?pr=${newId('stand-in')}` : null,
    paidAt: null,
    refunds: {},
  };
  state.shop.orders.push(order);
  return orderView(order);
}

/** The address carries a token, so that a test finds it wherever it leaks. */
export const pageAddress = ({ state }: Call, id: string) =>
  `${state.shop.pageOrigin}/gateway.do?id=${id}&sign=${newToken()}`;

export function pageTicket({ id, status, paymentProvider, expiresAt }: ShopOrder, call: Call) {
  if (status !== 'PENDING' || paymentProvider !== 'ALIPAY') refuse('ORDER_NOT_PAYABLE', 409);
  return { order_id: id, url: pageAddress(call, id), expires_at: isoTime(expiresAt) };
}
