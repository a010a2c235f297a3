/*
 * Runs each row of a table through `isTranslation` as a test of its own: a number or a Japanese
 * spelling may pass, while sizes, prices and placeholders must not.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isTranslation } from './translation-rules.ts';

const cases: [boolean, string, string, string][] = [
  [true, '618', '618 Sale', 'en'],
  [true, '价格', '価格', 'ja'],
  [false, '均码', '约96cm', 'en'],
  [false, 'M', '96cm', 'en'],
  [false, '杯', '$5.9', 'en'],
  [false, '杯', '暂无', 'ja'],
  [false, '杯', '59元', 'yue'],
];
for (const [expected, term, text, language] of cases)
  test(`'${text}' ${expected ? 'translates' : 'does not translate'} '${term}' (${language})`, () =>
    assert.equal(isTranslation([term, text], language), expected));
