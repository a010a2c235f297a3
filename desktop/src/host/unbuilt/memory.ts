// Stands in for the term memory, the live context, the materials and the history: none is built yet, all are empty.
import type { Log } from '../../base/log.ts';
import type { ProtectedStringCodec } from '../../base/protected-string-codec.ts';

export function initializeMemoryStore(_options: { readonly filePath: string; readonly log: Log }) {
  return Object.freeze({ getSnapshot: () => null, close() {} });
}

export interface ContextMemoryOptions {
  readonly onStatus: (status: { readonly active: boolean; readonly state: string }) => void;
}

/** The real one owns the member's epoch, the activation counter and the connection probe, and voids them on a stop. */
export function createContextMemory({ onStatus }: ContextMemoryOptions) {
  return Object.freeze({
    contextMemoryConfiguration: async () => null,
    stopContextMemory: (state: 'idle' | 'disabled') => onStatus({ active: false, state }),
  });
}

export function createMaterialTermImport() {
  return Object.freeze({ async clear() {} });
}

export interface TranslationHistoryOptions {
  readonly directory: string;
  readonly codec: ProtectedStringCodec;
  readonly getScope: () => string;
}

export function createTranslationHistoryStore(_options: TranslationHistoryOptions) {
  return Object.freeze({ async end(_sessionId: string, _reason: string) {} });
}
