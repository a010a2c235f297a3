// The words for units. A spoken number and a written one know nearly the same words, but not all the same.
import { anyOf, pattern, Search, wholeWords } from '../patterns.ts';

/**
 * The keys are the names that callers receive, and `Unit` is derived from them.
 */
const SPOKEN_UNITS = {
  'currency-cny': { chinese: /元|块|块钱/, english: /yuan|renminbi/ },
  'currency-usd': { chinese: /美元|美金/, english: /dollars?|us\s+dollars?/ },
  piece: { chinese: /件|个|只/, english: /pieces?|items?|pcs?/ },
  set: { chinese: /套/, english: /sets?/ },
  pair: { chinese: /双/, english: /pairs?/ },
  bottle: { chinese: /瓶/, english: /bottles?/ },
  box: { chinese: /盒/, english: /box|boxes/ },
  pack: { chinese: /包|袋/, english: /packs?|bags?/ },
  kg: { chinese: /公斤|千克/, english: /kilograms?|kilogrammes?|kgs?/ },
  g: { chinese: /克/, english: /grams?|grammes?|g/ },
  ml: { chinese: /毫升/, english: /milliliters?|millilitres?|ml/ },
  l: { chinese: /升/, english: /liters?|litres?|l/ },
  cm: { chinese: /厘米/, english: /centimeters?|centimetres?|cms?/ },
  m: { chinese: /米/, english: /meters?|metres?|m/ },
  day: { chinese: /天/, english: /days?/ },
  hour: { chinese: /小时/, english: /hours?|hrs?/ },
  minute: { chinese: /分钟/, english: /minutes?|mins?/ },
  second: { chinese: /秒/, english: /seconds?|secs?/ },
};

export type Unit = keyof typeof SPOKEN_UNITS;

/** Beside a written number 个, 只 and a bare 块 are no units. */
const PROTECTED_UNITS = {
  ...SPOKEN_UNITS,
  'currency-cny': { ...SPOKEN_UNITS['currency-cny'], chinese: /人民币|块钱|元/ },
  piece: { ...SPOKEN_UNITS.piece, chinese: /件/ },
};

const UNITS = Object.keys(SPOKEN_UNITS) as Unit[];

/**
 * Each unit is searched for on its own, so 毫升 is found as ml and its last character again as l.
 * The user of these searches has to drop the shorter match.
 */
export const MEASUREMENT_UNIT_PATTERNS = UNITS.map((unit) => {
  const { chinese, english } = PROTECTED_UNITS[unit];
  return { unit, search: new Search(anyOf(chinese, wholeWords(english))) };
});

/**
 * Anchored at both ends, so 克 does not claim 千克 and the order of the alternatives does not matter.
 */
const SPOKEN_UNIT_WORDS = UNITS.map((unit) => {
  const { chinese, english } = SPOKEN_UNITS[unit];
  return { unit, words: pattern('i')`^${anyOf(chinese, english)}$` };
});

/**
 * An unknown word gives null, which leaves a quantity with a number but no unit.
 */
export function canonicalColloquialUnit(word: string): Unit | null {
  return SPOKEN_UNIT_WORDS.find(({ words }) => words.test(word.trim()))?.unit ?? null;
}

/**
 * A list of its own, not derived from `SPOKEN_UNITS`: a new Chinese unit has to be added here too
 * before a quantity phrase can use it. 元 and 块 are absent because the price phrase reads them. In
 * 五千克 the numerals before the unit take 千, so the result is 5000 g.
 */
export const CHINESE_QUANTITY_UNIT = /公斤|千克|毫升|厘米|小时|分钟|件|套|个|只|双|瓶|盒|包|袋|克|升|米|天|秒/;

const ENGLISH_UNIT = anyOf(...Object.values(SPOKEN_UNITS).map(({ english }) => english));

/**
 * The look-ahead bars a lone "l" and "us dollars", although the table knows both: "two l" is no
 * quantity, "two litres" is.
 */
export const ENGLISH_QUANTITY_UNIT = pattern('i')`(?!l\b|us\s)${ENGLISH_UNIT}`;

/** After one of these, even "one" is a quantity. */
export const EXPLICIT_ENGLISH_QUANTITY_UNIT_TOKEN = anyOf(
  /pieces?|items?|pcs?|sets?|packs?|milliliters?|millilitres?|ml|liters?|litres?/,
  /kilograms?|kilogrammes?|kg|kgs|grams?|grammes?|centimeters?|centimetres?|cm|cms/,
  /meters?|metres?|hours?|hrs?|minutes?|mins?|seconds?|secs?|days?|dollars?|yuan/,
  /renminbi|colors?|sizes?|variants?|models?|options?/,
);
