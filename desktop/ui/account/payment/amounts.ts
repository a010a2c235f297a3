// Amounts in yuan, as they are typed and shown. They are worked out from digits, never through a fraction.
import { MICRO_PER_FEN } from '../../../src/shared/membership/membership-money-types.ts';

const MICRO_DIGITS = 6;

/** Nine digits before the point keep every amount a safe integer. */
const TYPED_YUAN = /^(\d{1,9})(?:\.(\d+))?$/;

/** Returns null unless the text is an amount above zero with at most that many decimals. */
export function microOfYuan(typed: string, decimals: 2 | 6): number | null {
  // A Chinese input method types full-width digits, and "。" for the point.
  const text = typed
    .trim()
    .replace(/[０-９．]/g, (sign) => sign.normalize('NFKC'))
    .replace('。', '.');
  const [, yuan, fraction = ''] = TYPED_YUAN.exec(text) ?? [];
  if (yuan === undefined || fraction.length > decimals) return null;
  return Number(yuan + fraction.padEnd(MICRO_DIGITS, '0')) || null;
}

/** What `microOfYuan` takes, for an amount that it has refused. */
export const amountRule = (decimals: 2 | 6) => `请输入大于 0、小于 10 亿元的金额，最多保留 ${decimals} 位小数。`;

/** For an amount of zero or more: two decimals, and more only where it has them. */
export function yuanDigits(micro: number): string {
  const digits = String(micro).padStart(MICRO_DIGITS + 1, '0');
  return `${digits.slice(0, -MICRO_DIGITS)}.${digits.slice(-MICRO_DIGITS).replace(/0{1,4}$/, '')}`;
}

export const fenText = (fen: number) => `¥${yuanDigits(fen * MICRO_PER_FEN)}`;
