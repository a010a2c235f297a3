// Adds the materials' pairs to a session's phrases. They rank below the memory and the product, and replace nothing.
import type { MaterialContribution } from '../../shared/memory/session-memory-types.ts';
import { fitsPhraseBounds, termPhraseKey, type PhraseMap } from '../../shared/memory/term-phrases.ts';
import type { MaterialTerm } from '../../shared/memory/translation-materials.ts';
import type { PreparedMaterials } from '../session-context.ts';
import { checkedPair, conflictKey, resolveConflicts } from './material-pairs.ts';
import type { TranslationMaterials } from './material-term-import.ts';

/** The key of each term's translation; null for a term that is there twice with different ones. */
function translationKeys(phrases: PhraseMap): Map<string, string | null> {
  const keys = new Map<string, string | null>();
  for (const [source, target] of Object.entries(phrases)) {
    const [term, translation] = [termPhraseKey(source), termPhraseKey(target)];
    // Two phrases meet here only when their keys fold together. Once different translations have
    // made an entry null it stays null, because null differs from every string, so no material
    // pair can match it later.
    keys.set(term, keys.has(term) && keys.get(term) !== translation ? null : translation);
  }
  return keys;
}

export function mergeMaterialSessionContext<Context extends { readonly enabled: boolean; readonly phrases: PhraseMap }>(
  context: Context,
  terms: readonly MaterialTerm[],
  revision: number,
) {
  let { phrases } = context;
  // Refused outright, since every new term would otherwise fail the bounds check below and merely
  // count as excluded.
  if (!fitsPhraseBounds(phrases)) throw new Error('原有会话词表超过 100 条或 32 KiB，无法合并资料词对');
  const present = translationKeys(phrases);
  const { conflicts } = resolveConflicts(terms);
  let includedCount = 0;
  for (const term of terms) {
    const pair = checkedPair(term.sourceText, term.targetText);
    if (!pair || conflicts.has(conflictKey(term))) continue;
    const [key, translation] = [termPhraseKey(pair.sourceText), termPhraseKey(pair.targetText)];
    const extended = { ...phrases, [pair.sourceText]: pair.targetText };
    // A pair that does not fit is passed over without ending the loop, so a shorter one after it
    // may still get in.
    if (!present.has(key) && fitsPhraseBounds(extended)) {
      phrases = extended;
      present.set(key, translation);
    }
    // Also counts a pair that the session had already: with 杯=cup present, 杯=CUP is included
    // although nothing is added, while 盖=cover against 盖=lid is excluded.
    if (present.get(key) === translation) includedCount++;
  }
  const translationMaterials: MaterialContribution = {
    revision,
    preparedCount: terms.length,
    includedCount,
    excludedCount: terms.length - includedCount,
  };
  // One included pair is enough to switch on a context that was off.
  const enabled = context.enabled || includedCount > 0;
  // The spread leaves the caller's context as it was. appliedCount covers all phrases, the
  // session's own among them.
  return { ...context, enabled, phrases, appliedCount: Object.keys(phrases).length, translationMaterials };
}

/** The materials' layer of a session's term list. A session into Chinese has no pairs. */
export function preparedMaterials(materials: TranslationMaterials, targetLanguage: string): PreparedMaterials {
  const terms = targetLanguage === 'zh' ? [] : materials.getTerms({ targetLanguage });
  const { revision } = materials.snapshot();
  return {
    revision,
    preparedCount: terms.length,
    mergeInto: (context) => mergeMaterialSessionContext(context, terms, revision),
  };
}
