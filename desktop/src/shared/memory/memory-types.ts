// The term memory as the pages see it: confirmed entries, suggestions that wait for the seller, and their history.
import type { MemoryScope } from '../host/settings.ts';

export const CATEGORIES = ['term', 'product', 'name', 'place', 'correction'] as const;
export const CANDIDATE_STATUSES = ['pending', 'approved', 'rejected'] as const;
export const EVIDENCE_KINDS = ['explicit-correction', 'post-live-review', 'operator-suggestion', 'import'] as const;

export type MemoryCategory = (typeof CATEGORIES)[number];
export type CandidateStatus = (typeof CANDIDATE_STATUSES)[number];
export type EvidenceKind = (typeof EVIDENCE_KINDS)[number];

/** What entries and candidates have in common. */
export interface MemoryTerm {
  readonly category: MemoryCategory;
  readonly sourceText: string;
  readonly targetText: string;
  readonly targetLanguage: string;
  readonly priority: number;
  /** An empty field means "any". */
  readonly scope: MemoryScope;
  /** Inclusive. */
  readonly validFrom: string | null;
  /** Exclusive. */
  readonly validUntil: string | null;
  readonly highRisk: boolean;
}

/** An entry as it is kept in its versions and in an export. */
export interface StoredMemoryEntry extends MemoryTerm {
  readonly id: string;
  readonly enabled: boolean;
  readonly approved: boolean;
  readonly version: number;
  readonly createdAt: string;
  readonly updatedAt: string;
}

export interface MemoryEntry extends StoredMemoryEntry {
  /** Enabled, approved and current. The global switch and the scope are not considered. */
  readonly effective: boolean;
  readonly validityState: 'current' | 'scheduled' | 'expired';
}

export interface MemoryEvidence {
  readonly evidenceKind: EvidenceKind;
  readonly evidenceExcerpt: string;
  readonly sourceReference: string;
}

export interface MemoryCandidate extends MemoryTerm, MemoryEvidence {
  readonly id: string;
  readonly status: CandidateStatus;
  /** The entry that its approval made or changed. */
  readonly memoryId: string | null;
  readonly createdAt: string;
  readonly resolvedAt: string | null;
}

export interface MemoryVersionRecord {
  readonly version: number;
  readonly changeKind: string;
  readonly createdAt: string;
  readonly sourceText: string;
  readonly targetText: string;
  readonly enabled: boolean;
  readonly scope: MemoryScope;
}

/** After a damaged database was replaced, the translated voice stays off until the seller has acknowledged it. */
export interface MemoryRecoveryStatus {
  readonly kind: 'none' | 'corrupt-rebuilt' | 'recovery-marker-invalid' | 'unavailable';
  readonly performed: boolean;
  readonly requiresAcknowledgement: boolean;
  readonly acknowledged: boolean;
  readonly recoveredFilename: string;
  readonly warning: string;
}

export interface MemorySnapshot {
  readonly schemaVersion: 2;
  readonly storage: 'embedded-sqlite';
  readonly retrievalMode: 'scope-priority-snapshot';
  readonly ftsIndexAvailable: boolean;
  readonly enabled: boolean;
  readonly revision: number;
  readonly updatedAt: string;
  /** Newest change first. */
  readonly entries: readonly MemoryEntry[];
  /** The newest 100 that are pending. */
  readonly candidates: readonly MemoryCandidate[];
  readonly summary: { readonly total: number; readonly active: number };
  readonly candidateSummary: { readonly pending: number };
  readonly recovery: MemoryRecoveryStatus;
  readonly limits: {
    readonly storedEntries: number;
    readonly storedCandidates: number;
    readonly sessionEntries: number;
    readonly sessionPayloadBytes: number;
    readonly recallEntries: number;
    readonly recallPayloadBytes: number;
  };
}

export interface MemoryTermRequest extends Partial<Omit<MemoryTerm, 'scope'>> {
  readonly sourceText: string;
  readonly targetText: string;
  readonly targetLanguage: string;
  readonly scope?: Partial<MemoryScope>;
}

/** With an id it edits that entry. Without one it creates an entry, or replaces that of the same term and scope. */
export interface MemoryEntryRequest extends MemoryTermRequest {
  readonly id?: string;
  readonly enabled?: boolean;
}

export interface MemoryCandidateRequest extends MemoryTermRequest, Partial<MemoryEvidence> {}

export type CandidateDecision = 'approve' | 'reject';

/** The seller's last edits to a candidate that is being approved. */
export interface CandidateApproval extends Partial<Omit<MemoryTermRequest, 'highRisk'>> {
  /** An existing entry to edit. */
  readonly memoryId?: string;
  readonly confirmedHighRisk?: boolean;
}

export interface MemoryEntrySaved {
  readonly entry: MemoryEntry;
  readonly replacedExisting: boolean;
  readonly snapshot: MemorySnapshot;
}

export interface MemoryEntryRestored {
  readonly entry: MemoryEntry;
  readonly restoredVersion: number;
  readonly snapshot: MemorySnapshot;
}

export interface MemoryCandidateSaved {
  readonly candidate: MemoryCandidate;
  readonly replacedExisting: boolean;
  readonly snapshot: MemorySnapshot;
}

export interface MemoryCandidateResolved {
  readonly candidate: MemoryCandidate;
  /** Null after a rejection. */
  readonly memory: MemoryEntry | null;
  readonly snapshot: MemorySnapshot;
}

export interface MemoryImportResult {
  readonly imported: number;
  readonly candidates: number;
  readonly replaced: number;
  readonly snapshot: MemorySnapshot;
}
