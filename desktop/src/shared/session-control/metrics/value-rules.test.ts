/*
 * Feeds one table of inputs to the rules gathered in `rules` and registers a test for each row.
 * The strict `equal` compares with `Object.is`, so it tells -0 from 0 and null from undefined.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  safeCount,
  safeDbfs,
  safeDiagnosticCode,
  safeMilliseconds,
  safeModelIdentifier,
  safeTimestamp,
} from './value-rules.ts';

const rules = { safeCount, safeDbfs, safeDiagnosticCode, safeMilliseconds, safeModelIdentifier, safeTimestamp };

/**
 * The rows sit at the edges of each rule. `Math.round` takes halves upwards, so -45.675 becomes
 * -45.67 and not -45.68, while -0.001 would end as -0 without the rule's last step.
 */
const cases: [rule: keyof typeof rules, value: unknown, result: unknown][] = [
  ['safeCount', 1_000_000_001, null],
  ['safeCount', '3', null],
  ['safeMilliseconds', 2.5, 3],
  ['safeMilliseconds', 604_800_001, null],
  ['safeMilliseconds', Number.NaN, null],
  ['safeDbfs', -45.675, -45.67],
  ['safeDbfs', -45.678, -45.68],
  ['safeDbfs', -0.001, 0],
  ['safeDiagnosticCode', ' too-many-tokens ', 'too-many-tokens'],
  ['safeDiagnosticCode', 'provider-token-expired', null],
  ['safeDiagnosticCode', 'SK-0123', null],
  ['safeModelIdentifier', 'x'.repeat(160), 'x'.repeat(160)],
  ['safeModelIdentifier', 'x'.repeat(161), null],
  ['safeModelIdentifier', ' model', null],
  ['safeTimestamp', '2026-12-01T16:00:00+08:00', '2026-12-01T08:00:00.000Z'],
  ['safeTimestamp', 0, '1970-01-01T00:00:00.000Z'],
  ['safeTimestamp', 'room 1', null],
  ['safeTimestamp', '2026-13-01T00:00:00Z', null],
  ['safeTimestamp', 1e20, null],
];
// Titles are cut to 30 characters because the model identifiers run to 161.
for (const [rule, value, result] of cases)
  test(`${rule} of ${String(value).slice(0, 30)} is ${String(result).slice(0, 30)}`, () =>
    assert.equal(rules[rule](value), result));
