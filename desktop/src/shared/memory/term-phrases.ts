// The term pairs that a session hands its translation provider: when two are the same term, how lists merge, and their bounds.
import { normalizeCorrectionKey } from '../text.ts';
import { utf8Length } from '../utf8.ts';
import { asRecord } from '../values.ts';

/** Source text to translation. Build one with `Object.fromEntries` or a spread: an assignment loses "__proto__". */
export type PhraseMap = Readonly<Record<string, string>>;

export const MAX_PHRASES = 100;
export const MAX_PHRASE_BYTES = 32 * 1024;

/** Two source texts are the same term when their keys are equal. */
export function termPhraseKey(value: unknown): string {
  return typeof value === 'string' ? normalizeCorrectionKey(value) : '';
}

/** A later pair for the same term replaces the earlier one in its place. Whatever is no pair of texts is skipped. */
export function mergeTermPhrases(...sources: readonly unknown[]): PhraseMap {
  const pairs = new Map<string, [string, string]>();
  for (const [source, target] of sources.flatMap((phrases) => Object.entries(asRecord(phrases)))) {
    const key = termPhraseKey(source);
    if (key && typeof target === 'string' && target.trim()) pairs.set(key, [source.trim(), target.trim()]);
  }
  return Object.fromEntries(pairs.values());
}

/** The size that every limit on a phrase map means: its compact JSON in UTF-8. */
export function phraseMapBytes(phrases: PhraseMap): number {
  return utf8Length(JSON.stringify(phrases));
}

export function fitsPhraseBounds(phrases: PhraseMap): boolean {
  return Object.keys(phrases).length <= MAX_PHRASES && phraseMapBytes(phrases) <= MAX_PHRASE_BYTES;
}
