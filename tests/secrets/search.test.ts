/*
 * Hides three secrets, one in ASCII, one in Chinese and one of digits, in each of the listed
 * encodings and expects the finder to hit. The same text with its third character changed to #
 * must give undefined, so a mere fragment is no hit. The last test covers digits that stand in
 * longer numbers by chance.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { finderOf } from './search.ts';

const base64After = (before: string) => (text: string) => Buffer.from(before + text).toString('base64');
/**
 * The hex digits are upper case, unlike the lower-case escapes the finder builds, so this hit
 * needs its disregard of case.
 */
const asciiJson = (text: string) =>
  JSON.stringify(text).replaceAll(/[^ -~]/g, (unit) => `\\u${unit.charCodeAt(0).toString(16).toUpperCase()}`);

const encodings: Record<string, (text: string) => string | Buffer> = {
  'UTF-8': (text) => text,
  'upper case': (text) => text.toUpperCase(),
  'UTF-16': (text) => Buffer.from(text, 'utf16le'),
  'big-endian UTF-16': (text) => Buffer.from(text, 'utf16le').swap16(),
  Base64: base64After(''),
  'Base64, one byte later': base64After('a'),
  'Base64, two bytes later': base64After('ab'),
  'Base64 for addresses': (text) => Buffer.from(text).toString('base64url'),
  hex: (text) => Buffer.from(text).toString('hex'),
  'a buffer in JSON': (text) => JSON.stringify(Buffer.from(text)),
  'a query': (text) => String(new URLSearchParams({ text })),
  JSON: asciiJson,
  'JSON in JSON': (text) => JSON.stringify(asciiJson(text)),
};
for (const [name, encode] of Object.entries(encodings))
  test(`a secret is found in ${name}, and a similar text is not`, () => {
    for (const secret of ['key+7c1f/5b9e', '紫砚鹭汀', '246810']) {
      const find = finderOf(secret);
      assert.ok(find(Buffer.from(encode(`[${secret}]`))), secret);
      assert.equal(find(Buffer.from(encode(`[${secret.slice(0, 2)}#${secret.slice(3)}]`))), undefined, secret);
    }
  });

// A digit stands before the first, a dot before the second, and a hex letter after the third.
test('the digits of a code inside a longer number or a digest are no hit', () =>
  assert.equal(finderOf('246810')(Buffer.from('1798246810 0.246810 246810ab')), undefined));
