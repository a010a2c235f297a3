// A memory store on a real file, with a clock that the test moves and a list of the store's events.
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { temporaryFolder } from '../../../base/testing/temporary-folder.ts';
import { ManualClock } from '../../../shared/testing/manual-clock.ts';
import type { PlainRecord } from '../../../shared/values.ts';
import { createMemoryStore, type MemoryStoreOptions } from '../memory-store.ts';

/**
 * Taken from the folder helper, so the type follows whatever that helper needs of the test
 * context.
 */
type Cleanup = Parameters<typeof temporaryFolder>[0];

/**
 * Each call asks for a temporary folder anew. A test that opens one file twice must keep the path
 * and pass it on.
 */
export const databasePath = (t: Cleanup) => join(temporaryFolder(t), 'memory-v1.sqlite');

export function openedStore(t: Cleanup, options: MemoryStoreOptions = {}) {
  const { filePath = databasePath(t) } = options;
  // A fixed start that moves only by tick: two writes without a tick between them get the same
  // time.
  const clock = new ManualClock(Date.parse('2025-03-01T08:15:30.123Z'));
  const events: { type: string; detail?: PlainRecord }[] = [];
  // The options follow the defaults, so a test can replace the clock or the listener. With a
  // listener of its own, the returned events stay empty. The path comes last, because the options
  // may hold it as undefined.
  const store = createMemoryStore({
    now: () => new Date(clock.now()).toISOString(),
    onEvent: (type, detail) => events.push({ type, detail }),
    ...options,
    filePath,
  });
  t.after(store.close);
  return { store, filePath, clock, events };
}

/**
 * The extra fields come last and may replace even the texts, with values of a wrong type too.
 */
export const term = (sourceText: string, targetText: string, more: PlainRecord = {}) => ({
  sourceText,
  targetText,
  targetLanguage: 'en',
  ...more,
});

/**
 * A file of version 2 unless the extra fields say otherwise.
 */
export const fileOf = (entries: unknown[], more: PlainRecord = {}) => ({ schemaVersion: 2, entries, ...more });

/**
 * The index makes each term distinct, so none replaces another: a count of 3 gives numbers 0 to 2.
 */
export const manyTerms = (count: number, more?: PlainRecord) =>
  Array.from({ length: count }, (_, index) => term(`第${index}号商品`, `item ${index}`, more));

/** Runs SQL as another program would. */
export function execIn(filePath: string, sql: string): void {
  // The connection closes when the function ends, also after a failed statement.
  using database = new DatabaseSync(filePath);
  database.exec(sql);
}

/**
 * Rows of node:sqlite have no prototype, which a strict deepEqual tells from a literal. The copies
 * are plain objects.
 */
export function rowsIn(filePath: string, sql: string): PlainRecord[] {
  using database = new DatabaseSync(filePath);
  return database
    .prepare(sql)
    .all()
    .map((row) => ({ ...row }));
}
