// Reads the last records of the operations log for a report.
import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { redactForLog } from '../../base/redaction.ts';
import { isPlainRecord, parseJson, roundedBetween } from '../../shared/values.ts';
import { MAX_RECENT_EVENTS, sessionBoundEvent } from './support-events.ts';

const MAX_LOG_TAIL_BYTES = 512 * 1024;

function readTail(filePath: string): string {
  const file = openSync(filePath, 'r');
  try {
    const { size } = fstatSync(file);
    const bytes = Buffer.alloc(Math.min(size, MAX_LOG_TAIL_BYTES));
    return bytes.toString('utf8', 0, readSync(file, bytes, 0, bytes.length, size - bytes.length));
  } finally {
    closeSync(file);
  }
}

/** Lines that are no record are left out; the first line of the tail is usually cut off. */
export function readRecentLogRecords(filePath: string, limit?: unknown): unknown[] {
  let tail: string;
  try {
    tail = readTail(filePath);
  } catch {
    // A report is most needed when the disk is in trouble, so it is built without the log.
    return [];
  }
  return tail
    .split(/\r?\n/)
    .filter(Boolean)
    .slice(-roundedBetween(limit, 1, MAX_RECENT_EVENTS, MAX_RECENT_EVENTS))
    .map(parseJson)
    .filter(isPlainRecord)
    .map((record) => sessionBoundEvent(record) ?? redactForLog(record));
}
