// The built-in English for the stock phrases of live selling, which a provider would translate word for word.
import { fitsPhraseBounds, mergeTermPhrases, termPhraseKey, type PhraseMap } from '../memory/term-phrases.ts';
import { deepFreeze, textOf } from '../values.ts';

export const LIVE_COMMERCE_PHRASES = deepFreeze([
  { source: '家人们', target: 'Everyone' },
  { source: '宝宝们', target: 'You guys' },
  { source: '宝子们', target: 'You guys' },
  { source: '姐妹们', target: 'Ladies' },
  { source: '拍一发一', target: 'you get exactly what you order' },
  { source: '小黄车', target: 'the shopping cart' },
]);

export interface LiveCommerceOptions {
  readonly targetLanguage?: unknown;
  /** Only `false` switches the phrases off. */
  readonly enabled?: unknown;
}

/** Appends the built-in pairs while they fit. The seller's own pair for a term always wins. */
export function withLiveCommercePhrases(
  given: unknown,
  { targetLanguage, enabled }: LiveCommerceOptions = {},
): PhraseMap {
  let phrases = mergeTermPhrases(given);
  if (enabled === false || textOf(targetLanguage).toLowerCase() !== 'en') return phrases;
  const taken = new Set(Object.keys(phrases).map(termPhraseKey));
  for (const { source, target } of LIVE_COMMERCE_PHRASES) {
    if (taken.has(termPhraseKey(source))) continue;
    const extended = { ...phrases, [source]: target };
    if (!fitsPhraseBounds(extended)) break;
    phrases = extended;
  }
  return phrases;
}
