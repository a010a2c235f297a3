// Reads a quantity or a price that is written in words, but only if the text holds one and nothing that makes it doubtful.
import { anyOf, blankSpan, pattern, spanOf, wholeWords, type Span } from '../patterns.ts';
import {
  CHINESE_NUMERAL_RUN as RUN,
  ENGLISH_NUMBER_SEQUENCE as SEQUENCE,
  ENGLISH_NUMBER_WORD,
  parseEnglishNumber,
  SIMPLE_ENGLISH_CARDINAL as CARDINAL,
} from './number-words.ts';
import { chineseNumber, QUANTITY_PHRASES, type Quantity } from './quantity-phrases.ts';
import { EXPLICIT_ENGLISH_QUANTITY_UNIT_TOKEN } from './units.ts';

interface SpokenNumberFact extends Quantity, Span {
  readonly number: string;
}

const COMPLEX_COLLOQUIAL_NUMERIC_SIGNAL = anyOf(
  /第|半|折|分之|百分|比例|比率|买|送|赠|满|减|换购|加购|%/,
  wholeWords(/half|quarter|percent|percentage|discount|buy|get|free|ratio/),
);

const EXPLICIT_ENGLISH_QUANTITY = anyOf(
  pattern()`${CARDINAL}(?:\s+|\s*-\s*)${EXPLICIT_ENGLISH_QUANTITY_UNIT_TOKEN}\b`,
  pattern()`${CARDINAL}\s+(?:hundred|thousand|million)\b`,
  pattern()`\b(?:buy|get|take|add|save)\s+${CARDINAL}`,
  pattern()`${CARDINAL}\s+for\s+${CARDINAL}`,
);

/** "one" and "and" are too common in other meanings. */
const FURTHER_NUMBER = anyOf(RUN, pattern()`(?!(?:one|and)\b)${ENGLISH_NUMBER_WORD}`, EXPLICIT_ENGLISH_QUANTITY);

/** Chinese first. Group 1 is the number. */
type UnitlessForms = readonly (readonly [form: RegExp, read: (words: string) => string | null])[];

const PRICE_PHRASES: UnitlessForms = [
  [pattern()`(?:价格|售价|价钱|到手价)\s*(?:(?:是|为|只要|:)\s*)?(${RUN})`, chineseNumber],
  [pattern('i')`\b(?:price|cost)(?:\s+is|s|\s*:)?\s+(?:only\s+)?(${SEQUENCE})`, parseEnglishNumber],
];

const CHINESE_END = /\s*(?:[，。！？,.!?]\s*)?$/;
const ENGLISH_END = /\s*(?:[,.!?]\s*)?$/;

const BARE_NUMBERS: UnitlessForms = [
  [pattern()`^\s*(${RUN})${CHINESE_END}`, chineseNumber],
  [pattern('i')`^\s*(${SEQUENCE})${ENGLISH_END}`, parseEnglishNumber],
];

const ONE_THING_IN_CHINESE = pattern('u')`^\s*一\s*[件套]\s*(\p{Script=Han}{1,16})${CHINESE_END}`;
const ONE_THING_IN_ENGLISH = pattern()`^\s*(an?)\s+([a-z][a-z'-]*)${ENGLISH_END}`;
const LOOKS_PLURAL = /(?:men|children|people|teeth|feet|mice|geese|(?<![sui])s)$/;

export const hasExplicitEnglishTextNumberQuantity = (text: string) => EXPLICIT_ENGLISH_QUANTITY.test(text);

function namesOneThing(text: string): boolean {
  const chinese = ONE_THING_IN_CHINESE.exec(text);
  if (chinese) return chinese[1] !== '装';
  const [, article, word] = ONE_THING_IN_ENGLISH.exec(text.toLowerCase()) ?? [];
  return word !== undefined && (article === 'an') === /^[aeiou]/.test(word) && !LOOKS_PLURAL.test(word);
}

/** A whole text such as 一件套子 or "a dress". */
export function extractStrictSingularClassifierCandidate(text: string): SpokenNumberFact | null {
  return namesOneThing(text) ? { number: '1', unit: null, start: 0, end: text.length } : null;
}

/** Stops at the second: by then the text is known to have no fact. */
function quantityCandidates(text: string): SpokenNumberFact[] {
  let first: SpokenNumberFact | undefined;
  for (const { search, read } of QUANTITY_PHRASES)
    for (const match of search.matchesIn(text)) {
      const { number, unit } = read(match[1]!, match[2] ?? '');
      if (number === null) continue;
      const candidate = { number, unit, ...spanOf(match) };
      if (first && (candidate.start >= first.end || candidate.end <= first.start)) return [first, candidate];
      first ??= candidate;
    }
  return first ? [first] : [];
}

/** Only the first form that occurs counts, even if its number cannot be read. */
function unitlessCandidate(text: string, forms: UnitlessForms): SpokenNumberFact | null {
  for (const [form, read] of forms) {
    const match = form.exec(text);
    if (!match) continue;
    const number = read(match[1]!);
    return number === null ? null : { number, unit: null, ...spanOf(match) };
  }
  return null;
}

function onlyCandidate(text: string): SpokenNumberFact | null {
  const [first, second] = quantityCandidates(text);
  if (second) return null;
  return (
    first ??
    unitlessCandidate(text, PRICE_PHRASES) ??
    extractStrictSingularClassifierCandidate(text) ??
    unitlessCandidate(text, BARE_NUMBERS)
  );
}

/** In `maskedText` the fact is blanked, so that later scans do not count it again. */
export function extractDeterministicColloquialCardinal(text: string): {
  fact: SpokenNumberFact | null;
  maskedText: string;
} {
  const noFact = { fact: null, maskedText: text };
  if (/\d/.test(text) || COMPLEX_COLLOQUIAL_NUMERIC_SIGNAL.test(text)) return noFact;
  const fact = onlyCandidate(text);
  if (!fact) return noFact;
  const maskedText = blankSpan(text, fact);
  return FURTHER_NUMBER.test(maskedText) ? noFact : { fact, maskedText };
}
