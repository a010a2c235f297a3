// How top-ups and the wallet's entries are worded.
import { playableText, type PriceItem } from '../../../../src/shared/membership/bean-pricing.ts';
import type { TopupOrder, WalletEntry } from '../../../../src/shared/membership/membership-money-types.ts';
import { minuteText } from '../../date-text.ts';
import { formatBeans, formatBeansPrecise } from '../bean-format.ts';
import type { MoneyRecord } from '../money-list.ts';

const ENTRY_NAMES: Readonly<Record<WalletEntry['kind'], string>> = { TOPUP: '充值', USAGE: '同传消费', REFUND: '退款' };

/** In beans, because the order tells what is credited: with a bonus, that is more than the price. */
export const topupTitle = ({ amountMicro }: Pick<TopupOrder, 'amountMicro'>) => `充值 ${formatBeans(amountMicro)}`;

/** What a top-up is worth. It first pays the debt that a session's grace has left. */
export function worthText(micro: number, balanceMicro: number, prices: readonly PriceItem[]): string {
  const playable = playableText(Math.max(0, micro + Math.min(0, balanceMicro)), prices);
  return [`到账 ${formatBeans(micro)}`, playable].filter(Boolean).join('，');
}

/** The kind gives the sign, whichever way the service writes the amount. */
export function entryRecord({ at, kind, amountMicro }: WalletEntry, index: number): MoneyRecord {
  const amount = `${kind === 'TOPUP' ? '+' : '−'}${formatBeansPrecise(Math.abs(amountMicro))}`;
  return { id: String(index), title: ENTRY_NAMES[kind], detail: minuteText(at), amount };
}
