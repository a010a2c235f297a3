// Checks what the text model returned for a batch, and turns it into facts that quote their sources whole.
import { isOneOf } from '../../../shared/values.ts';
import { isExcludedContent } from './excluded-content.ts';
import type { LiveContextLimits } from './limits.ts';
import { FACT_CATEGORIES, type LiveContextFact, type LiveContextSource } from './records.ts';
import { hasExactly, isText } from './source-rules.ts';

const FACT_KEYS = ['sourceId', 'productId', 'subject', 'category', 'quote', 'certainty'];
const MAX_RESULT_CHARS = 32_768;
const OVERHEAD_CHARS_PER_FACT = 100;

export const MAX_SUBJECT_CHARS = 160;

/** Returns undefined unless the element has the form of a fact, and its words stand in the source that it names. */
export function readClaim(element: unknown, sources: readonly LiveContextSource[]) {
  if (!hasExactly(element, FACT_KEYS)) return undefined;
  const { sourceId, productId, subject, category, quote, certainty } = element;
  const source = sources.find((candidate) => candidate.sourceId === sourceId);
  if (!source || productId !== source.productId) return undefined;
  if (certainty !== 'explicit' || !isOneOf(category, FACT_CATEGORIES)) return undefined;
  const isQuoted = (value: unknown): value is string => typeof value === 'string' && source.text.includes(value);
  return isQuoted(subject) && isQuoted(quote) ? { source, subject, category, quote } : undefined;
}

function readFact(element: unknown, sources: readonly LiveContextSource[], maxQuoteChars: number) {
  const claim = readClaim(element, sources);
  if (!claim) return undefined;
  const { source, subject, category, quote } = claim;

  // The source passed the exclusion as a whole, but an excerpt can still fail it: "price" out of "priceless".
  const { text, ...identity } = source;
  const isExcerpt = (value: string, maximum: number) => isText(value, maximum) && !isExcludedContent(value);
  if (!isExcerpt(quote, quote === text ? text.length : maxQuoteChars)) return undefined;
  if (!isExcerpt(subject, MAX_SUBJECT_CHARS) || /[\x00-\x1f\x7f]/.test(subject)) return undefined;

  const fact: LiveContextFact = { ...identity, subject, category, quote: text, evidence: text };
  const content = [quote, subject, source.sourceId, source.productId, category].join('');
  return { fact, chars: content.length + OVERHEAD_CHARS_PER_FACT };
}

/** Returns undefined when anything in the result is wrong: it is taken whole or not at all. */
export function readFacts(
  result: unknown,
  sources: readonly LiveContextSource[],
  { maxResultFacts, maxQuoteChars }: LiveContextLimits,
): LiveContextFact[] | undefined {
  if (!hasExactly(result, ['facts']) || !Array.isArray(result.facts)) return undefined;
  if (result.facts.length > maxResultFacts) return undefined;
  const facts: LiveContextFact[] = [];
  let chars = 0;
  for (const element of result.facts) {
    const read = readFact(element, sources, maxQuoteChars);
    if (!read) return undefined;
    chars += read.chars;
    if (chars > MAX_RESULT_CHARS) return undefined;
    facts.push(read.fact);
  }
  return facts;
}

export const isSameFact = (a: LiveContextFact, b: LiveContextFact) =>
  (['productId', 'productVersion', 'category', 'subject', 'quote'] as const).every((key) => a[key] === b[key]);
