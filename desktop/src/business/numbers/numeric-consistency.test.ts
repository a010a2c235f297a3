import assert from 'node:assert/strict';
import { test } from 'node:test';
import { checkNumericConsistency } from './numeric-consistency.ts';

const UNSUPPORTED = 'review unsupported-numeric-expression';

const cases: [source: string, translation: string, verdict: string, language?: string][] = [
  ['两件', 'two pieces', 'passed'],
  ['三十块五', '30.5 yuan', 'passed'],
  ['百分之五', '5%', 'passed'],
  ['３０％', '30 percent', 'passed'],
  ['5 个尺码', '5 sizes', 'passed'],
  ['每盒 20 美元', '20 US dollars per box', 'passed'],
  ['价格是 29.9 元', 'The price is ¥29.9', 'failed currency-symbols-mismatch'],
  ['A款 29 元，B款 39 元', 'Model A is 39 yuan, model B is 29 yuan', 'failed entity-number-bindings-mismatch'],
  ['500 毫升', '500 liters, in USD', 'failed units-mismatch'],
  ['今天 99 元', '99 yuan today', 'failed units-mismatch'],
  ['99 元', '199 yuan', 'failed numbers-mismatch'],
  ['29-39 元', '29 to 39 yuan', 'failed numbers-mismatch'],
  ['X-100', 'X100', 'failed numbers-mismatch'],
  ['型号 X100', 'the Y100', 'failed model-identifiers-mismatch'],
  ['两倍', '2%', 'failed percentages-mismatch multipliers-mismatch'],
  ['原价 199 元，现价 99 元', 'Now 99 yuan, was 199 yuan', 'review numeric-order-changed'],
  ['第二件半价', 'The second one is half price', UNSUPPORTED],
  ['晚上八点开始', 'It starts at 8', UNSUPPORTED],
  ['有 3 种', 'buy two, in 3 kinds', UNSUPPORTED],
  ['99', '199 rmb', UNSUPPORTED],
  ['29.9', '29,9', UNSUPPORTED],
  ['5', '٥', UNSUPPORTED],
  ['5 公斤', '5kg', UNSUPPORTED],
  ['5 公斤', '5 Kilo', UNSUPPORTED, ' EN '],
  ['5 公斤', '5 Kilo', 'review target-unit-language-unsupported', 'de'],
  ['5 公斤', 'Kilo: 5', UNSUPPORTED, 'de'],
  ['5 元', '5 Euro', UNSUPPORTED, 'de'],
  ['有零件', 'OK', 'review no-verifiable-number'],
];
for (const [source, translation, verdict, language] of cases)
  test(`${source} / ${translation}: ${verdict}`, () => {
    const { status, reasons } = checkNumericConsistency(source, translation, language);
    assert.equal([status, ...reasons.map(({ code }) => code)].join(' '), verdict);
  });
