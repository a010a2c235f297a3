// How top-ups and the wallet's entries are worded.
import { playableText, type PriceItem } from '../../../../src/shared/membership/bean-pricing.ts';
import type { TopupOrder, WalletEntry } from '../../../../src/shared/membership/membership-money-types.ts';
import { minuteText } from '../../date-text.ts';
import { formatBeans, formatBeansPrecise } from '../bean-format.ts';
import type { MoneyRecord } from '../money-list.ts';

const MAX_ENTRIES = 200;

/** A known kind has its sign, whichever way the service writes the amount. */
const ENTRIES: Readonly<Record<WalletEntry['kind'], { name: string; sign?: 1 | -1 }>> = {
  TOPUP: { name: '充值', sign: 1 },
  USAGE: { name: '同传消费', sign: -1 },
  REFUND: { name: '退款', sign: -1 },
  OTHER: { name: '余额变动' },
};

/** In beans, because the order tells what is credited: with a bonus, that is more than the price. */
export const topupTitle = ({ amountMicro }: Pick<TopupOrder, 'amountMicro'>) => `充值 ${formatBeans(amountMicro)}`;

/** What a top-up is worth. It first pays the debt that a session's grace has left. */
export function worthText(micro: number, balanceMicro: number, prices: readonly PriceItem[]): string {
  const playable = playableText(Math.max(0, micro + Math.min(0, balanceMicro)), prices);
  return [`到账 ${formatBeans(micro)}`, playable].filter(Boolean).join('，');
}

/** The panel can be opened in mid-sale, and drawing thousands of rows would hold up the sound for seconds. */
export const newestEntries = (entries: readonly WalletEntry[]): WalletEntry[] =>
  entries.toSorted((one, other) => Date.parse(other.at) - Date.parse(one.at)).slice(0, MAX_ENTRIES);

export function entryRecord({ at, kind, amountMicro }: WalletEntry, index: number): MoneyRecord {
  const { name, sign } = ENTRIES[kind];
  const micro = sign ? sign * Math.abs(amountMicro) : amountMicro;
  const amount = `${micro > 0 ? '+' : ''}${formatBeansPrecise(micro)}`;
  return { id: String(index), title: name, detail: minuteText(at), amount };
}
