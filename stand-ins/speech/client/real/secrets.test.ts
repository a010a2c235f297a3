/*
 * Quotes one key in ten spellings, whole or in part, and checks that `[REDACTED]` takes the place
 * of each while the parentheses around it stay. Harmless text must come back unchanged.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createConcealer } from './secrets.ts';

/**
 * Without `/`, `+` and `=`, `encodeURIComponent` would return the key unchanged.
 */
const KEY = 'sk-0123456789abcdef/+XYZ=';
/**
 * An absent key is skipped.
 */
const conceal = createConcealer([undefined, KEY]);
const base64 = (text: string) => Buffer.from(text).toString('base64');

const quotations = {
  'as it stands': KEY,
  'in a URL': encodeURIComponent(KEY),
  'in a URL within another one': encodeURIComponent(encodeURIComponent(KEY)),
  'in JSON': KEY.replaceAll('/', '\\/').replace('+', '\\u002B'),
  'in JSON within JSON': KEY.replaceAll('/', '\\\\\\/').replace('+', '\\\\u002b'),
  'in Base64': base64(KEY),
  'in Base64, after one letter': base64(`:${KEY}`),
  'in Base64, after a word': base64(`Bearer ${KEY}`),
  'cut off': KEY.slice(0, 12),
  'only its end': KEY.slice(-8),
};
for (const [name, quotation] of Object.entries(quotations))
  test(`finds a key ${name}`, () => assert.match(conceal(`(${quotation})`), /^\(\w{0,10}\[REDACTED\]\w{0,4}=?\)$/));

test('leaves other text as it is', () => {
  const text = 'C:\\u0041 100% of "sk-012…" in 欢迎\\n 🎉 %2F';
  assert.equal(conceal(text), text);
});
