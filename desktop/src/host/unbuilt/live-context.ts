// Stands in for the live-context memory, which is not built yet: it is never active.
import { unbuilt } from './requests.ts';

export interface ContextMemoryOptions {
  readonly onStatus: (status: { readonly active: boolean; readonly state: string }) => void;
}

/** The real one owns the member's epoch, the activation counter and the connection probe, and voids them on a stop. */
export function createContextMemory({ onStatus }: ContextMemoryOptions) {
  return Object.freeze({
    contextMemoryConfiguration: async () => null,
    syncLiveContextProductSources(_snapshot?: unknown) {},
    stopContextMemory: (state: 'idle' | 'disabled' | 'failed') => onStatus({ active: false, state }),
  });
}

export const unbuiltLiveContextRequests = unbuilt(
  'getContextMemoryConfiguration',
  'saveContextMemoryConnection',
  'removeContextMemoryConnection',
  'setContextMemoryEnabled',
  'testContextMemoryConnection',
);
