// The bridge's request members for the live-context memory.
import type {
  ContextConnectionCheck,
  ContextMemoryConfigurationRecord,
  ContextTextConnection,
} from './context-memory.ts';

export interface LiveContextCalls {
  getContextMemoryConfiguration(): ContextMemoryConfigurationRecord;
  /** An empty key keeps the stored one, as long as endpoint and model stay the same. */
  saveContextMemoryConnection(request: ContextTextConnection): {
    readonly canceled: boolean;
    readonly configuration: ContextMemoryConfigurationRecord;
  };
  removeContextMemoryConnection(): ContextMemoryConfigurationRecord;
  setContextMemoryEnabled(enabled: boolean): ContextMemoryConfigurationRecord;
  testContextMemoryConnection(): ContextConnectionCheck & { readonly configuration: ContextMemoryConfigurationRecord };
}
