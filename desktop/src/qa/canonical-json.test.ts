/*
 * Pins the exact text of `canonicalJson`, because a changed character would change the digests
 * built on it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { canonicalJson } from './canonical-json.ts';

/**
 * Keys compare as text, so "10" comes before "9" and "Z" before "z".
 */
const cases: [unknown, string][] = [
  [{ b: 1, a: [{ z: null, Z: true }], 10: 0, 9: 0 }, '{"10":0,"9":0,"a":[{"Z":true,"z":null}],"b":1}'],
  [{ kept: '', dropped: undefined }, '{"kept":""}'],
  [[-0, 1e21, 1e-7, 0.1], '[0,1e+21,1e-7,0.1]'],
  ['汀/"\n\u0001\ud800', String.raw`"汀/\"\n\u0001\ud800"`],
];
for (const [value, text] of cases) test(`writes ${text}`, () => assert.equal(canonicalJson(value), text));

test('refuses a number that JSON cannot hold', () =>
  assert.throws(() => canonicalJson({ a: [Number.NaN] }), { message: '规范化 JSON 不接受非有限数字' }));
