// The state of the whole memory at one moment, as the panels show it.
import type {
  MemoryEntry,
  MemoryRecoveryStatus,
  MemorySnapshot,
  MemoryTerm,
  StoredMemoryEntry,
} from '../../../shared/memory/memory-types.ts';
import { MEMORY_SCHEMA_VERSION } from '../database/schema.ts';
import * as limits from '../limits.ts';
import type { StoreParts } from '../store-parts.ts';

/**
 * The panels get fewer candidates than an export, which asks for up to MAX_MEMORY_CANDIDATES.
 */
const SHOWN_CANDIDATES = 100;

/**
 * The start belongs to the period and the end does not: a term valid until noon is expired at noon
 * exactly. Null leaves that side open.
 */
export function validityAt({ validFrom, validUntil }: MemoryTerm, at: string): MemoryEntry['validityState'] {
  if (validFrom !== null && Date.parse(validFrom) > Date.parse(at)) return 'scheduled';
  return validUntil !== null && Date.parse(validUntil) <= Date.parse(at) ? 'expired' : 'current';
}

/**
 * Both added fields depend on the given moment and are worked out anew for each answer. An entry
 * is effective only if it is enabled, approved and within its period; the switch of the whole
 * memory is not considered here.
 */
export function publicEntry(entry: StoredMemoryEntry, at: string): MemoryEntry {
  const validityState = validityAt(entry, at);
  return { ...entry, effective: entry.enabled && entry.approved && validityState === 'current', validityState };
}

export function takeSnapshot(parts: StoreParts, recovery: MemoryRecoveryStatus): MemorySnapshot {
  // One moment serves all entries, so the list and its count of active entries cannot disagree
  // about a term that expires meanwhile.
  const at = parts.now();
  const entries = parts.entries.list().map((entry) => publicEntry(entry, at));
  const candidates = parts.candidates.list('pending', SHOWN_CANDIDATES);
  return {
    schemaVersion: MEMORY_SCHEMA_VERSION,
    storage: 'embedded-sqlite',
    retrievalMode: 'scope-priority-snapshot',
    ftsIndexAvailable: parts.ftsIndexAvailable,
    ...parts.settings.read(),
    entries,
    candidates,
    summary: { total: entries.length, active: entries.filter(({ effective }) => effective).length },
    candidateSummary: { pending: candidates.length },
    recovery: { ...recovery },
    limits: {
      storedEntries: limits.MAX_MEMORY_ENTRIES,
      storedCandidates: limits.MAX_MEMORY_CANDIDATES,
      sessionEntries: limits.DEFAULT_SESSION_ENTRY_LIMIT,
      sessionPayloadBytes: limits.DEFAULT_SESSION_PAYLOAD_BYTES,
      recallEntries: limits.DEFAULT_RECALL_LIMIT,
      recallPayloadBytes: limits.DEFAULT_RECALL_PAYLOAD_BYTES,
    },
  };
}
