/*
 * Pins the two ways into the list of questions: reading keeps what it can and drops the rest,
 * while saving refuses the whole list as soon as one entry would be lost.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sanitizeFaqEntries, validateFaqEntries } from './faq-store.ts';

const ENTRY = { question: '多久发货？', answer: '两天内。' };
const copies = (count: number) => Array.from({ length: count }, () => ENTRY);

// In the last case the damaged entry goes before the cut: 32 are stored, 31 can be read, 30 are
// kept.
for (const [what, stored, kept] of [
  ['no list', { 0: ENTRY }, []],
  ['entries of other kinds', [null, 'text', { question: 1, answer: '一' }, ENTRY], [ENTRY]],
  ['blanks and foreign fields', [{ question: ' 多久发货？\n', answer: ' 两天内。', id: 7 }], [ENTRY]],
  ['a long list after a damaged entry', [{}, ...copies(31)], copies(30)],
] as const)
  test(`reading the stored questions copes with ${what}`, () => assert.deepEqual(sanitizeFaqEntries(stored), kept));

test('a list that is exactly at its limits is saved', () => {
  // With its two spaces the question has 32 characters, but the limit counts the 30 after
  // trimming.
  const longest = { question: ` ${'问'.repeat(30)} `, answer: '答'.repeat(300) };
  assert.equal(validateFaqEntries([longest, ...copies(29)]).length, 30);
});

for (const [what, entries] of [
  ['31 entries', copies(31)],
  ['a question of 31 characters', [{ ...ENTRY, question: '问'.repeat(31) }]],
  ['an answer of 301 characters', [{ ...ENTRY, answer: '答'.repeat(301) }]],
  ['a blank answer', [{ ...ENTRY, answer: ' ' }]],
] as const)
  test(`saving refuses ${what}`, () => assert.throws(() => validateFaqEntries(entries), /常见问答最多 30 条/));
