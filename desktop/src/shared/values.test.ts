/*
 * Calls `roundedBetween` with the bounds 1 and 100 and the fallback 80: "7.5" rounds to 8, and -3
 * rises to 1.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { roundedBetween } from './values.ts';

const cases = [
  [undefined, 80],
  [0, 80],
  ['many', 80],
  [{ toString: 1 }, 80],
  ['7.5', 8],
  [-3, 1],
  [1e9, 100],
] as const;
for (const [value, limit] of cases)
  test(`a limit of ${JSON.stringify(value)} becomes ${limit}`, () =>
    assert.equal(roundedBetween(value, 1, 100, 80), limit));
