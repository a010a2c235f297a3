// The records of the operations log, and what the main page learns when the log is in trouble.

/** One line of the log. The session metrics receive the same record. */
export interface OperationalLogRecord {
  readonly at: string;
  readonly type: string;
  readonly sessionId?: string;
  readonly detail: unknown;
}

export type LoggingHealthCode =
  | 'ok'
  | 'serialization-failed'
  | 'record-too-large'
  | 'queue-overflow'
  | 'low-disk'
  | 'write-failed';

/** Nothing can be written, as on a full disk. */
export const LOG_WRITE_FAILURES = ['low-disk', 'write-failed'] as const satisfies readonly LoggingHealthCode[];

export interface LoggingHealth {
  readonly ok: boolean;
  readonly code: LoggingHealthCode;
  readonly message: string;
  /** Since the start of the process. */
  readonly droppedRecords: number;
  /** Empty before the first write or failure. */
  readonly at: string;
  readonly queueBytes: number;
  readonly queueLength: number;
  readonly maxQueueBytes: number;
}

export interface OperationalWarning {
  readonly code: string;
  readonly message: string;
  readonly droppedRecords: number;
  readonly at: string;
}

/** The `observedBy` of the records about a hung page. */
export const WINDOW_OBSERVER = 'electron-main-process';
