// Reads a percentage or a multiplier that is written in words, if it is the text's only number and is stated exactly.
import { anyOf, blankSpan, pattern, Search, spanOf, wholeWords, type Span } from '../patterns.ts';
import {
  ARABIC_NUMBER,
  canonicalSimpleCardinal,
  isArabicNumber,
  SIMPLE_CHINESE_CARDINAL,
  SIMPLE_ENGLISH_CARDINAL,
  WIDE_NUMERAL,
} from './number-words.ts';

interface RateFact extends Span {
  readonly kind: 'percentage' | 'multiplier';
  readonly number: string;
  /** The number was written in Chinese characters or English words. */
  readonly textual: boolean;
}

interface RateResult {
  readonly fact: RateFact | null;
  readonly maskedText: string;
  readonly signalDetected: boolean;
}

/** Never the tail of a longer number: that could not become a fact, and trying every tail takes quadratic time. */
const WHOLE_ARABIC = pattern()`(?<!\d[,.]?)${ARABIC_NUMBER}`;
const CHINESE_AMOUNT = pattern()`(${WHOLE_ARABIC}|${SIMPLE_CHINESE_CARDINAL})(?!${WIDE_NUMERAL})`;
const ENGLISH_AMOUNT = pattern('u')`(?<![\p{L}\d-])(${WHOLE_ARABIC}|${SIMPLE_ENGLISH_CARDINAL})`;
const PERCENT = /(?:percent|percentage|per\s+cent)\b/;
const TIMES = /(?:times?|fold)\b/;

const RATE_FORMS = [
  ['percentage', new Search(pattern()`百分之\s*${CHINESE_AMOUNT}`)],
  ['multiplier', new Search(pattern()`(?<!${WIDE_NUMERAL})${CHINESE_AMOUNT}\s*倍`)],
  ['percentage', new Search(pattern('iu')`${ENGLISH_AMOUNT}\s+${PERCENT}`)],
  ['multiplier', new Search(pattern('iu')`${ENGLISH_AMOUNT}\s+${TIMES}`)],
] as const;

const RATE_SIGNAL = anyOf(
  pattern()`百分之|(?:${WIDE_NUMERAL}|[\d.,+-])\s*倍`,
  // Finds the rare word first and looks back from it, so that a long run of digits is read once.
  pattern()`(?=${PERCENT}|${TIMES})(?<=\b(?:${SIMPLE_ENGLISH_CARDINAL}|hundred|thousand|million|\d[\d,.]*)\s+)`,
);

const UNCERTAIN_RATE_CONTEXT_SIGNAL = anyOf(
  /约|近|超过|少于|不到|至少|至多|最多|以上|以下|多于|低于/,
  wholeWords(/about|roughly|approximately|nearly|over|under|(?:more|less)\s+than|at\s+(?:least|most)|up\s+to/),
);
const CONTEXT_LENGTH = 16;
const FURTHER_NUMBER = anyOf(/\d/, SIMPLE_CHINESE_CARDINAL, SIMPLE_ENGLISH_CARDINAL);

function* rateCandidates(text: string): Generator<RateFact, void> {
  for (const [kind, search] of RATE_FORMS)
    for (const match of search.matchesIn(text)) {
      const token = match[1]!;
      yield { kind, number: canonicalSimpleCardinal(token)!, textual: !isArabicNumber(token), ...spanOf(match) };
    }
}

export function extractDeterministicRateFact(text: string): RateResult {
  const [fact, second] = rateCandidates(text);
  const noFact = { fact: null, maskedText: text, signalDetected: true };
  if (!fact) return { ...noFact, signalDetected: RATE_SIGNAL.test(text) };

  const context = text.slice(Math.max(0, fact.start - CONTEXT_LENGTH), fact.end + CONTEXT_LENGTH);
  const maskedText = blankSpan(text, fact);
  if (second || UNCERTAIN_RATE_CONTEXT_SIGNAL.test(context) || FURTHER_NUMBER.test(maskedText)) return noFact;
  return { fact, maskedText, signalDetected: true };
}
