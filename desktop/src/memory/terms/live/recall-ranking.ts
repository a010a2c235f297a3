// Which entries concern a sentence, how much, and why.
import type { MemoryCategory } from '../../../shared/memory/memory-types.ts';
import type { MemoryRecallEntry } from '../../../shared/memory/session-memory-types.ts';
import { phraseMapBytes } from '../../../shared/memory/term-phrases.ts';
import { normalizedKey } from '../request-rules.ts';
import { tokensOf, type IndexedEntry } from './recall-index.ts';
import { phrasesOf } from './term-pairs.ts';

const CATEGORY_BONUS: Record<MemoryCategory, number> = { correction: 60, product: 30, name: 30, place: 30, term: 0 };

export interface RecallSentence {
  /** The sentence and its translation so far, both in key form. */
  readonly query: string;
  readonly translation: string;
  readonly limit: number;
  readonly maxBytes: number;
}

interface Scored extends IndexedEntry {
  readonly score: number;
  readonly reasons: readonly string[];
}

function tokenOverlapScore(queryTokens: ReadonlySet<string>, tokens: readonly string[]): number {
  // Repeated tokens of the term count each time, so the cap matters: four hits would give 160 and
  // are held at 120, far below the 1000 of a contained term.
  return Math.min(120, 40 * tokens.filter((token) => queryTokens.has(token)).length);
}

function textMatch({ entry, sourceKey, tokens }: IndexedEntry, query: string, queryTokens: ReadonlySet<string>) {
  if (query === sourceKey) return { points: 1500, reason: `本句就是“${entry.sourceText}”` };
  // Longer terms say more about the sentence and earn 8 points a character, up to 200, which 25
  // characters reach. The most is 1200, so an equal sentence keeps its lead in match points.
  if (query.includes(sourceKey))
    return { points: 1000 + Math.min(200, 8 * sourceKey.length), reason: `本句包含“${entry.sourceText}”` };
  const overlap = tokenOverlapScore(queryTokens, tokens);
  return overlap > 0 ? { points: overlap, reason: '本句与已确认词条高度相关' } : undefined;
}

/**
 * Gives 1 when `a` is the earlier date, which sorts it behind `b`, and 0 for equal dates.
 */
const laterFirst = (a: string, b: string) => Number(a < b) - Number(a > b);

const bestFirst = (a: Scored, b: Scored) =>
  b.score - a.score || b.entry.priority - a.entry.priority || laterFirst(a.entry.updatedAt, b.entry.updatedAt);

function rank(eligible: readonly IndexedEntry[], query: string): Scored[] {
  const queryTokens = new Set(tokensOf(query));
  const scored: Scored[] = [];
  for (const indexed of eligible) {
    const match = textMatch(indexed, query, queryTokens);
    // An entry without any match is left out here; otherwise its scope and priority alone would
    // earn it a score.
    if (!match) continue;
    const { entry, specificity } = indexed;
    scored.push({
      ...indexed,
      score: match.points + 80 * specificity + 2 * entry.priority + CATEGORY_BONUS[entry.category],
      reasons: [match.reason, specificity > 0 ? `匹配 ${specificity} 项业务范围` : '全局记忆'],
    });
  }
  return scored.sort(bestFirst);
}

/** The best entry for each term, best first. One that does not fit is skipped, so that a shorter one may follow. */
export function recallEntries(eligible: readonly IndexedEntry[], sentence: RecallSentence): MemoryRecallEntry[] {
  const selected = new Map<string, MemoryRecallEntry>();
  let bytes = phraseMapBytes({});
  // The order decides which entry stands for a term: the first with a given key is taken, and
  // later ones with that key are passed over.
  for (const { entry, sourceKey, score, reasons } of rank(eligible, sentence.query)) {
    if (selected.size === sentence.limit) break;
    // Each entry is measured as a phrase map of its own and added to the size of an empty one.
    const cost = phraseMapBytes(phrasesOf([entry]));
    if (selected.has(sourceKey) || bytes + cost > sentence.maxBytes) continue;
    bytes += cost;
    const { id, sourceText, targetText, targetLanguage, category, priority, scope, version } = entry;
    const term = { id, sourceText, targetText, targetLanguage, category, priority, scope, version };
    // The translation is already in key form, so the target text has to be brought into it before
    // the two can be compared.
    const adopted = sentence.translation.includes(normalizedKey(targetText));
    selected.set(sourceKey, { ...term, score, reasons, adopted });
  }
  return [...selected.values()];
}
