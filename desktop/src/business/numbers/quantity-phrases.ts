// The few forms in which a spoken quantity or price is read. Group 1 of each pattern is the number.
import { pattern, Search } from '../patterns.ts';
import {
  canonicalNumber,
  CHINESE_DIGIT,
  CHINESE_NUMERAL_RUN as RUN,
  ENGLISH_NUMBER_SEQUENCE as SEQUENCE,
  parseChineseInteger,
  parseEnglishNumber,
  WIDE_NUMERAL,
} from './number-words.ts';
import { canonicalColloquialUnit, CHINESE_QUANTITY_UNIT, ENGLISH_QUANTITY_UNIT, type Unit } from './units.ts';

export interface Quantity {
  /** Null when the words are no number that can be read. */
  readonly number: string | null;
  readonly unit: Unit | null;
}

interface QuantityPhrase {
  readonly search: Search;
  read(numberWords: string, rest: string): Quantity;
}

const PHRASE_END = /(?=$|\s|\p{P})/u;

export const chineseNumber = (numerals: string) => parseChineseInteger(numerals)?.toString() ?? null;

const chineseQuantity = (numerals: string, unit: string): Quantity => ({
  number: chineseNumber(numerals),
  unit: canonicalColloquialUnit(unit),
});

/** 三十块五 is 30.5. */
function chinesePrice(numerals: string, tenths: string): Quantity {
  const whole = chineseNumber(numerals);
  return { number: whole && canonicalNumber(`${whole}.${chineseNumber(tenths) ?? ''}`), unit: 'currency-cny' };
}

/** Where two of them overlap, the earlier one wins. */
export const QUANTITY_PHRASES: readonly QuantityPhrase[] = [
  {
    search: new Search(pattern()`(${RUN})\s*(?:块钱|元|块)(?:(${CHINESE_DIGIT})(?![十百千]))?(?![件套装])`, RUN),
    read: chinesePrice,
  },
  {
    search: new Search(pattern('u')`(?<!第|${WIDE_NUMERAL})(${RUN})\s*([件套])装${PHRASE_END}`),
    read: chineseQuantity,
  },
  {
    search: new Search(pattern('u')`(${RUN})\s*件(套)${PHRASE_END}`, RUN),
    read: chineseQuantity,
  },
  {
    search: new Search(pattern()`(${RUN})\s*(${CHINESE_QUANTITY_UNIT})(?![装套])`, RUN),
    // 零件 is a spare part, not zero pieces.
    read: (numerals, unit) =>
      numerals + unit === '零件' ? { number: null, unit: null } : chineseQuantity(numerals, unit),
  },
  {
    search: new Search(pattern('i')`(${SEQUENCE})[\s-]+pieces?[\s-]+sets?\b`, SEQUENCE),
    read: (words) => ({ number: parseEnglishNumber(words), unit: 'set' }),
  },
  {
    search: new Search(pattern('i')`(${SEQUENCE})[\s-]+(${ENGLISH_QUANTITY_UNIT})\b`, SEQUENCE),
    read: (words, unit) => ({ number: parseEnglishNumber(words), unit: canonicalColloquialUnit(unit) }),
  },
];
