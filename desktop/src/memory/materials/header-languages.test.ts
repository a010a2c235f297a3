/*
 * Runs column headings through headerLanguage and expects for each the language code of its row,
 * or undefined where a heading names no language or more than one. Each row of the table becomes
 * one test.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { headerLanguage } from './header-languages.ts';

const headings: [string | undefined, string][] = [
  ['zh', '中文 | 中 文 | 原文（中文） | 中文词汇 | *中文名称 | 中文品名 Chinese name | 🇨🇳 中文 | 中文名称❤️'],
  ['en', '英文 | 英 文 名 称 | 译文（英文） | 英文（美国） | 美式英语 | 英文译法'],
  ['vi', '🇻🇳越南语 | 越南语 (Tiếng Việt) | 越南语 Tiếng Việt | Tiếng Việt 译名'],
  ['id', '印尼语（Bahasa Indonesia） | Indonesian / Bahasa Indonesia | Bahasa Indonesia name'],
  ['nb', 'Norwegian Bokmål | Norwegian Bokmål名称'],
  ['ms', '马来语 (Bahasa Melayu)'],
  ['th', '泰语 (ภาษาไทย)'],
  ['fil', '菲律宾语（Tagalog）'],
  ['pt', '葡萄牙语（巴西） | 巴西葡语'],
  ['es', '西班牙语（墨西哥）'],
  [
    undefined,
    '原文 | 巴西 | 中文 / 英文 | 中文 英文 | 英文说明书 | 包装（英文） | 英文价格 | 中文（繁体） | Indonesia',
  ],
];
for (const [language, names] of headings)
  test(`the column names of ${language ?? 'no language'}`, () => {
    // A heading may hold a slash but never " | ", which separates the samples; the last argument
    // names the failing one.
    for (const name of names.split(' | ')) assert.equal(headerLanguage(name), language, name);
  });
