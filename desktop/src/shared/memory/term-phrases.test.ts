/*
 * Pins how pairs are keyed, merged and measured before a session hands them over. Every case calls
 * the pure functions directly, so none depends on another.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mergeTermPhrases, phraseMapBytes, termPhraseKey } from './term-phrases.ts';

test('width, case and spacing do not make another term', () => {
  assert.equal(termPhraseKey('　ＳＫ-II \n 精华 '), 'sk-ii 精华');
  assert.equal(termPhraseKey(618), '');
});

// Compared as JSON because `deepEqual` ignores key order: "foo" must keep the first place while
// taking the later text.
test('a later pair takes the place of the earlier one for the same term', () => {
  const merged = mergeTermPhrases({ ' Foo ': 'first', 真丝: 'silk' }, { 羊绒: 'cashmere', 'foo ': ' second ' });
  assert.equal(JSON.stringify(merged), '{"foo":"second","真丝":"silk","羊绒":"cashmere"}');
});

test('a retyped fraction takes the place of the one that an earlier version has stored', () => {
  assert.deepEqual(mergeTermPhrases({ '61⁄2码': 'size 61⁄2' }, { '6½码': 'size 6½' }), { '6½码': 'size 6½' });
});

test('what is no map or no pair is skipped, and replaces nothing', () => {
  const merged = mergeTermPhrases(undefined, ['a'], 'b', { 真丝: 'silk' }, { 真丝: ' ', ' ': 'blank', 棉: 1 });
  assert.deepEqual(merged, { 真丝: 'silk' });
});

test('a term named __proto__ is kept', () => {
  const json = '{"__proto__":"prototype"}';
  assert.equal(JSON.stringify(mergeTermPhrases(JSON.parse(json))), json);
});

// {"丝":"\""} is 2 braces, 5 bytes for the quoted key, 1 colon and 4 for the escaped value: 12.
test('the size counts bytes and escapes', () => assert.equal(phraseMapBytes({ 丝: '"' }), 12));
