// The numeric facts of one text, and the signs that it holds a number which these rules cannot read.
import { requiredText } from '../assistant/text-rules.ts';
import { anyOf, pattern, Search, wholeWords } from '../patterns.ts';
import { ARABIC_NUMBER, canonicalNumber, WIDE_NUMERAL as NUMERAL } from './number-words.ts';
import { extractDeterministicRateFact } from './rate.ts';
import { extractDeterministicColloquialCardinal, hasExplicitEnglishTextNumberQuantity } from './spoken-cardinal.ts';
import { isFollowedBy, protectedUnits, writtenNumbers } from './written-numbers.ts';

/** Each list is in the order in which its entries were found. */
export type NumericEvidence = Readonly<
  Record<
    | 'numbers'
    | 'percentages'
    | 'multipliers'
    | 'currencies'
    | 'units'
    | 'modelIdentifiers'
    | 'entityNumberBindings'
    | 'unsupportedSignals',
    readonly string[]
  >
>;

const MAX_TEXT_LENGTH = 10_000;

/**
 * The global flag makes `match` list every sign; `PRICE` takes over the source without it.
 */
const CURRENCY_SIGN = /[$¥€£฿₫₱₹₩]/g;
const CURRENCY_CODE = wholeWords(/USD|CNY|RMB|EUR|GBP|THB|VND|IDR|MYR|PHP/);
/**
 * The hyphen or underscore is removed from the result, so "A-12" and "a12" both end as A12.
 */
const MODEL_IDENTIFIER = /\b[a-z]{1,6}[-_]?\d[\w-]*\b/gi;
/**
 * Sticky, as `isFollowedBy` requires: the match must start exactly at the number's end. Without
 * that flag `lastIndex` is ignored, and one % anywhere would turn every number into a percentage.
 */
const PERCENT_SIGN = /\s*%/y;
const WORD = /\s*\p{L}{1,32}(?!\p{L})/uy;

// White space follows each optional word inside its group. Two `\s*` in a row would try every split of a long gap.
const PRICE = pattern()`(?:${CURRENCY_SIGN}\s*)?(${ARABIC_NUMBER})`;
/**
 * Group 1 is the letter and group 2 the price: A款售价¥39.90 is recorded as A:39.9.
 */
const VARIANT_PRICES = [
  new Search(pattern('i')`\b(?:variant|model|option|type)\s*([a-z])\b\s*(?:(?:is|costs?|at|:)\s*)?${PRICE}`),
  new Search(pattern('i')`\b([a-z])\s*(?:款|型号|版)\s*(?:(?:是|为|售价|价格|:)\s*)?${PRICE}`),
];

const COUNTED_THING = /个|件|套|元|块|折|天|小时|分钟|秒|年|月|日|号|斤|克|公斤|毫升|升|厘米|米/;
const OFFER = /(?:(?:可享|享受)\s*)?(?:半价|免费|免单|赠送|优惠)/;
/**
 * The first row leaves out ordinals. Its look-behind also bars a numeral, or 第十五件 would still
 * match from 五 on. The fourth row lets an ordinal in again when an offer follows, as in 第二件半价. A
 * bare 一点 can mean "a bit", so 点 needs a part of the day before it or a clock word after it.
 */
const CHINESE_TEXT_NUMBER = anyOf(
  pattern()`(?<!第|${NUMERAL})${NUMERAL}+${COUNTED_THING}`,
  pattern()`(?:上午|下午|早上|晚上|凌晨|中午)\s*${NUMERAL}+\s*点(?![也都不没无])`,
  pattern()`${NUMERAL}\s*点(?:[钟整半多]|(?:${NUMERAL}|\d)+\s*分)`,
  pattern()`第${NUMERAL}+[个件套款](?:商品|产品|单品)?\s*${OFFER}`,
  pattern()`[买送赠加减]\s*${NUMERAL}`,
);

function variantPrices(text: string): string[] {
  return VARIANT_PRICES.flatMap((search) =>
    Array.from(search.matchesIn(text), ([, letter, price]) => `${letter!.toUpperCase()}:${canonicalNumber(price!)}`),
  );
}

function unsupportedSignals(text: string, rate: ReturnType<typeof extractDeterministicRateFact>): string[] {
  // 零件 is a spare part, not zero pieces.
  const scanText = rate.maskedText.replaceAll('零件', '  ');
  // A comma before one or two final digits is doubtful: "3,50" is reported, "3,500" is not. A rate
  // is reported only if its wording was seen but gave no fact, as with 百分之三十.
  const signals = [
    ['包含非 0-9 形式的数字', /[\u0660-\u0669\u06f0-\u06f9]/.test(text)],
    ['包含中文文字数字', CHINESE_TEXT_NUMBER.test(scanText)],
    ['包含英文文字数字', hasExplicitEnglishTextNumberQuantity(scanText)],
    ['包含复杂或不确定的百分比/倍数表达', rate.signalDetected && !rate.fact],
    ['包含货币代码而非货币符号', CURRENCY_CODE.test(text)],
    ['包含可能是小数的逗号数字格式', /\d,\d{1,2}(?!\d)/.test(text)],
  ] as const;
  return signals.filter(([, applies]) => applies).map(([signal]) => signal);
}

/**
 * The steps build on each other: the spoken quantity is read and blanked first, the rate is read
 * from what is left, and the scans for number words see the text with both blanked. A digit 0-9
 * anywhere stops the spoken reading, so `cardinal` is then null.
 */
export function extractNumericEvidence(given: unknown): NumericEvidence {
  const text = requiredText(given, '数值一致性检查文本', MAX_TEXT_LENGTH).normalize('NFKC');
  const { fact: cardinal, maskedText } = extractDeterministicColloquialCardinal(text);
  const rate = extractDeterministicRateFact(maskedText);
  const written = writtenNumbers(text);

  // A rate in digits, such as "1.5 倍", is already among the written numbers; only one in words,
  // such as 百分之五, has to be added.
  const numbers = [...written, cardinal, rate.fact?.textual ? rate.fact : null];
  const percentages = [
    ...written.filter((number) => isFollowedBy(text, number, PERCENT_SIGN)),
    ...(rate.fact?.kind === 'percentage' ? [rate.fact] : []),
  ];
  return {
    numbers: numbers.filter((fact) => fact !== null).map(({ number }) => number),
    percentages: percentages.map(({ number }) => `${number}%`),
    multipliers: rate.fact?.kind === 'multiplier' ? [`${rate.fact.number}x`] : [],
    currencies: text.match(CURRENCY_SIGN) ?? [],
    units: [...protectedUnits(text, written), ...(cardinal?.unit ? [cardinal.unit] : [])],
    modelIdentifiers: (text.match(MODEL_IDENTIFIER) ?? []).map((model) => model.replace(/[-_]/g, '').toUpperCase()),
    entityNumberBindings: variantPrices(text),
    unsupportedSignals: unsupportedSignals(text, rate),
  };
}

/** Whether a word, which may be a unit in a language that is not known here, follows every number. */
export function hasAdjacentTargetUnitMorphology(given: unknown): boolean {
  const text = requiredText(given, '目标语言单位词形检查文本', MAX_TEXT_LENGTH).normalize('NFKC');
  const numbers = writtenNumbers(text);
  // The length check matters because `every` is true for an empty list. "5 kg, 3 boxes" passes; "5
  // kg or 3" does not.
  return numbers.length > 0 && numbers.every((number) => isFollowedBy(text, number, WORD));
}
