/*
 * Checks the price arithmetic from token prices to the text that a member reads. One price list,
 * `items`, serves the minute rates and the balances, so a change to it or to the token rates
 * shifts the expected values of both.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { beansPerThousand, perMinuteBeans, playableText } from './bean-pricing.ts';

const itemsAt = (input: number, text: number, audio: number, denominator = 1) =>
  Object.entries({ audio_input_token: input, text_output_token: text, audio_output_token: audio }).map(
    ([item, numerator]) => ({ item, price: { numerator, denominator } }),
  );

// A minute costs 19,920 in silence, 129,792 typically and 176,880 without a pause.
const items = itemsAt(40, 100, 160);

test('a minute in beans', () => assert.deepEqual(perMinuteBeans(items), { silence: 2, typical: 13, continuous: 18 }));

test('no rates from an unsound price list', () => {
  // In turn: the input price is missing, a price is negative, a denominator is zero, a numerator
  // is not a number. One bad item voids all three rates.
  for (const unsound of [items.slice(1), itemsAt(-1, 1, 1), itemsAt(1, 1, 1, 0), itemsAt(Number.NaN, 1, 1)])
    assert.equal(perMinuteBeans(unsound), null);
});

test('a thousand tokens in beans', () => {
  const prices = [
    [40, 1],
    [25, 1],
    [10, 3],
    [1, 0],
  ] as const;
  const texts = prices.map(([numerator, denominator]) => beansPerThousand({ numerator, denominator }));
  assert.deepEqual(texts, ['4', '2.5', '0.33', '']);
});

/**
 * The last two balances lie on either side of 120 × 129,792 = 15,575,040, where the text changes
 * from minutes to hours. There, 88 minutes become 1.4 hours, rounded down to a tenth. At 200,000
 * both ends round down to 1, so one number is shown.
 */
const balances = [
  [null, ''],
  [-1, ''],
  [0, '余额不足以开播'],
  [200_000, '约可直播 1 分钟'],
  [15_575_039, '约可直播 88～119 分钟'],
  [15_575_041, '约可直播 1.4～2 小时'],
] as const;
for (const [micro, text] of balances)
  test(`a balance of ${micro} reads "${text}"`, () => assert.equal(playableText(micro, items), text));

// All rates are zero here, and dividing by them would give an infinite time.
test('a free route has no playing time', () => assert.equal(playableText(1, itemsAt(0, 0, 0)), ''));
