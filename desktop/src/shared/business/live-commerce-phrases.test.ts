/*
 * Checks which built-in pairs follow a seller's own and what holds them back: a term already
 * taken, the switch, another language, or the limits on count and bytes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MAX_PHRASE_BYTES, phraseMapBytes, type PhraseMap } from '../memory/term-phrases.ts';
import { withLiveCommercePhrases } from './live-commerce-phrases.ts';

const english = { targetLanguage: 'EN' };
/**
 * Dropping the first keys works only while every given term survives the merge and stays in front.
 */
const added = (given: PhraseMap) =>
  Object.keys(withLiveCommercePhrases(given, english)).slice(Object.keys(given).length);

test("the built-in pairs follow the seller's own, which win", () => {
  // The space is trimmed from the key, so this pair still displaces the built-in one.
  const given = { 真丝: 'silk', ' 家人们': 'Family' };
  assert.deepEqual(added(given), ['宝宝们', '宝子们', '姐妹们', '拍一发一', '小黄车']);
  assert.equal(withLiveCommercePhrases(given, english)['家人们'], 'Family');
});

// Only the bare code matches, so `en-US` adds nothing, yet the given pair is still trimmed.
for (const options of [{ ...english, enabled: false }, { targetLanguage: 'en-US' }, { targetLanguage: 'ja' }, {}])
  test(`nothing is added with ${JSON.stringify(options)}`, () =>
    assert.deepEqual(withLiveCommercePhrases({ 真丝: ' silk ' }, options), { 真丝: 'silk' }));

test('the hundredth pair is the last', () => {
  const given = Object.fromEntries(Array.from({ length: 98 }, (_, index) => [`词${index}`, 'word']));
  assert.deepEqual(added(given), ['家人们', '宝宝们']);
});

test('the first pair that is too large ends the list, although a later one would fit', () => {
  // 40 bytes too many for all six: room for the short sixth pair, but not for the long fifth.
  const sizeWithAll = phraseMapBytes(withLiveCommercePhrases({ 长: 'x' }, english));
  // `sizeWithAll` already counts one `x`, so 41 beyond the free room makes 40 too many.
  assert.deepEqual(added({ 长: 'x'.repeat(MAX_PHRASE_BYTES - sizeWithAll + 41) }), [
    '家人们',
    '宝宝们',
    '宝子们',
    '姐妹们',
  ]);
});
