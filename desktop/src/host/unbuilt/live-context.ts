// Stands in for the live-context memory, which is not built yet: it is never active.
import { CONTEXT_TEXT_MODEL } from '../../memory/live-context-text-config.ts';
import type { ContextMemoryStatusRecord } from '../../shared/memory/context-memory.ts';
import { unbuilt } from './requests.ts';

export interface ContextMemoryOptions {
  readonly onStatus: (status: ContextMemoryStatusRecord) => void;
}

const status = {
  active: false,
  state: 'disabled',
  bufferCount: 0,
  factCount: 0,
  inFlight: false,
  lastOutcome: 'inactive',
  omittedSourceCount: 0,
  failedBatchCount: 0,
} as const;

/** The real one owns the member's epoch, the activation counter and the connection probe, and voids them on a stop. */
export function createContextMemory({ onStatus }: ContextMemoryOptions) {
  return Object.freeze({
    contextMemoryConfiguration: async () => ({
      enabled: false,
      configured: false,
      endpoint: '',
      model: CONTEXT_TEXT_MODEL,
      status,
    }),
    syncLiveContextProductSources(_snapshot?: unknown) {},
    stopContextMemory: (state: 'idle' | 'disabled' | 'failed') => onStatus({ ...status, state }),
  });
}

export const unbuiltLiveContextRequests = unbuilt(
  'getContextMemoryConfiguration',
  'saveContextMemoryConnection',
  'removeContextMemoryConnection',
  'setContextMemoryEnabled',
  'testContextMemoryConnection',
);
