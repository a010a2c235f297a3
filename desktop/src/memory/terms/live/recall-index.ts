// The entries that a live session may use, prepared for comparing and kept until the memory changes.
import { SCOPE_KEYS, type MemoryScope } from '../../../shared/host/settings.ts';
import type { StoredMemoryEntry } from '../../../shared/memory/memory-types.ts';
import { recordOf } from '../../../shared/values.ts';
import { normalizedKey, scopeSpecificity } from '../request-rules.ts';
import type { StoreParts } from '../store-parts.ts';
import { validityAt } from '../stored/snapshot.ts';

export interface IndexedEntry {
  readonly entry: StoredMemoryEntry;
  readonly sourceKey: string;
  readonly tokens: readonly string[];
  readonly scopeKeys: MemoryScope;
  readonly specificity: number;
}

/** Chinese without separators is one token. */
export const tokensOf = (text: string) => text.split(/[^\p{L}\p{N}]+/u).filter((token) => token.length >= 2);

const scopeKeysOf = (scope: MemoryScope) => recordOf(SCOPE_KEYS, (key) => normalizedKey(scope[key]));

function indexed(entry: StoredMemoryEntry): IndexedEntry {
  const sourceKey = normalizedKey(entry.sourceText);
  // Replies carry this scope, and nobody may change the index through one.
  const scope = Object.freeze(entry.scope);
  return {
    entry,
    sourceKey,
    tokens: tokensOf(sourceKey),
    scopeKeys: scopeKeysOf(scope),
    specificity: scopeSpecificity(scope),
  };
}

export function createRecallIndex({ entries, now }: StoreParts) {
  let index = { revision: -1, byLanguage: new Map<string, IndexedEntry[]>() };

  function build(revision: number) {
    const ranked = entries
      .list()
      .filter(({ enabled, approved }) => enabled && approved)
      .map(indexed)
      .sort((a, b) => b.specificity - a.specificity || b.entry.priority - a.entry.priority);
    return { revision, byLanguage: Map.groupBy(ranked, ({ entry }) => entry.targetLanguage) };
  }

  return {
    /** Those in force now for this scope: the most specific first, then by priority, then the latest change first. */
    eligible(revision: number, targetLanguage: string, scope: MemoryScope): IndexedEntry[] {
      if (index.revision !== revision) index = build(revision);
      const at = now();
      const wanted = scopeKeysOf(scope);
      return (index.byLanguage.get(targetLanguage) ?? []).filter(
        ({ entry, scopeKeys }) =>
          SCOPE_KEYS.every((key) => scopeKeys[key] === '' || scopeKeys[key] === wanted[key]) &&
          validityAt(entry, at) === 'current',
      );
    },
  };
}

export type RecallIndex = ReturnType<typeof createRecallIndex>;
