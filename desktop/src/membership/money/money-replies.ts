// What the replies about memberships and about top-ups have in common, and the check of an order's payment code.
import {
  ORDER_STATUSES,
  PAYMENT_PROVIDERS,
  type PayableOrder,
  type PaymentProvider,
  type Refund,
} from '../../shared/membership/membership-money-types.ts';
import { oneOf, text, time, where, type Reader } from '../../shared/readers.ts';
import { amount, ifAny, orderId, readableRows, reply, serviceId } from '../readers.ts';
import { failure } from '../service/errors.ts';
import type { ServiceClock } from '../service/service-clock.ts';

export const paymentProvider = oneOf(PAYMENT_PROVIDERS);
export const paymentProviders = readableRows(paymentProvider, 20);

export const amountFen = amount();

const payableFields = reply({
  id: orderId,
  status: oneOf(ORDER_STATUSES),
  expiresAt: ifAny(time),
  paymentProvider,
  qrContent: ifAny(text(2048)),
});

/** Reads an order whose kind has `ownFields` besides. */
export function payable<Own extends object>(ownFields: Reader<Own>, { msUntil }: ServiceClock) {
  return (value: unknown): PayableOrder & Own => {
    const { expiresAt, ...order } = payableFields(value);
    return { ...order, payableMs: expiresAt === null ? null : msUntil(expiresAt), ...ownFields(value) };
  };
}

export const refund = reply<Refund>({
  id: serviceId,
  orderId,
  status: text(40),
  amountFen,
  createdAt: time,
});

/** The refund of another order must not be reported as the one that was asked for. */
export const refundOfOrder = (orderId: string) => where(refund, (given) => given.orderId === orderId);

/** Alipay is paid on its own page, WeChat by a code. */
export const paymentSceneOf = (provider: PaymentProvider) => (provider === 'ALIPAY' ? 'PAGE' : undefined);

export function hasSoundCode({ paymentProvider, qrContent }: PayableOrder): boolean {
  return qrContent === null || (paymentProvider === 'WECHAT' && qrContent.startsWith('weixin://wxpay/'));
}

export function requireSoundCode<Kind extends PayableOrder>(order: Kind): Kind {
  if (!hasSoundCode(order)) throw failure('PAYMENT_QR_INVALID');
  return order;
}

/** For a list, where one bad order must not hide the others. */
export function dropUnsoundCode<Kind extends PayableOrder>(order: Kind): Kind {
  return hasSoundCode(order) ? order : { ...order, qrContent: null };
}
