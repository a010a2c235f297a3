// The bridge's request members for the live-context memory.

export interface LiveContextCalls {
  getContextMemoryConfiguration(): unknown;
  saveContextMemoryConnection(request: unknown): unknown;
  removeContextMemoryConnection(): unknown;
  setContextMemoryEnabled(enabled: unknown): unknown;
  testContextMemoryConnection(): unknown;
}
