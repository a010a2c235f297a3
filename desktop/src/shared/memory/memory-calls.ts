// The bridge's request members for the term memory.
import type { SavedFile } from '../bridge/saved-file.ts';
import type * as Stored from './memory-types.ts';
import type * as Live from './session-memory-types.ts';

export interface MemoryCalls {
  getMemory(): Stored.MemorySnapshot;
  /**
   * `confirmed` is a plain boolean, so the type also admits a call with `false`.
   */
  acknowledgeMemoryRecovery(request: { confirmed: boolean }): Stored.MemorySnapshot;
  upsertMemory(entry: Stored.MemoryEntryRequest): Stored.MemoryEntrySaved;
  setMemoryEntryEnabled(id: string, enabled: boolean): Stored.MemorySnapshot;
  /**
   * The switch for the whole memory. It is separate from each entry's own flag, and an entry's
   * `effective` does not take it into account.
   */
  setMemoryEnabled(enabled: boolean): Stored.MemorySnapshot;
  removeMemory(id: string): Stored.MemorySnapshot;
  clearMemory(): Stored.MemorySnapshot;
  createMemoryCandidate(candidate: Stored.MemoryCandidateRequest): Stored.MemoryCandidateSaved;
  /**
   * `options` holds edits for an approval, yet the type also admits it beside "reject".
   */
  resolveMemoryCandidate(
    id: string,
    decision: Stored.CandidateDecision,
    options?: Stored.CandidateApproval,
  ): Stored.MemoryCandidateResolved;
  getMemoryVersions(id: string): Stored.MemoryVersionRecord[];
  /**
   * `version` is a number as listed by `getMemoryVersions` for the same id.
   */
  rollbackMemory(id: string, version: number): Stored.MemoryEntryRestored;
  exportMemory(): SavedFile;
  /**
   * Test `canceled` first: the counts and the snapshot exist only when it is `false`.
   */
  importMemory(): { canceled: true } | ({ canceled: false } & Stored.MemoryImportResult);

  /** A bare text is the target language. */
  getMemorySessionContext(request: string | Live.SessionContextRequest): Live.MemorySessionContext;
  recallMemoryForSentence(request: Live.SentenceRecallRequest): Live.MemoryRecallResult;
  /**
   * `fallback` is either `true` or absent, never `false`.
   */
  updateMemoryWorkingContext(request: Live.StableSentenceRequest): Live.WorkingContextSummary & { fallback?: true };
  addSessionCorrection(request: Live.SessionCorrectionRequest): Live.SessionCorrectionResult;
  getMemoryUsage(request?: Live.MemoryUsageRequest): Live.MemoryUsageRecord[];
}
