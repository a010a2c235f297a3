// Turns a list of terms into what a provider gets: the pairs, and the translations to protect.
import type { PhraseMap } from '../../../shared/memory/term-phrases.ts';

export interface TermPair {
  readonly sourceText: string;
  readonly targetText: string;
}

export const phrasesOf = (terms: readonly TermPair[]): PhraseMap =>
  Object.fromEntries(terms.map(({ sourceText, targetText }) => [sourceText, targetText]));

export function applied<Entry extends TermPair>(entries: readonly Entry[]) {
  return {
    appliedCount: entries.length,
    entries,
    phrases: phrasesOf(entries),
    protectedTargets: [...new Set(entries.map(({ targetText }) => targetText))],
  };
}
