// The numbers that a text writes in digits, and the units that stand beside them.
import { Search, spanOf, type Span } from '../patterns.ts';
import { ARABIC_NUMBER, canonicalNumber } from './number-words.ts';
import { MEASUREMENT_UNIT_PATTERNS, type Unit } from './units.ts';

const ARABIC_NUMBERS = new Search(ARABIC_NUMBER);
const SEPARATOR = /[\s:-]/;
const PER_UNIT = /(?:每|per\s*)$/i;
const PER_UNIT_REACH = 8;

export function writtenNumbers(text: string): (Span & { readonly number: string })[] {
  return Array.from(ARABIC_NUMBERS.matchesIn(text), (match) => ({
    number: canonicalNumber(match[0]),
    ...spanOf(match),
  }));
}

/** `sequel` must be sticky. */
export function isFollowedBy(text: string, { end }: Span, sequel: RegExp): boolean {
  sequel.lastIndex = end;
  return sequel.test(text);
}

/** A longer word hides a shorter one inside it: 美元 is not also 元. */
function unitWords(text: string): (Span & { readonly unit: Unit })[] {
  const found = MEASUREMENT_UNIT_PATTERNS.flatMap(({ unit, search }) =>
    Array.from(search.matchesIn(text), (match) => ({ unit, ...spanOf(match) })),
  );
  const kept: typeof found = [];
  for (const word of found.sort((a, b) => a.start - b.start || b.end - a.end))
    if (word.start >= (kept.at(-1)?.end ?? 0)) kept.push(word);
  return kept;
}

/** The units that touch a number, with at most separators between, or that follow 每 or "per". */
export function protectedUnits(text: string, numbers: readonly Span[]): Unit[] {
  const starts = new Set(numbers.map(({ start }) => start));
  const ends = new Set(numbers.map(({ end }) => end));
  const numberEndsAt = (place: number) => {
    while (!ends.has(place) && SEPARATOR.test(text.charAt(place - 1))) place--;
    return ends.has(place);
  };
  const numberStartsAt = (place: number) => {
    while (!starts.has(place) && SEPARATOR.test(text.charAt(place))) place++;
    return starts.has(place);
  };
  const isPerUnit = (start: number) => PER_UNIT.test(text.slice(Math.max(0, start - PER_UNIT_REACH), start));

  return unitWords(text)
    .filter(({ start, end }) => numberEndsAt(start) || numberStartsAt(end) || isPerUnit(start))
    .map(({ unit }) => unit);
}
