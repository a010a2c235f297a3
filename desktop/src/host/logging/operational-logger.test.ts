/*
 * Runs the real log sink in a temporary folder, so that most assertions read the files it leaves
 * behind. Time comes from a manual clock: records stay queued until a test ticks to the flush
 * timer or calls flush, while the disk writes that follow are real and have to be awaited. The
 * cases go from batching and queue limits through disk troubles to the choice and removal of
 * files. Disk faults come in through the appendFile and getFreeBytes options, except for the
 * broken-off write, which needs a real limit of the system.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { appendFile } from 'node:fs/promises';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { until } from '../../base/testing/until.ts';
import { codedError } from '../../shared/errors.ts';
import type { LoggingHealth } from '../../shared/host/operations.ts';
import { ManualClock } from '../../shared/testing/manual-clock.ts';
import { createOperationalLogger, type OperationalLoggerOptions } from './operational-logger.ts';

const DAY_MS = 86_400_000;
const NOON = Date.parse('2026-03-20T12:00:00Z');
const DAY_FILE = 'desktop-2026-03-20.jsonl';

function sinkInFolder(t: TestContext, options: OperationalLoggerOptions = {}) {
  const directory = temporaryFolder(t);
  const clock = new ManualClock(NOON);
  const warnings: [code: string, dropped: number][] = [];
  function onWarning({ code, droppedRecords }: LoggingHealth) {
    warnings.push([code, droppedRecords]);
    // Were this not caught in updateHealth, a refused record would make enqueue throw into its
    // caller.
    throw new Error('A listener that fails disturbs nothing');
  }
  const sink = createOperationalLogger({
    directory,
    now: clock.now,
    timers: clock,
    minFreeBytes: 0,
    onWarning,
    ...options,
  });
  return {
    sink,
    clock,
    warnings,
    path: (name: string) => join(directory, name),
    names: () => readdirSync(directory).sort(),
    // Only lines that end in a newline count, so a torn last line would be missing from the
    // result.
    numbersIn: (name: string) =>
      (readFileSync(join(directory, name), 'utf8').match(/.+\n/g) ?? []).map((line) => JSON.parse(line).n),
    /** One batch of records with these numbers. */
    write(...numbers: number[]) {
      for (const n of numbers) sink.enqueue({ n });
      return sink.flush();
    },
  };
}

// The first record starts the timer and the second does not restart it: at 249 ms both are queued
// and no file exists, and one more millisecond writes them together.
test('writes by itself a quarter of a second after the first record, and all that is left when closed', async (t) => {
  const { sink, clock, numbersIn } = sinkInFolder(t);
  sink.enqueue({ n: 1 });
  clock.tick(249);
  sink.enqueue({ n: 2 });
  assert.deepEqual([sink.health().queueLength, existsSync(sink.file)], [2, false]);
  clock.tick(1);
  // The time in the health is empty until the first report, which a good batch makes only after
  // its append.
  await until(() => sink.health().at);
  assert.deepEqual(numbersIn(DAY_FILE), [1, 2]);
  sink.enqueue({ n: 3 });
  await sink.close();
  assert.equal(sink.enqueue({ n: 4 }), false);
  await sink.close();
  assert.deepEqual([numbersIn(DAY_FILE), clock.pendingTimers], [[1, 2, 3], 0]);
});

test('a batch waits for a slower one before it', async (t) => {
  const disk = Promise.withResolvers<void>();
  const started: Buffer[] = [];
  const { write, numbersIn } = sinkInFolder(t, {
    async appendFile(path, content) {
      // Only the first batch hangs. If writes could overlap, the second would be in this list
      // before the disk is released.
      if (started.push(content) === 1) await disk.promise;
      await appendFile(path, content);
    },
  });
  void write(1);
  const second = write(2);
  await until(() => started.length);
  assert.equal(started.length, 1);
  disk.resolve();
  await second;
  assert.deepEqual(numbersIn(DAY_FILE), [1, 2]);
});

test('what the queue cannot take is dropped and counted, the oldest first', async (t) => {
  const { sink, warnings, numbersIn } = sinkInFolder(t, { maxQueueBytes: 1024 });
  // The JSON around the text and the newline take 18 bytes, and the character takes 3 in UTF-8.
  // The record of 1026 bytes has only 354 characters, so a limit that counted characters would let
  // it in.
  const record = (n: number, bytes: number) => ({ n, text: '字'.repeat((bytes - 18) / 3) });
  for (const n of [1, 2, 3, 4]) sink.enqueue(record(n, 240));
  assert.equal(sink.enqueue({ n: 1n }), false);
  assert.equal(sink.enqueue(record(5, 1026)), false);
  // Four records make 960 bytes. With 540 more it would be 1500, so record 1 goes (1260), then
  // record 2 (1020), which fits into 1024.
  assert.equal(sink.enqueue(record(6, 540)), true);
  assert.equal(sink.health().queueBytes, 1020);
  await sink.flush();
  assert.deepEqual(numbersIn(DAY_FILE), [3, 4, 6]);
  // The numbers are running totals: one refused, one more refused, then two evicted.
  assert.deepEqual(warnings, [
    ['serialization-failed', 1],
    ['record-too-large', 2],
    ['queue-overflow', 4],
  ]);
});

test('a queue that overflows for long keeps exactly the newest records', async (t) => {
  const { sink, write, numbersIn } = sinkInFolder(t, { maxQueueBytes: 1024 });
  // With three digits every line has 10 bytes, so 102 lines (1020 bytes) fit and 798 of the 900
  // are dropped.
  const numbers = Array.from({ length: 900 }, (_, index) => 100 + index);
  await write(...numbers);
  assert.deepEqual([numbersIn(DAY_FILE), sink.health().droppedRecords], [numbers.slice(-102), 798]);
});

test('a limit of free space that is no number of bytes does not turn the guard off', async (t) => {
  // Used as given, both would disable the check, because 1000 < -1 and 1000 < NaN are false. The
  // default of 64 MiB applies instead.
  for (const minFreeBytes of [-1, Number.NaN]) {
    const { sink, write } = sinkInFolder(t, { minFreeBytes, getFreeBytes: async () => 1000 });
    await write(1);
    assert.equal(sink.health().code, 'low-disk');
  }
});

const diskTroubles = [
  ['low-disk', async () => 63 * 1024 * 1024, '剩余磁盘空间不足，已暂停写日志但不会阻断同传'],
  ['write-failed', () => Promise.reject(new Error('volume gone')), 'volume gone'],
] as const;
for (const [code, freeBytes, message] of diskTroubles)
  test(`${code}: one warning for each lost batch, and writing resumes by itself`, async (t) => {
    // The first two calls meet the trouble; later ones report endless space. That covers the
    // batches of two records and of one.
    const getFreeBytes = t.mock.fn<() => Promise<number>>(async () => Infinity, freeBytes, { times: 2 });
    const onRecovered = t.mock.fn();
    // The explicit undefined overrides the helper's 0, which would turn the guard off, and so
    // brings back the default of 64 MiB, just above the 63 reported.
    const options = { getFreeBytes, minFreeBytes: undefined, onRecovered };
    const { sink, warnings, write, numbersIn } = sinkInFolder(t, options);
    await write(1, 2);
    await write(3);
    assert.partialDeepStrictEqual(sink.health(), { ok: false, code, message });
    assert.equal(onRecovered.mock.callCount(), 0);
    await write(4);
    await write(5);
    // Two good batches follow the loss, but only the change from a failure to ok counts as a
    // recovery.
    assert.equal(onRecovered.mock.callCount(), 1);
    assert.partialDeepStrictEqual(sink.health(), { ok: true, code: 'ok', message: '', droppedRecords: 3 });
    assert.deepEqual(warnings, [
      [code, 2],
      [code, 3],
    ]);
    assert.deepEqual(numbersIn(DAY_FILE), [4, 5]);
  });

test('a file that a virus scanner holds for a moment loses no record, and is not taken for a full disk', async (t) => {
  const refusals = ['EBUSY', 'EPERM'];
  const { warnings, write, numbersIn } = sinkInFolder(t, {
    async appendFile(path, content) {
      // The first two attempts are refused and the third one writes, all within a single batch.
      const code = refusals.shift();
      if (code) throw codedError(code);
      await appendFile(path, content);
    },
  });
  await write(1);
  assert.deepEqual([numbersIn(DAY_FILE), warnings], [[1], []]);
});

test('a write that breaks off leaves no half line', { skip: process.platform === 'win32' && 'no ulimit' }, (t) => {
  const file = join(temporaryFolder(t), DAY_FILE);
  const script = `
    import { appendAllOrNothing } from ${JSON.stringify(import.meta.resolve('./log-files.ts'))};
    for (const line of ['first', 'x'.repeat(100_000), 'third'])
      await appendAllOrNothing(${JSON.stringify(file)}, line + '\\n').catch(({ code }) => console.log(code));`;
  // The system lets this process's files grow to a few kilobytes only.
  const limited = ['-c', 'ulimit -f 8 && exec "$@"', 'sh', process.execPath, '--input-type=module', '-e', script];
  assert.equal(execFileSync('sh', limited, { encoding: 'utf8' }), 'EFBIG\n');
  // The long line breaks off at the limit. Cutting the file back to the 6 bytes of the first line
  // lets the third start on a line of its own.
  assert.equal(readFileSync(file, 'utf8'), 'first\nthird\n');
});

test('a full file is followed by the next unused number, and a new day by its own file', async (t) => {
  const { sink, clock, path, write, numbersIn } = sinkInFolder(t, { maxFileBytes: 1024 });
  writeFileSync(path(DAY_FILE), 'x'.repeat(1020));
  writeFileSync(path('desktop-2026-03-20-002.jsonl'), '');
  writeFileSync(path('desktop-2026-03-19-007.jsonl'), '');
  // 1020 bytes and a record of 8 exceed 1024. The highest number of this day is 002, so 003
  // follows; the unused 001 is not filled, and the 007 of the day before does not count.
  await write(1);
  await write(2);
  assert.deepEqual(numbersIn('desktop-2026-03-20-003.jsonl'), [1, 2]);

  const moreThanAFile = Array.from({ length: 200 }, (_, n) => n);
  // This is 50 ms before midnight UTC. The batch is written 250 ms later, and the day of writing,
  // not of queueing, chooses the file.
  clock.tick(DAY_MS / 2 - 50);
  for (const n of moreThanAFile) sink.enqueue({ n });
  clock.tick(250);
  await sink.flush();
  assert.equal(sink.file, path('desktop-2026-03-21.jsonl'));
  // The batch has 1890 bytes, more than a file may hold. An empty file takes it whole, since a
  // batch is never split.
  assert.deepEqual(numbersIn('desktop-2026-03-21.jsonl'), moreThanAFile);
});

/**
 * The file being written counts towards maxFiles, so 3 leaves two older ones. With 4 days the
 * cut-off is noon on the 16th, and a file of exactly that age stays.
 */
const retentions = [
  ['by their number', { maxFiles: 3 }, [18, 19, 20]],
  ['by their age', { retentionDays: 4 }, [16, 17, 18, 19, 20]],
] as const;
for (const [rule, options, keptDays] of retentions)
  test(`old files go ${rule}; other files stay`, async (t) => {
    const { path, names, write } = sinkInFolder(t, options);
    const fileOf = (day: number) => `desktop-2026-03-${day}.jsonl`;
    function leave(name: string, day: number) {
      const writtenAt = new Date(NOON - (20 - day) * DAY_MS);
      writeFileSync(path(name), '');
      utimesSync(path(name), writtenAt, writtenAt);
    }
    for (let day = 10; day < 20; day++) leave(fileOf(day), day);
    // Old enough for either rule, but its name does not match the pattern of log files.
    leave('notes.jsonl', 1);
    await write(1);
    assert.deepEqual(names(), [...keptDays.map(fileOf), 'notes.jsonl']);
  });
