/*
 * Checks the way from typed yuan to micro-units and back to text, including the largest and
 * smallest amounts that fit nine digits and six decimals.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { fenText, microOfYuan, yuanDigits } from './amounts.ts';

const typed = [
  ['19.99', 2, 19_990_000],
  ['1.005', 6, 1_005_000],
  [' 0.01 ', 2, 10_000],
  ['１２。５', 2, 12_500_000],
  ['0.000001', 6, 1],
  ['999999999.999999', 6, 999_999_999_999_999],
  ['0.001', 2, null],
  ['1.0000001', 6, null],
  ['1000000000', 2, null],
  ...['', '0', '0.00', '-1', '+1', '1 000', '1,000', '1e3', '10²', '1.', '.5', '1.2.3'].map(
    (text) => [text, 2, null] as const,
  ),
] as const;
for (const [text, decimals, micro] of typed)
  test(`"${text}" with ${decimals} decimals is ${micro ?? 'refused'}`, () =>
    assert.equal(microOfYuan(text, decimals), micro));

test('an amount is shown to the fen, and further only where it has more', () => {
  // At most four trailing zeros are cut: 100_000 has the fraction "100000" and keeps "10", while
  // 12_345_600 keeps "3456".
  assert.deepEqual([0, 1, 100_000, 12_345_600].map(yuanDigits), ['0.00', '0.000001', '0.10', '12.3456']);
  assert.equal(fenText(99_900), '¥999.00');
});
