// The rules for the pairs of translation materials: what is a pair, when two conflict, and how many there may be.
import { MAX_PHRASE_BYTES, MAX_PHRASES, termPhraseKey } from '../../shared/memory/term-phrases.ts';
import type { MaterialTerm } from '../../shared/memory/translation-materials.ts';
import { visibleText } from '../../shared/text.ts';
import { utf8Length } from '../../shared/utf8.ts';

const MAX_PAIR_TEXT_CHARS = 200;

function pairText(value: unknown): string {
  // oxlint-disable-next-line no-control-regex -- a cell that spans lines is no term
  const text = typeof value === 'string' && !/[\u0000-\u001f\u007f]/.test(value) ? visibleText(value).trim() : '';
  return text.length <= MAX_PAIR_TEXT_CHARS ? text : '';
}

/** Returns null when a text is empty, too long or spans lines, or when both are the same term. */
export function checkedPair(source: unknown, target: unknown): Pick<MaterialTerm, 'sourceText' | 'targetText'> | null {
  const sourceText = pairText(source);
  const targetText = pairText(target);
  if (!sourceText || !targetText || termPhraseKey(sourceText) === termPhraseKey(targetText)) return null;
  return { sourceText, targetText };
}

export const conflictKey = ({ targetLanguage, sourceText }: MaterialTerm) =>
  `${targetLanguage}:${termPhraseKey(sourceText)}`;

/** `usable` holds the first pair of each term that has only one translation and is not among `knownConflicts`. */
export function resolveConflicts(terms: readonly MaterialTerm[], knownConflicts: Iterable<string> = []) {
  const conflicts = new Set(knownConflicts);
  const firstPairs = new Map<string, MaterialTerm>();
  for (const term of terms) {
    const key = conflictKey(term);
    const first = firstPairs.get(key);
    if (!first) firstPairs.set(key, term);
    else if (termPhraseKey(first.targetText) !== termPhraseKey(term.targetText)) conflicts.add(key);
  }
  return { usable: [...firstPairs].filter(([key]) => !conflicts.has(key)).map(([, term]) => term), conflicts };
}

/** Only the texts count, as in a session: with their origin, no list of 100 rows would fit. */
export function requireWithinLimits(terms: readonly MaterialTerm[]): void {
  const texts = terms.map(({ sourceText, targetText }) => [sourceText, targetText]);
  if (terms.length > MAX_PHRASES || utf8Length(JSON.stringify(texts)) > MAX_PHRASE_BYTES)
    throw new Error('资料词对超过 100 条或 32 KiB，请拆分资料或移除已准备资料后重试');
}
