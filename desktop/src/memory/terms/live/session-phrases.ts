// The term memory's share of the pairs that a session hands its provider when it connects.
import type {
  MemoryLayer,
  SessionContextEntry,
  SessionContextRequest,
} from '../../../shared/memory/session-memory-types.ts';
import { MAX_PHRASE_BYTES, MAX_PHRASES, phraseMapBytes } from '../../../shared/memory/term-phrases.ts';
import { fieldsOf, type Unchecked } from '../../../shared/unchecked.ts';
import { roundedBetween } from '../../../shared/values.ts';
import { DEFAULT_SESSION_ENTRY_LIMIT, DEFAULT_SESSION_PAYLOAD_BYTES } from '../limits.ts';
import { normalizeLanguage, normalizeScope, refuseForbiddenKeys } from '../request-rules.ts';
import type { StoreParts } from '../store-parts.ts';
import type { IndexedEntry, RecallIndex } from './recall-index.ts';
import { applied, phrasesOf } from './term-pairs.ts';

/** The best entry for each term. One that does not fit is skipped, so that a shorter one may still be taken. */
function select(eligible: readonly IndexedEntry[], limit: number, maxBytes: number): SessionContextEntry[] {
  // Keyed by sourceKey, which gives one entry for each term. A Map keeps the order of insertion,
  // so the result follows the order of the eligible list.
  const taken = new Map<string, SessionContextEntry>();
  for (const { entry, sourceKey, specificity } of eligible) {
    if (taken.size === limit) break;
    // The first entry in the given order wins its term, so the order of the index decides which
    // one is best. The size is that of the whole map with this entry added. With maxBytes 1000, an
    // entry that would bring the map to 1040 is passed over, and a later one that brings it to 960
    // still goes in.
    if (taken.has(sourceKey) || phraseMapBytes(phrasesOf([...taken.values(), entry])) > maxBytes) continue;
    const { id, sourceText, targetText, priority, scope, version } = entry;
    const reason = specificity > 0 ? '当前业务范围匹配' : '全局确认记忆';
    taken.set(sourceKey, { id, sourceText, targetText, priority, scope, version, reason });
  }
  return [...taken.values()];
}

export function getSessionContext(
  { settings, ftsIndexAvailable }: StoreParts,
  index: RecallIndex,
  request: Unchecked<SessionContextRequest>,
): MemoryLayer {
  refuseForbiddenKeys(request, '会话记忆请求包含不允许的密钥字段');
  const fields = fieldsOf(request);
  const targetLanguage = normalizeLanguage(fields.targetLanguage);
  const scope = normalizeScope(fields.scope);
  const { enabled, revision } = settings.read();
  // With the memory switched off nothing is eligible. The layer is still returned, with its
  // revision, no phrases and truncated false.
  const eligible = enabled ? index.eligible(revision, targetLanguage, scope) : [];
  const entries = select(
    eligible,
    roundedBetween(fields.limit, 1, MAX_PHRASES, DEFAULT_SESSION_ENTRY_LIMIT),
    roundedBetween(fields.maxBytes, 64, MAX_PHRASE_BYTES, DEFAULT_SESSION_PAYLOAD_BYTES),
  );
  // The flag compares two counts, so an entry passed over because its term was already taken sets
  // it just as one cut by the limit or the size does.
  return {
    enabled,
    revision,
    ...applied(entries),
    truncated: entries.length < eligible.length,
    scope,
    retrievalMode: 'scope-priority-snapshot',
    ftsIndexAvailable,
  };
}
