// Reads the newest records of the operations log for a report.
import { open, readdir, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { redactForLog } from '../../base/redaction.ts';
import { isPlainRecord, parseJson, roundedBetween, textOf, type PlainRecord } from '../../shared/values.ts';
import { MAX_RECENT_EVENTS, newestEvents, reportableType, sessionBoundEvent } from './support-events.ts';

/** A live session fills it in minutes, so what a report needs is also searched for in the log before it. */
const MAX_LOG_TAIL_BYTES = 512 * 1024;
/** Small, because reading a week's log shares the thread with the live sound. */
const BLOCK_BYTES = 128 * 1024;
const DAY_MS = 24 * 60 * 60_000;
/** Many a seller reports an evening only after the next ones. */
const REPORTED_DAYS = 7;
const TYPE_MARK = /"type":"([\w.-]+)"/g;

/**
 * The reportable lines, and the last one of each other type. Searches without decoding or parsing: a session under way
 * shares the thread with this.
 */
function telltaleLinesIn(bytes: Buffer): string[] {
  const text = bytes.toString('latin1');
  const found = Map.groupBy(text.matchAll(TYPE_MARK), ([, type]) => type);
  const marks = Array.from(found, ([type, all]) => (reportableType(type) ? all : all.slice(-1))).flat();
  const starts = marks.map(({ index }) => text.lastIndexOf('\n', index) + 1).sort((a, b) => a - b);
  return Array.from(new Set(starts), (start) => bytes.toString('utf8', start, bytes.indexOf('\n', start)));
}

/**
 * The records of the file's tail, and the telltale ones before it; lines that are no record are left out. The live sound
 * gets a turn after each block.
 */
async function readRecords(filePath: string, tailBytes: number): Promise<PlainRecord[]> {
  const file = await open(filePath);
  const block = Buffer.alloc(BLOCK_BYTES);
  const records: PlainRecord[] = [];
  try {
    const { size } = await file.stat();
    for (let position = 0; position < size;) {
      const { bytesRead } = await file.read(block, 0, BLOCK_BYTES, position);
      const bytes = block.subarray(0, bytesRead);
      // The next block begins with the line that this one cuts off.
      const whole = bytes.subarray(0, bytes.lastIndexOf('\n') + 1 || bytesRead);
      const lines = position < size - tailBytes ? telltaleLinesIn(whole) : whole.toString().split('\n');
      records.push(...lines.map(parseJson).filter(isPlainRecord));
      position += whole.length || Infinity;
    }
    return records;
  } finally {
    await file.close();
  }
}

/**
 * The log goes on in a new file each day and whenever one is full, which takes a talkative seller ten minutes. So the problems
 * of a week may stand in any of its files.
 */
async function filesBefore(filePath: string): Promise<string[]> {
  const names = await readdir(dirname(filePath));
  const others = names.filter((name) => name.endsWith('.jsonl') && name !== basename(filePath)).sort();
  const paths = others.map((name) => join(dirname(filePath), name));
  // One that has just been removed was the oldest.
  const files = await Promise.all(
    paths.map(async (path) => ({ path, at: (await stat(path).catch(() => null))?.mtimeMs ?? 0 })),
  );
  // While the clock is wrong by years, the files from before would pass for newer than what is happening now.
  const past = files.filter(({ at }) => at < Date.now() + DAY_MS);
  const latest = Math.max(...past.map(({ at }) => at));
  return past
    .filter(({ at }) => at > latest - REPORTED_DAYS * DAY_MS)
    .sort((a, b) => a.at - b.at)
    .map(({ path }) => path);
}

/** A report is most needed when the disk is in trouble, so what cannot be read is left out. */
const unlessUnreadable = <Item>(reading: Promise<Item[]>): Promise<Item[]> => reading.catch(() => []);

/** After a restart, the day's first file holds the newest records behind its old ones. */
const byTime = (records: readonly PlainRecord[]) =>
  records.toSorted((a, b) => (textOf(a.at) < textOf(b.at) ? -1 : Number(textOf(a.at) > textOf(b.at))));

export async function readRecentLogRecords(filePath: string, limit?: unknown): Promise<unknown[]> {
  const most = roundedBetween(limit, 1, MAX_RECENT_EVENTS, MAX_RECENT_EVENTS);
  const files = [...(await unlessUnreadable(filesBefore(filePath))), filePath];
  let newest: PlainRecord[] = [];
  for (const [index, file] of files.entries()) {
    // The last routine records may stand in the file before this one, but no further back.
    const found = readRecords(file, index < files.length - 2 ? 0 : MAX_LOG_TAIL_BYTES);
    newest = newestEvents(byTime([...newest, ...(await unlessUnreadable(found))]), most);
  }
  return newest.map((record) => sessionBoundEvent(record) ?? redactForLog(record));
}
