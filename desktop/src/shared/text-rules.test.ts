/*
 * Runs each input through three differently configured rule sets and compares the three outcomes
 * side by side. An outcome is either the returned text or the message of the error, so one table
 * covers both.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { errorMessage } from './errors.ts';
import { createTextRules, type TextRule } from './text-rules.ts';

const forbidden = { test: (text: string) => /\p{C}/u.test(text), ending: '不能包含控制字符' };
/**
 * The order matters: the outcomes in each row of `cases` follow it.
 */
const columns = [
  createTextRules({ normalize: 'fold', countsAsEmpty: 'blank-or-non-text' }),
  createTextRules({ normalize: 'trim', countsAsEmpty: 'blank' }),
  createTextRules({ normalize: 'fold', countsAsEmpty: 'nothing-else', forbidden }),
];

function outcome(rule: TextRule, value: unknown): string {
  try {
    return rule(value, '名称', 4);
  } catch (error) {
    return errorMessage(error);
  }
}

const [EMPTY, TOO_LONG] = ['名称不能为空', '名称不能超过 4 个字符'];
/**
 * The maximum is 4 code units. `a    b` has 6, so `trim` refuses it, while `fold` first shortens
 * it to 3. Two emoji and a NUL make 5, and the length is checked before `forbidden`, so even the
 * third column reports the length.
 */
const cases = [
  ['requiredText', ' Ａ\n b　', ['A b', 'Ａ\n b', 'A b']],
  ['requiredText', 'a    b', ['a b', TOO_LONG, 'a b']],
  ['requiredText', 'น้ำ', ['น้ำ', 'น้ำ', 'น้ำ']],
  ['requiredText', 'ນ້ຳ', ['ນ້ຳ', 'ນ້ຳ', 'ນ້ຳ']],
  ['requiredText', '６½2º', ['6½2º', '６½2º', '6½2º']],
  ['requiredText', '19⁹⁰', ['19⁹⁰', '19⁹⁰', '19⁹⁰']],
  ['requiredText', 'Ａ™º№', ['A™º№', 'Ａ™º№', 'A™º№']],
  ['requiredText', 'L´Ｏ', ['L´O', 'L´Ｏ', 'L´O']],
  ['requiredText', '　', [EMPTY, EMPTY, EMPTY]],
  ['requiredText', 7, [EMPTY, EMPTY, EMPTY]],
  ['requiredText', 'a\0', ['a\0', 'a\0', '名称不能包含控制字符']],
  ['optionalText', null, ['', '', '']],
  ['optionalText', '', ['', '', '']],
  ['optionalText', '  ', ['', '', EMPTY]],
  ['optionalText', 0, ['', '名称必须是文本', EMPTY]],
  ['optionalText', '😀😀\0', [TOO_LONG, TOO_LONG, TOO_LONG]],
] as const;
for (const [rule, value, outcomes] of cases)
  test(`${rule} of ${JSON.stringify(value)}`, () =>
    assert.deepEqual(
      columns.map((rules) => outcome(rules[rule], value)),
      outcomes,
    ));
