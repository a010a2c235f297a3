/*
 * Checks how money is put into words: micro-units as beans, a top-up as streaming minutes, the
 * newest wallet entries, and the low-balance reminders. Each table row pairs an input with the
 * exact text or value expected.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { WALLET_REMINDERS } from '../../messages/known-messages.ts';
import { formatBeans, formatBeansPrecise } from './bean-format.ts';
import { createWalletReminder } from './wallet-reminder.ts';
import { newestEntries, worthText } from './wallet/wallet-view.ts';

/**
 * 99_950 shows the difference: whole beans are cut to 9, but (99_950 + 50) / 100 gives 1000
 * hundredths, which is 10. The last row is beyond what a number holds exactly, so it is passed as
 * text.
 */
const amounts = [
  [0, '0 豆', '0 豆'],
  [99, '不足 1 豆', '不足 0.01 豆'],
  [-99, '0 豆', '−不足 0.01 豆'],
  [650, '不足 1 豆', '0.07 豆'],
  [15_000, '1 豆', '1.5 豆'],
  [99_950, '9 豆', '10 豆'],
  [-12_345_678, '-1,234 豆', '−1,234.57 豆'],
  ['90071992547409930100', '9,007,199,254,740,993 豆', '9,007,199,254,740,993.01 豆'],
] as const;
for (const [micro, whole, precise] of amounts)
  test(`${micro} micro-units read as ${whole}, or ${precise}`, () => {
    assert.equal(formatBeans(micro), whole);
    assert.equal(formatBeansPrecise(micro), precise);
  });

const PRICES = ['audio_input_token', 'text_output_token', 'audio_output_token'].map((item) => ({
  item,
  price: { numerator: 100, denominator: 1 },
}));
/**
 * A debt is paid off first: 1,000 beans on a balance of −500 leave 500, which halves the minutes.
 * A positive balance adds none.
 */
const worths = [
  [10_000_000, 90_000_000, '到账 1,000 豆，约可直播 61～78 分钟'],
  [10_000_000, -5_000_000, '到账 1,000 豆，约可直播 30～39 分钟'],
  [10_000_000, -20_000_000, '到账 1,000 豆，余额不足以开播'],
] as const;
for (const [micro, balance, text] of worths)
  test(`a top-up with a balance of ${balance} is worth: ${text}`, () =>
    assert.equal(worthText(micro, balance, PRICES), text));

test('an unknown balance is not shown as zero', () => assert.equal(formatBeans(null), '待核对'));

test('only the newest entries are drawn, in whichever order they come', () => {
  // One for each report of a month of sales.
  const entries = Array.from({ length: 9000 }, (_, report) => ({
    at: new Date(report * 15_000).toISOString(),
    kind: 'USAGE' as const,
    amountMicro: report,
  }));
  const drawn = newestEntries(entries).map(({ amountMicro }) => amountMicro);
  assert.deepEqual([drawn[0], drawn.length], [8999, 200]);
});

const { tenMinutes, fiveMinutes, grace } = WALLET_REMINDERS;
/**
 * 601 is still too early and 600 is not. A balance that starts at 200 skips the ten-minute
 * reminder, and 500 afterwards does not bring it back.
 */
const sessions = [
  [
    [null, 601, 600, 599, 300, 9000, 10, 'grace', 'grace'],
    [null, null, tenMinutes, null, fiveMinutes, null, null, grace, null],
  ],
  [
    [200, 500],
    [fiveMinutes, null],
  ],
  [
    ['grace', 500],
    [grace, tenMinutes],
  ],
] as const;
for (const [balances, reminders] of sessions)
  test(`each reminder comes once for ${JSON.stringify(balances)}`, () => {
    const reminder = createWalletReminder();
    // One reminder object serves the whole row, because it must remember what it has already
    // given.
    const given = balances.map((left) =>
      reminder.next({ graceActive: left === 'grace', estimatedRemainingSeconds: left === 'grace' ? 0 : left }),
    );
    assert.deepEqual(given, reminders);
  });
