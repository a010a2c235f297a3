// The bridge's request members for the term memory.

export interface MemoryCalls {
  getMemory(): unknown;
  acknowledgeMemoryRecovery(request: unknown): unknown;
  upsertMemory(entry: unknown): unknown;
  setMemoryEntryEnabled(id: unknown, enabled: unknown): unknown;
  setMemoryEnabled(enabled: unknown): unknown;
  removeMemory(id: unknown): unknown;
  clearMemory(): unknown;
  getMemorySessionContext(request: unknown): unknown;
  recallMemoryForSentence(request: unknown): unknown;
  updateMemoryWorkingContext(request: unknown): unknown;
  addSessionCorrection(request: unknown): unknown;
  getMemoryUsage(request: unknown): unknown;
  createMemoryCandidate(candidate: unknown): unknown;
  resolveMemoryCandidate(id: unknown, decision: unknown, options: unknown): unknown;
  getMemoryVersions(id: unknown): unknown;
  rollbackMemory(id: unknown, version: unknown): unknown;
  exportMemory(): unknown;
  importMemory(): unknown;
}
