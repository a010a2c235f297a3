// A log sink that never blocks live audio: a bounded queue, written in batches. Every lost record is counted and
// reported.
import { mkdir, statfs } from 'node:fs/promises';
import { resolve } from 'node:path';
import { backgroundTimers } from '../../base/background-timers.ts';
import { SerialQueue } from '../../shared/async.ts';
import { errorMessage } from '../../shared/errors.ts';
import type { LoggingHealth, LoggingHealthCode } from '../../shared/host/operations.ts';
import type { Timer, Timers } from '../../shared/timers.ts';
import { clamp, isCount } from '../../shared/values.ts';
import { LineQueue, type Batch } from './line-queue.ts';
import { appendAllOrNothing, createLogFiles } from './log-files.ts';

const MIB = 1024 * 1024;
export const DEFAULT_MAX_FILE_BYTES = 5 * MIB;
export const DEFAULT_MAX_QUEUE_BYTES = MIB;
export const DEFAULT_MIN_FREE_BYTES = 64 * MIB;

const HEALTH_MESSAGES: Record<LoggingHealthCode, string> = {
  ok: '',
  'serialization-failed': '日志事件无法序列化，已安全丢弃',
  'record-too-large': '单条日志超过队列上限，已安全丢弃',
  'queue-overflow': '日志队列已达到上限，已丢弃最早记录以保护直播',
  'low-disk': '剩余磁盘空间不足，已暂停写日志但不会阻断同传',
  'write-failed': '日志写入失败',
};

export interface OperationalLoggerOptions {
  readonly directory?: string;
  readonly maxFileBytes?: number;
  /**
   * Also the limit for a single record, newline included.
   */
  readonly maxQueueBytes?: number;
  readonly maxFiles?: number;
  readonly retentionDays?: number;
  readonly flushIntervalMs?: number;
  /** 0 turns the guard off. */
  readonly minFreeBytes?: number;
  /** Called for every loss of records. */
  readonly onWarning?: (health: LoggingHealth) => void;
  /** Called when records are written again after a loss. */
  readonly onRecovered?: () => void;
  /**
   * Should write all of the content or nothing: a failed batch is counted as lost in full, and the
   * recorded file size grows only after a success.
   */
  readonly appendFile?: (path: string, content: Buffer) => Promise<void>;
  readonly getFreeBytes?: () => Promise<number>;
  readonly now?: () => number;
  readonly timers?: Timers;
}

async function freeBytesOf(directory: string): Promise<number> {
  // Counts the blocks open to ordinary users, without those the system reserves.
  const { bavail, bsize, blocks } = await statfs(directory);
  // Some network and virtual file systems report no size at all.
  return blocks === 0 ? Infinity : bavail * bsize;
}

/**
 * With || a 0 or NaN also falls back to the default, and what remains is forced into its range.
 * The free-space limit is treated apart because there 0 has a meaning.
 */
function withDefaults({ now = Date.now, ...options }: OperationalLoggerOptions) {
  const directory = resolve(options.directory ?? 'logs');
  return {
    directory,
    maxFileBytes: Math.max(1024, options.maxFileBytes || DEFAULT_MAX_FILE_BYTES),
    maxQueueBytes: Math.max(1024, options.maxQueueBytes || DEFAULT_MAX_QUEUE_BYTES),
    maxFiles: clamp(options.maxFiles || 14, 1, 100),
    retentionDays: clamp(options.retentionDays || 14, 1, 365),
    flushIntervalMs: clamp(options.flushIntervalMs || 250, 10, 5000),
    minFreeBytes: isCount(options.minFreeBytes) ? options.minFreeBytes : DEFAULT_MIN_FREE_BYTES,
    appendFile: options.appendFile ?? appendAllOrNothing,
    getFreeBytes: options.getFreeBytes ?? (() => freeBytesOf(directory)),
    // A clock that returns NaN would make toISOString throw, so it counts as 1970.
    now: () => new Date(now() || 0),
    timers: options.timers ?? backgroundTimers,
  };
}

/**
 * JSON escapes line breaks inside strings, so each record stays on one line. Null stands for a
 * record that cannot be turned into JSON, such as one with a BigInt or a cycle.
 */
function serialize(record: object): string | null {
  try {
    return `${JSON.stringify(record)}\n`;
  } catch {
    return null;
  }
}

/**
 * Queueing is synchronous and touches no disk. A timer or a caller then runs flush, which takes
 * the whole queue as one batch and hands it to a serial chain of writes.
 */
export function createOperationalLogger(options: OperationalLoggerOptions = {}) {
  const settings = withDefaults(options);
  const { maxQueueBytes, timers } = settings;
  const files = createLogFiles(settings);
  const queue = new LineQueue(maxQueueBytes);
  // The dropped records are a total for the sink's lifetime; a recovery does not reset it.
  let state = { code: 'ok' as LoggingHealthCode, message: '', droppedRecords: 0, at: '' };
  let flushTimer: Timer | null = null;
  // Keeps batches in order, and keeps the operations of the log files from overlapping, which they
  // do not allow.
  const writes = new SerialQueue();
  let closed = false;

  function health(): LoggingHealth {
    return {
      ok: state.code === 'ok',
      ...state,
      queueBytes: queue.bytes,
      queueLength: queue.length,
      maxQueueBytes,
    };
  }

  // The state is replaced before the listeners run, so they see the new health. A good batch after
  // any kind of loss, even an overflow, counts as a recovery.
  function updateHealth(code: LoggingHealthCode, dropped = 0, message = ''): void {
    const recovers = code === 'ok' && state.code !== 'ok';
    state = {
      code,
      message: (message || HEALTH_MESSAGES[code]).slice(0, 240),
      droppedRecords: state.droppedRecords + dropped,
      at: settings.now().toISOString(),
    };
    try {
      if (code !== 'ok') options.onWarning?.(health());
      if (recovers) options.onRecovered?.();
    } catch {
      // Ignored: the only place to report a failing listener is this same log.
    }
  }

  function refuse(code: LoggingHealthCode): false {
    updateHealth(code, 1);
    return false;
  }

  // Never rejects. A batch that fails is not queued again: all its lines are added to the dropped
  // ones.
  async function write({ content, lines }: Batch): Promise<void> {
    try {
      // Repeated for each batch, since the folder may have been deleted meanwhile, and measuring
      // free space needs it to exist.
      await mkdir(settings.directory, { recursive: true });
      if ((await settings.getFreeBytes()) < settings.minFreeBytes) return updateHealth('low-disk', lines);
      await files.append(content);
      updateHealth('ok');
    } catch (error) {
      updateHealth('write-failed', lines, errorMessage(error));
    }
  }

  /** Settles when everything queued so far is written or dropped. Never fails. */
  function flush(): Promise<void> {
    timers.clearTimer(flushTimer);
    // Without this, enqueue would take the old timer for a pending one and never set another.
    flushTimer = null;
    const batch = queue.takeAll();
    if (batch.lines > 0) void writes.run(() => write(batch));
    // Even with nothing new to write, this waits for the batches under way.
    return writes.idle();
  }

  return Object.freeze({
    enqueue(record: object): boolean {
      if (closed) return false;
      const line = serialize(record);
      if (line === null) return refuse('serialization-failed');
      const bytes = Buffer.byteLength(line);
      if (bytes > maxQueueBytes) return refuse('record-too-large');
      // Makes room by dropping the oldest lines, so the new record is accepted even when others
      // are lost.
      const evicted = queue.add(line, bytes);
      if (evicted > 0) updateHealth('queue-overflow', evicted);
      // Later records do not push the timer back, so a steady stream cannot delay writing.
      flushTimer ??= timers.setTimer(() => void flush(), settings.flushIntervalMs);
      return true;
    },
    flush,
    close(): Promise<void> {
      // Set before the flush, so that no record can slip in behind the last batch and start a
      // timer again.
      closed = true;
      return flush();
    },
    health,
    /** The file last written, or before the first write the day's first one. */
    get file(): string {
      return files.currentPath();
    },
  });
}
