/*
 * Runs one test for each pair: digits with four to seven digits after them become stars, and the
 * separators stay in place.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { maskedPhone } from './masked-phone.ts';

for (const [phone, shown] of [
  ['13812345678', '138****5678'],
  ['138 1234 5678', '138 **** 5678'],
  ['+86 138-1234-5678', '+86 138-****-5678'],
  ['13812 345678', '138** **5678'],
  ['', ''],
] as const)
  test(`the number "${phone}" is shown as "${shown}"`, () => assert.equal(maskedPhone(phone), shown));
