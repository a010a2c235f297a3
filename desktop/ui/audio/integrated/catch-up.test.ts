/*
 * Pins both catch-up speeds with values at and just past their thresholds.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { directCatchUpRate, sequentialCatchUpRate } from './catch-up.ts';

test('the speed rises in steps with the queued audio, up to 1.5', () => {
  const queuedMs = [0, 1500, 1501, 2800, 2801, 13_200, 13_201, 600_000];
  assert.deepEqual(queuedMs.map(directCatchUpRate), [1, 1, 1.05, 1.05, 1.1, 1.45, 1.5, 1.5]);
});

test('in sequence a speed is left later than it was taken', () => {
  let rate = 1;
  // Each result feeds the next call: 3000 ms still holds 1.3, while 2999 falls to 1.15.
  const rates = [1499, 1500, 3999, 4000, 3000, 2999, 501, 500].map((ms) => (rate = sequentialCatchUpRate(ms, rate)));
  assert.deepEqual(rates, [1, 1.15, 1.15, 1.3, 1.3, 1.15, 1.15, 1]);
});
