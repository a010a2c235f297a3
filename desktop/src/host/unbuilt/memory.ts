// Stands in for the term memory, which is not built yet: it is empty.
import type { Log } from '../../base/log.ts';
import { unbuilt } from './requests.ts';

/**
 * The options are accepted but never read, so no file is opened at `filePath`.
 */
export function initializeMemoryStore(_options: { readonly filePath: string; readonly log: Log }) {
  // The object is frozen, and its snapshot is null instead of an empty record, so readers must
  // handle null.
  return Object.freeze({ getSnapshot: () => null, close() {} });
}

/**
 * A name outside `BridgeMember` fails type checking here.
 */
export const unbuiltMemoryRequests = unbuilt(
  'getMemory',
  'acknowledgeMemoryRecovery',
  'upsertMemory',
  'setMemoryEntryEnabled',
  'setMemoryEnabled',
  'removeMemory',
  'clearMemory',
  'getMemorySessionContext',
  'recallMemoryForSentence',
  'updateMemoryWorkingContext',
  'addSessionCorrection',
  'getMemoryUsage',
  'createMemoryCandidate',
  'resolveMemoryCandidate',
  'getMemoryVersions',
  'rollbackMemory',
  'exportMemory',
  'importMemory',
);
