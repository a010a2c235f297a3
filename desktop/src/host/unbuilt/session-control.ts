// Stands in for the session metrics, which are not built yet: nothing is collected and no file is written.
import type { OperationalLogRecord } from '../../shared/host/operations.ts';
import { NOT_BUILT } from './requests.ts';

export interface SessionMetricsOptions {
  readonly filePath: string;
  readonly onPersistenceError: (failure: { readonly phase?: string; readonly message?: string }) => void;
}

export function createSessionMetricsCollector(_options: SessionMetricsOptions) {
  return Object.freeze({
    /** Whether the record was applied. */
    record: (_record: OperationalLogRecord): boolean => false,
    /** Whether a snapshot was written. */
    checkpointSync: (): boolean => false,
    getCurrent: () => null,
    getRecent: () => null,
    get(): never {
      throw new Error(NOT_BUILT);
    },
    persistenceHealth: () => ({ ok: false }),
    async flush() {},
    async close() {},
  });
}

export type SessionMetrics = ReturnType<typeof createSessionMetricsCollector>;
