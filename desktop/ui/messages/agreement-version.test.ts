/*
 * Checks which versions the label repeats and which get the general wording.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { agreementVersionLabel } from './agreement-version.ts';

/**
 * The one-digit month is refused, though the label itself drops leading zeros.
 */
const cases = [
  ['V1.2', '版本 V1.2'],
  ['2026-10-08', '2026 年 10 月 8 日版'],
  ['2026-02-30', '当前生效版本'],
  ['2026-13-01', '当前生效版本'],
  ['2026-1-08', '当前生效版本'],
  [null, '当前生效版本'],
] as const;
for (const [version, label] of cases)
  test(`labels ${version}`, () => assert.equal(agreementVersionLabel(version), label));
