// Amounts of micro-units as beans. An amount may be a decimal text of 30 digits, so all of it is done in `BigInt`.

type Amount = number | bigint | string;

const MICRO_PER_BEAN = 10_000n;
const MICRO_PER_HUNDREDTH = 100n;

export function formatGrouped(whole: Amount): string {
  return BigInt(whole).toLocaleString('en-US');
}

/** Whole beans, never rounded up. */
export function formatBeans(micro: Amount | null | undefined): string {
  if (micro == null) return '待核对';
  const amount = BigInt(micro);
  return amount > 0n && amount < MICRO_PER_BEAN ? '不足 1 豆' : `${formatGrouped(amount / MICRO_PER_BEAN)} 豆`;
}

/** Rounded to hundredths of a bean, without trailing zeros. */
export function formatBeansPrecise(micro: Amount): string {
  const amount = BigInt(micro);
  const [sign, magnitude] = amount < 0n ? ['−', -amount] : ['', amount];
  if (magnitude > 0n && magnitude < MICRO_PER_HUNDREDTH) return `${sign}不足 0.01 豆`;
  const hundredths = (magnitude + MICRO_PER_HUNDREDTH / 2n) / MICRO_PER_HUNDREDTH;
  const fraction = `.${String(hundredths % 100n).padStart(2, '0')}`.replace(/\.?0*$/, '');
  return `${sign}${formatGrouped(hundredths / 100n)}${fraction} 豆`;
}
