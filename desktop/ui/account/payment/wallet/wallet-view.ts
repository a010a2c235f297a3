// How top-ups and the wallet's entries are worded, and which waiting order a wish can go on with.
import type {
  TopupOrder,
  TopupRequest,
  WalletEntry,
} from '../../../../src/shared/membership/membership-money-types.ts';
import { minuteText } from '../../date-text.ts';
import { microText } from '../amounts.ts';
import { formatBeansPrecise } from '../bean-format.ts';
import type { MoneyRecord } from '../money-list.ts';
import { PROVIDER_NAMES } from '../order/order-view.ts';

const ENTRY_NAMES: Readonly<Record<WalletEntry['kind'], string>> = { TOPUP: '充值', USAGE: '同传消费', REFUND: '退款' };

/** Less time than this is too little to take out a phone and pay. */
const TIME_TO_PAY_MS = 60_000;

export const topupTitle = ({ amountMicro }: Pick<TopupOrder, 'amountMicro'>) => `充值 ${microText(amountMicro)}`;

export const unresolvedText = (request: TopupRequest) =>
  `上一笔${topupTitle(request)}（${PROVIDER_NAMES[request.paymentProvider]}）还没有确认结果。继续这一笔不会重复下单。`;

/** The kind gives the sign, whichever way the service writes the amount. */
export function entryRecord({ at, kind, amountMicro }: WalletEntry, index: number): MoneyRecord {
  const amount = `${kind === 'TOPUP' ? '+' : '−'}${formatBeansPrecise(Math.abs(amountMicro))}`;
  return { id: String(index), title: ENTRY_NAMES[kind], detail: minuteText(at), amount };
}

export function fulfilsWish(order: TopupOrder, wish: TopupRequest, now: number): boolean {
  return (
    order.status === 'PENDING' &&
    order.amountMicro === wish.amountMicro &&
    order.paymentProvider === wish.paymentProvider &&
    (order.paymentProvider === 'ALIPAY' || order.qrContent !== null) &&
    (order.expiresAt === null || Date.parse(order.expiresAt) - now > TIME_TO_PAY_MS)
  );
}
