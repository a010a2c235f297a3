// How top-ups and the wallet's entries are worded.
import type { TopupOrder, WalletEntry } from '../../../../src/shared/membership/membership-money-types.ts';
import { minuteText } from '../../date-text.ts';
import { microText } from '../amounts.ts';
import { formatBeansPrecise } from '../bean-format.ts';
import type { MoneyRecord } from '../money-list.ts';

const ENTRY_NAMES: Readonly<Record<WalletEntry['kind'], string>> = { TOPUP: '充值', USAGE: '同传消费', REFUND: '退款' };

export const topupTitle = ({ amountMicro }: Pick<TopupOrder, 'amountMicro'>) => `充值 ${microText(amountMicro)}`;

/** The kind gives the sign, whichever way the service writes the amount. */
export function entryRecord({ at, kind, amountMicro }: WalletEntry, index: number): MoneyRecord {
  const amount = `${kind === 'TOPUP' ? '+' : '−'}${formatBeansPrecise(Math.abs(amountMicro))}`;
  return { id: String(index), title: ENTRY_NAMES[kind], detail: minuteText(at), amount };
}
