/*
 * Feeds hex-coded bytes to `decodeStrictUtf8` and expects the exact text, with a byte order mark
 * kept, or undefined where the bytes are not whole, valid UTF-8.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { decodeStrictUtf8 } from './utf8.ts';

const cases = [
  ['GBK', 'd5e6cbbf', undefined],
  ['a cut-off character', 'e79c9fe4b8', undefined],
  ['UTF-16', 'fffe1f77', undefined],
  ['UTF-8', 'e79c9fe4b89d', '真丝'],
  ['UTF-8 with a byte order mark', 'efbbbfe79c9f', '\uFEFF真'],
] as const;
for (const [name, hex, text] of cases)
  test(`${name} is ${text ? 'read' : 'refused'}`, () => assert.equal(decodeStrictUtf8(Buffer.from(hex, 'hex')), text));
