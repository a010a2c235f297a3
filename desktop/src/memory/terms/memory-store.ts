// The term memory: the seller's confirmed translations on disk, and what live sessions take from them.
// This file puts the parts together; every operation is synchronous.
import { resolve } from 'node:path';
import type { Log } from '../../base/log.ts';
import { compactUuid } from '../../shared/identifiers.ts';
import type { SessionContextRequest, MemoryUsageRequest } from '../../shared/memory/session-memory-types.ts';
import type { Unchecked } from '../../shared/unchecked.ts';
import type { IngestRequest } from '../live-context/buffer/records.ts';
import { createLiveContextMemory, type LiveContextOptions } from '../live-context/live-context-memory.ts';
import { openDatabase } from './database/open-database.ts';
import { removeRecoveryMarker } from './database/recovery.ts';
import { MEMORY_SCHEMA_VERSION } from './database/schema.ts';
import { createCorrectionReview } from './live/correction-review.ts';
import { createRecallIndex } from './live/recall-index.ts';
import { createRecall, withFallback } from './live/recall.ts';
import { getSessionContext } from './live/session-phrases.ts';
import { listUsage, recordUsage, type UsageRequest } from './live/usage.ts';
import { createWorkingSessions } from './live/working-sessions.ts';
import { normalizeIso } from './request-rules.ts';
import type { StoreParts } from './store-parts.ts';
import { createCandidateOperations } from './stored/candidates.ts';
import { createEntryOperations } from './stored/entries.ts';
import { exportData, importData } from './stored/export-file.ts';
import { takeSnapshot } from './stored/snapshot.ts';

export interface MemoryStoreOptions {
  readonly filePath?: string;
  /** ISO text. */
  readonly now?: () => string;
  readonly randomUUID?: () => string;
  readonly onEvent?: Log;
  /** With it, the stable sentences of a session go to the live context buffer. */
  readonly liveContext?: LiveContextOptions;
}

/**
 * Opens the database and gathers what the operations share. recovery is returned apart from the
 * parts because the store replaces it when it is acknowledged, while the parts stay fixed.
 */
function openParts(path: string, options: MemoryStoreOptions) {
  const { now: clock = () => new Date().toISOString(), randomUUID, onEvent: log = () => {} } = options;
  function now(): string {
    // A clock supplied in the options is checked at each call. An unreadable time throws inside
    // normalizeIso, a missing one gives null and throws on the next line, so what reaches the
    // tables is UTC text from toISOString.
    const time = normalizeIso(clock(), '当前时间');
    if (time === null) throw new Error('当前时间格式不正确');
    return time;
  }
  const { recovery, ...connection } = openDatabase(path, now, log);
  const parts: StoreParts = {
    ...connection,
    now,
    // The ids are checked elsewhere against a prefix, "_" and 32 hex digits, so a randomUUID given
    // in the options has to yield a full UUID.
    newId: (prefix) => `${prefix}_${compactUuid(randomUUID?.())}`,
    log,
  };
  return { parts, recovery };
}

export function createMemoryStore(options: MemoryStoreOptions = {}) {
  const { liveContext, onEvent } = options;
  // A relative path is resolved against the working directory once, so that the database and the
  // recovery marker are found from the same absolute path later on.
  const path = resolve(options.filePath ?? 'memory-v1.sqlite');
  // The buffer reports to its own onEvent if it was given one, and otherwise to that of the store.
  const buffer = createLiveContextMemory({ ...liveContext, onEvent: liveContext?.onEvent ?? onEvent });
  const opened = openParts(path, options);
  const { parts } = opened;
  let { recovery } = opened;
  let closed = false;

  // Reads recovery at the time of the call, so a snapshot taken after the acknowledgement shows
  // it.
  const getSnapshot = () => takeSnapshot(parts, recovery);

  // closed is tested at each call and not when the operation is wrapped, so a function handed out
  // earlier also refuses once the store is closed.
  function whileOpen<Values extends unknown[], Result>(operation: (...values: Values) => Result) {
    return (...values: Values): Result => {
      if (closed) throw new Error('记忆库已经关闭');
      return operation(...values);
    };
  }

  /** A change that returns the new state of the memory. */
  function thenSnapshot<Values extends unknown[]>(operation: (...values: Values) => void) {
    // The snapshot is taken after the operation has returned, so it contains the change. If the
    // operation throws, no snapshot is taken and the error goes to the caller.
    return whileOpen((...values: Values) => {
      operation(...values);
      return getSnapshot();
    });
  }

  /** A change that returns the new state beside its own result. */
  function withSnapshot<Values extends unknown[], Result extends object>(operation: (...values: Values) => Result) {
    // snapshot stands last and would replace a field of the same name in the operation's own
    // result.
    return whileOpen((...values: Values) => ({ ...operation(...values), snapshot: getSnapshot() }));
  }

  // The marker is removed before the state changes. If the removal throws, recovery stays
  // unacknowledged and the call can be repeated. Once acknowledged, a further call does nothing,
  // but it still needs confirmed to be exactly true.
  function acknowledgeRecovery(request: Unchecked<{ confirmed: boolean }>): void {
    if (request?.confirmed !== true) throw new Error('必须由主播明确确认记忆库重建告警');
    if (recovery.acknowledged) return;
    removeRecoveryMarker(path);
    recovery = { ...recovery, acknowledged: true };
    const { kind, recoveredFilename } = recovery;
    parts.log('memory.database_recovery_acknowledged', { kind, recoveredFilename });
  }

  const entries = createEntryOperations(parts);
  const candidates = createCandidateOperations(parts);
  const review = createCorrectionReview(parts);
  // The presence of liveContext decides the starting mode. Even an empty object sends the
  // sentences to the buffer from the first session on.
  const sessions = createWorkingSessions(parts, buffer, review, liveContext !== undefined);
  const index = createRecallIndex(parts);
  const recallForSentence = whileOpen(createRecall(parts, index, sessions));

  parts.log('memory.database_ready', {
    schemaVersion: MEMORY_SCHEMA_VERSION,
    storage: 'embedded-sqlite',
    ftsAvailable: parts.ftsIndexAvailable,
    workingContextPersisted: false,
  });
  // Runs while the store is being created, before a caller can begin a session, so it cannot meet
  // corrections of a session that this store is running.
  review.saveLeftoverCorrections();

  return Object.freeze({
    // A copy, so that the caller cannot change the state that later snapshots are built from.
    getRecoveryStatus: () => ({ ...recovery }),
    acknowledgeRecovery: thenSnapshot(acknowledgeRecovery),
    // The order matters. Ending the sessions sends their corrections to review and calls the
    // buffer, so both the buffer and the database must still be open. closed is set after that,
    // and the database goes last. A second call returns at once.
    close(): void {
      if (closed) return;
      sessions.endAll();
      buffer.close();
      closed = true;
      parts.database.close();
    },

    getSnapshot: whileOpen(getSnapshot),
    findSameTerm: whileOpen(entries.findSameTerm),
    upsert: withSnapshot(entries.upsert),
    setEntryEnabled: thenSnapshot(entries.setEntryEnabled),
    setEnabled: thenSnapshot(entries.setEnabled),
    remove: thenSnapshot(entries.remove),
    clear: thenSnapshot(() => {
      // The stored entries go first. If that throws, the running sessions keep their corrections.
      // dropAll then ends them without a review, which would otherwise write terms back into the
      // memory just cleared.
      entries.clear();
      sessions.dropAll();
    }),
    getVersions: whileOpen(entries.getVersions),
    rollback: withSnapshot(entries.rollback),
    createCandidate: withSnapshot(candidates.createCandidate),
    listCandidates: whileOpen(candidates.listCandidates),
    resolveCandidate: withSnapshot(candidates.resolveCandidate),
    exportData: whileOpen(() => exportData(parts)),
    importData: withSnapshot((file: unknown) => importData(parts, file)),

    getSessionContext: whileOpen((request: Unchecked<SessionContextRequest>) =>
      getSessionContext(parts, index, request),
    ),
    recallForSentence,
    safeRecallForSentence: withFallback(parts, recallForSentence),
    recordUsage: whileOpen((request: UsageRequest) => recordUsage(parts, request)),
    listUsage: whileOpen((request?: Unchecked<MemoryUsageRequest>) => listUsage(parts, request)),

    beginSession: whileOpen(sessions.beginSession),
    transferSession: whileOpen(sessions.transferSession),
    updateWorkingContext: whileOpen(sessions.updateWorkingContext),
    getWorkingContext: whileOpen(sessions.getWorkingContext),
    getSessionCorrections: whileOpen(sessions.getSessionCorrections),
    addSessionCorrection: whileOpen(sessions.addSessionCorrection),
    endSession: whileOpen(sessions.endSession),

    setLiveContextEnabled: whileOpen((enabled: boolean) => {
      // The mode is entered whatever enabled says, so with false the sessions no longer keep
      // sentences themselves either. It comes before buffer.setEnabled, so the sessions' own lists
      // are already empty when the buffer changes.
      sessions.enterLiveContextMode();
      return buffer.setEnabled(enabled);
    }),
    getLiveContextStatus: buffer.getStatus,
    getLiveContext: buffer.getContext,
    flushLiveContext: buffer.flush,
    syncLiveContextProducts: buffer.syncProducts,
    setLiveContextProduct: buffer.setCurrentProduct,
    ingestLiveContextProduct: whileOpen((request: IngestRequest) => buffer.ingest({ ...request, kind: 'product' })),
  });
}

export type MemoryStore = ReturnType<typeof createMemoryStore>;
