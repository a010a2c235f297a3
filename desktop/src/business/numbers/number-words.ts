// Reads a number, written in digits, Chinese numerals or English words, into one canonical text.
import { anyOf, pattern, wholeWords } from '../patterns.ts';

export const ARABIC_NUMBER = /[+-]?(?:\d{1,3}(?:,\d{3})+|\d+)(?:\.\d+)?/;

export const CHINESE_DIGIT = /[零〇一二两三四五六七八九]/;
export const SIMPLE_CHINESE_CARDINAL = /[零〇一二两三四五六七八九十]/;
export const CHINESE_NUMERAL_RUN = /[零〇一二两三四五六七八九十百千]+/;
export const WIDE_NUMERAL = /[零〇一二两三四五六七八九十百千万亿]/;

/** Each word has the value of its place, times the step. */
function valuesByPlace(words: string, first = 0, step = 1): [string, number][] {
  return words.split(' ').map((word, place) => [word, first + place * step]);
}

const CHINESE_NUMBER_DIGITS = new Map([...valuesByPlace('零 一 二 三 四 五 六 七 八 九'), ['〇', 0], ['两', 2]]);
const SIMPLE_CHINESE_CARDINALS = new Map([...CHINESE_NUMBER_DIGITS, ['十', 10]]);
const CHINESE_POWERS = new Map([
  ['十', 10],
  ['百', 100],
  ['千', 1000],
]);

const SIMPLE_ENGLISH_CARDINALS = new Map(valuesByPlace('zero one two three four five six seven eight nine ten'));
const ENGLISH_NUMBER_VALUES = new Map([
  ...SIMPLE_ENGLISH_CARDINALS,
  ...valuesByPlace('eleven twelve thirteen fourteen fifteen sixteen seventeen eighteen nineteen', 11),
  ...valuesByPlace('twenty thirty forty fifty sixty seventy eighty ninety', 20, 10),
]);

const wordsOf = (values: Map<string, number>) => new RegExp([...values.keys()].join('|'));

export const SIMPLE_ENGLISH_CARDINAL = wholeWords(wordsOf(SIMPLE_ENGLISH_CARDINALS));
export const ENGLISH_NUMBER_WORD = wholeWords(wordsOf(ENGLISH_NUMBER_VALUES), /hundred|thousand|and|point/);
export const ENGLISH_NUMBER_SEQUENCE = pattern('i')`${ENGLISH_NUMBER_WORD}(?:[\s-]+${ENGLISH_NUMBER_WORD})*`;

const LARGEST_SPOKEN = 9999;
const ONLY_ARABIC = pattern()`^${ARABIC_NUMBER}$`;
const ONLY_NUMERALS = pattern()`^${CHINESE_NUMERAL_RUN}$`;
/** 一百五 means 150 to a listener, but a recogniser may have dropped the 零 of 一百零五. */
const SHORTENED_FORM = /[百千][一二两三四五六七八九]$/;
const MISPLACED_JOINT = anyOf(/^(?:and|point)\b/, /\band$/, /\band and\b/, /\bpoint$/);

export const isArabicNumber = (text: string) => ONLY_ARABIC.test(text);

/** "10,000" gives "10000", "+007.50" gives "7.5", and "-0.0" gives "0". */
export function canonicalNumber(arabic: string): string {
  const signed = arabic.replaceAll(',', '').replace(/^\+/, '');
  const [integer = '', fraction = ''] = signed.replace(/^-/, '').split('.');
  const decimals = fraction.replace(/(?<!0)0+$/, '');
  const amount = (integer.replace(/^0+/, '') || '0') + (decimals && `.${decimals}`);
  return signed.startsWith('-') && amount !== '0' ? `-${amount}` : amount;
}

function sumOfPowers(numerals: string): number | null {
  let total = 0;
  let pending: number | undefined;
  let lastPower = 10_000;
  for (const numeral of numerals) {
    const power = CHINESE_POWERS.get(numeral);
    if (power === undefined) {
      pending = CHINESE_NUMBER_DIGITS.get(numeral);
      continue;
    }
    if (power >= lastPower || pending === 0) return null;
    total += (pending ?? 1) * power;
    pending = undefined;
    lastPower = power;
  }
  return total + (pending ?? 0);
}

export function parseChineseInteger(text: string): number | null {
  const numerals = text.trim();
  if (!ONLY_NUMERALS.test(numerals) || SHORTENED_FORM.test(numerals)) return null;
  const value = /[十百千]/.test(numerals)
    ? sumOfPowers(numerals)
    : Number(Array.from(numerals, (digit) => CHINESE_NUMBER_DIGITS.get(digit)).join(''));
  return value !== null && value <= LARGEST_SPOKEN ? value : null;
}

function englishInteger(words: readonly string[]): number | null {
  let thousands = 0;
  let section = 0;
  for (const word of words) {
    if (word === 'and') continue;
    const value = ENGLISH_NUMBER_VALUES.get(word);
    if (value !== undefined) section += value;
    else if (section < 1 || section > 9) return null;
    else if (word === 'hundred') section *= 100;
    else if (word === 'thousand' && thousands === 0) [thousands, section] = [section * 1000, 0];
    else return null;
  }
  return thousands + section <= LARGEST_SPOKEN ? thousands + section : null;
}

export function parseEnglishNumber(text: string): string | null {
  const words = text
    .toLowerCase()
    .split(/[\s-]+/)
    .filter(Boolean);
  if (words.length === 0 || MISPLACED_JOINT.test(words.join(' '))) return null;
  const point = words.includes('point') ? words.indexOf('point') : words.length;
  const integer = englishInteger(words.slice(0, point));
  const decimals = words.slice(point + 1).map((word) => ENGLISH_NUMBER_VALUES.get(word));
  if (integer === null || decimals.some((digit) => digit === undefined || digit > 9)) return null;
  return canonicalNumber(`${integer}.${decimals.join('')}`);
}

export function canonicalSimpleCardinal(given: string): string | null {
  const token = given.trim();
  if (isArabicNumber(token)) return canonicalNumber(token);
  const value = SIMPLE_CHINESE_CARDINALS.get(token) ?? SIMPLE_ENGLISH_CARDINALS.get(token.toLowerCase());
  return value?.toString() ?? null;
}
