/*
 * Checks the number readers against tables that pair a text with the exact result expected. One
 * helper turns each table into a single test and also takes a list of texts for which the reader
 * must give null. The tables go from digits and number words to whole phrases and rates. For the
 * last two, the fact is first flattened to a short string, so that one comparison covers the
 * number and its unit or kind.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { canonicalNumber, parseChineseInteger, parseEnglishNumber } from './number-words.ts';
import { extractDeterministicRateFact } from './rate.ts';
import { extractDeterministicColloquialCardinal } from './spoken-cardinal.ts';

function readsAs(what: string, read: (text: string) => unknown, cases: object, unreadable: string[] = []) {
  test(`reads ${what}`, () => {
    // Many cases share one test, so the text itself serves as the failure message.
    for (const [text, expected] of Object.entries(cases)) assert.equal(read(text), expected, text);
    for (const text of unreadable) assert.equal(read(text), null, text);
  });
}

// Zeros without value and the sign of a zero must go, so that equal amounts become equal strings.
readsAs('digits', canonicalNumber, { '10,000': '10000', '+5': '5', '007': '7', '-3.50': '-3.5', '-0.0': '0' });

// 二零二五 is read digit by digit. 一百五 is common speech for 150 but could be taken for 105, so null is
// expected.
readsAs(
  'Chinese numerals',
  parseChineseInteger,
  { 十: 10, 十五: 15, 两百: 200, 一百零五: 105, 一千零一十: 1010, 九千九百九十九: 9999, 二零二五: 2025, 零零七: 7 },
  ['十十', '零十', '一万', '一百五', '三千二', '一二三四五', ''],
);

readsAs(
  'English number words',
  parseEnglishNumber,
  {
    'Twenty-five': '25',
    'one hundred and five': '105',
    'two thousand three hundred': '2300',
    'two point five': '2.5',
    'one point zero': '1',
  },
  [
    'twelve hundred',
    'a hundred',
    'point five',
    'two point',
    'two point twelve',
    'one and',
    'one and and two',
    'one point one point one',
    'one thousand one thousand',
  ],
);

readsAs(
  'one spoken quantity or price',
  (text) => {
    const { fact } = extractDeterministicColloquialCardinal(text);
    // A missing fact stays null, as the second list needs. Without a unit, `trim` removes the gap:
    // 一件套子 gives "1".
    return fact && `${fact.number} ${fact.unit ?? ''}`.trim();
  },
  {
    三十块五: '30.5 currency-cny',
    两块钱: '2 currency-cny',
    五千克: '5000 g',
    三件装: '3 piece',
    '两套装。': '2 set',
    四件套: '4 set',
    一件衣服: '1 piece',
    一件套子: '1',
    价格是三十九: '39',
    '三十。': '30',
    'a dress': '1',
    'three-piece set': '3 set',
    'twenty five dollars': '25 currency-usd',
    'one box': '1 box',
    'two pieces, this one': '2 piece',
    'The price is twenty': '20',
    'Twelve!': '12',
  },
  [
    '三块五十',
    '零件',
    '第三件装',
    '一百五',
    '三件，两双',
    '三件 5',
    '三件半价',
    'a shoes',
    'an hour',
    'a unicorn',
    'two l',
    'two us dollars',
    'two boxes in three colors',
  ],
);

readsAs(
  'one exact rate',
  (text) => {
    const { fact, signalDetected } = extractDeterministicRateFact(text);
    if (fact) return `${fact.kind} ${fact.number}${fact.textual ? ' in words' : ''}`;
    // "Doubtful" means that rate wording was seen but gave no fact; null means that none was seen.
    // A bare "5%" gives null, because the forms here look for words and not for the sign.
    return signalDetected ? 'doubtful' : null;
  },
  {
    百分之五: 'percentage 5 in words',
    两倍: 'multiplier 2 in words',
    '1.5 倍': 'multiplier 1.5',
    '5 per cent': 'percentage 5',
    '3 times a day': 'multiplier 3',
    百分之三十: 'doubtful',
    二十倍: 'doubtful',
    大约两倍: 'doubtful',
    '两倍，三倍': 'doubtful',
    '1.2.3倍': 'doubtful',
    'up to two times': 'doubtful',
    'twenty-five percent': 'doubtful',
    'a hundred times': 'doubtful',
    'this one, 2 times': 'doubtful',
  },
  ['加倍', 'many times', '5%'],
);
