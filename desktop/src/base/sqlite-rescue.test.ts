/*
 * Damages real SQLite databases and checks that a rescue keeps all their terms, even when it is
 * cut short. Each round makes a damaged file first and only then intercepts the file changes,
 * because making it needs the same fs functions. After the interruption the real functions return,
 * finishRebuild or a second rebuild plays the next start, and the terms are counted.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { dirname, join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { codedError } from '../shared/errors.ts';
import { copyAside } from './set-aside.ts';
import { finishRebuild, rebuildDatabase } from './sqlite-rescue.ts';
import { openSqlite, type Database } from './sqlite.ts';
import { temporaryFolder } from './testing/temporary-folder.ts';

const PAGE_BYTES = 4096;
const TERMS = 300;

function connect(path: string): Database {
  const database = openSqlite(path, ['journal_mode = WAL']);
  database.exec('CREATE TABLE IF NOT EXISTS notes (text); CREATE TABLE IF NOT EXISTS terms (text)');
  return database;
}

const rebuild = (path: string) =>
  rebuildDatabase(path, { tables: ['notes', 'terms'], connect, complete() {}, keepDamaged: () => copyAside(path) });

/**
 * connect creates absent tables, so a database that lost everything gives 0 here and not an error.
 */
function termsIn(path: string): number {
  const database = connect(path);
  const { length } = database.statement('SELECT text FROM terms').all();
  database.close();
  return length;
}

/** As a killed host leaves it: the page of the notes is damaged, and the last term stands only in the log. */
function damagedDatabase(t: TestContext): string {
  const path = join(temporaryFolder(t), 'terms.sqlite');
  const writer = connect(path);
  writer.exec(`INSERT INTO notes VALUES ('note')`);
  const add = writer.statement('INSERT INTO terms VALUES (?)');
  // Deleted rows leave free pages, so the rebuilt database has another page in each place than the old log.
  writer.transaction(() => Array.from({ length: TERMS }, () => add.run('deleted'.repeat(9))));
  writer.exec('DELETE FROM terms');
  // 299 numbered terms, so that the last one below makes up the 300 of TERMS.
  writer.transaction(() => Array.from({ length: TERMS - 1 }, (_, number) => add.run(`term ${number}`.repeat(9))));
  // Moves all rows so far into the database file and empties the log. What is added next stands
  // only in the log.
  writer.exec('PRAGMA wal_checkpoint(TRUNCATE)');
  add.run('the last');
  const damaged = join(dirname(path), 'damaged.sqlite');
  // Copied while the writer is open, since closing the last connection would move the log into the
  // database and delete it.
  for (const suffix of ['', '-wal']) fs.copyFileSync(path + suffix, damaged + suffix);
  writer.close();
  // Overwrites bytes 4096 to 8191, the second page. The first one, with the header and the schema,
  // stays readable.
  fs.writeFileSync(damaged, fs.readFileSync(damaged).fill(0xa5, PAGE_BYTES, 2 * PAGE_BYTES));
  return damaged;
}

/**
 * The mocks replace these methods on the fs object itself, so they reach code that calls them as
 * fs.name. What SQLite writes by itself does not pass through here.
 */
const CHANGES = ['writeFileSync', 'copyFileSync', 'renameSync', 'rmSync'] as const;

/** Asks `refusal` before each change of a file. */
function intercept(t: TestContext, refusal: (paths: unknown[]) => Error | undefined): () => void {
  const mocks = CHANGES.map((name) => {
    const change = fs[name] as (...values: unknown[]) => void;
    return t.mock.method(fs, name, (...values: unknown[]) => {
      // The first two values are the source and the destination of a copy or rename, so a refusal
      // can depend on either.
      const error = refusal(values.slice(0, 2));
      if (error) throw error;
      change(...values);
    });
  });
  return () => mocks.forEach(({ mock }) => mock.restore());
}

test('what is kept of a damaged database holds its last changes, too', (t) => {
  const path = damagedDatabase(t);
  const aside = `${path}.aside`;
  copyAside(path, aside);
  // Without the copied log, only 299 terms would be found.
  assert.equal(termsIn(aside), TERMS);
});

// Round n lets n file changes through and refuses all later ones, so the kill moves one step
// further each time until a rescue gets through.
test('a rescue that is killed before any of its steps loses no row, and the next start ends it', (t) => {
  let steps = 0;
  for (let finished = false; !finished; steps++) {
    const path = damagedDatabase(t);
    let left = steps;
    // A killed process changes nothing any more.
    const revive = intercept(t, () => (left-- > 0 ? undefined : new Error('killed')));
    try {
      rebuild(path);
      // A refused change may have been swallowed on the way. Then left is below zero, and the
      // round does not count as finished.
      finished = left >= 0;
    } catch (error) {
      assert.match(String(error), /killed/);
    }
    revive();
    // Even right after the kill, a database must stand at the path.
    assert.ok(fs.statSync(path).size > 0, 'the place was empty');
    if (!finishRebuild(path) && !finished) rebuild(path);
    assert.equal(termsIn(path), TERMS, `killed before step ${steps}`);
  }
  // The count ends one above the changes of a full rescue, so this demands at least five.
  // Otherwise the loop might have tested almost nothing.
  assert.ok(steps > 5);
});

for (const held of [/damaged\.sqlite$/, /-wal$/, /\.tmp$/, /\.rebuilt$/])
  test(`a rescue fails while another program holds ${held}, and the next start ends it`, (t) => {
    const path = damagedDatabase(t);
    // EBUSY counts as a held file, so waiting code tries again before it gives up. The refusal
    // lasts until release, so no pause is long enough.
    const release = intercept(t, (paths) =>
      paths.some((one) => held.test(String(one))) ? codedError('EBUSY') : undefined,
    );
    assert.throws(() => rebuild(path), { code: 'EBUSY' });
    release();
    if (!finishRebuild(path)) rebuild(path);
    assert.equal(termsIn(path), TERMS);
  });
