/*
 * Runs the SQLite layer against real databases, in memory where one connection is enough and on
 * disk where a lock, the log or damage matters. The transaction tests use a table with one unique
 * column, in which a repeated text is an easy failing write. The migration tests build chains of
 * steps that each leave a table behind, and tell from those tables which steps ran.
 */
import assert from 'node:assert/strict';
import { statSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import {
  hasTable,
  inTable,
  inUserVersion,
  isDatabaseDamaged,
  isDatabaseLocked,
  migrate,
  openSqlite,
  type Database,
  type Schema,
} from './sqlite.ts';
import { temporaryFolder } from './testing/temporary-folder.ts';

/**
 * A test may close its connection earlier, because a second close does nothing. If the open
 * throws, no hook is needed: `openSqlite` has closed the connection.
 */
function open(t: TestContext, path = ':memory:', pragmas: string[] = []): Database {
  const database = openSqlite(path, pragmas);
  t.after(() => database.close());
  return database;
}

const CREATE_TERMS = 'CREATE TABLE terms (text TEXT PRIMARY KEY)';
const add = (database: Database, text: string) => database.statement('INSERT INTO terms VALUES (:text)').run({ text });
const terms = (database: Database) =>
  database
    .statement<{ text: string }>('SELECT text FROM terms')
    .all()
    .map(({ text }) => text);

test('a transaction keeps all of its work or none, and reports the first error', (t) => {
  const database = open(t);
  database.exec(CREATE_TERMS);
  assert.equal(database.transaction(() => add(database, '真丝')).changes, 1);
  // The first failure leaves the transaction open for `ROLLBACK`. In the second, SQLite ends it by
  // itself, so `ROLLBACK` fails too and must not hide the UNIQUE error. The third is refused at
  // the inner BEGIN, and the outer call undoes the work.
  const failures = [
    [() => add(database, '真丝'), /UNIQUE/],
    [() => database.exec("INSERT OR ROLLBACK INTO terms VALUES ('真丝')"), /UNIQUE/],
    [() => database.transaction(() => {}), /within a transaction/],
  ] as const;
  for (const [fail, message] of failures) {
    const work = () => {
      add(database, '羊绒');
      fail();
    };
    assert.throws(() => database.transaction(work), message);
    assert.deepEqual(terms(database), ['真丝']);
  }
});

test('a transaction that does not wait fails at once on a lock, and later ones wait again', (t) => {
  const path = join(temporaryFolder(t), 'new folder', 'terms.sqlite');
  // Were it to wait, the test would hang for this hour.
  const database = open(t, path, ['journal_mode = WAL', 'busy_timeout = 3600000']);
  database.exec(CREATE_TERMS);
  // The second connection holds the write lock while its callback runs, on the same thread as the
  // attempt, so waiting could never free it.
  open(t, path).transaction(() =>
    assert.throws(
      () => database.transactionWithoutWaiting(() => add(database, '真丝')),
      (error) => isDatabaseLocked(error) && !isDatabaseDamaged(error),
    ),
  );
  assert.equal(database.statement<{ timeout: number }>('PRAGMA busy_timeout').get()?.timeout, 3_600_000);
  database.transactionWithoutWaiting(() => add(database, '羊绒'));
  assert.deepEqual(terms(database), ['羊绒']);
});

test('a transaction that does not wait skips the flush, and later ones flush again', (t) => {
  const [normal, full] = [1, 2];
  const database = open(t, join(temporaryFolder(t), 'terms.sqlite'), ['journal_mode = WAL', 'synchronous = FULL']);
  const level = () =>
    database.statement<{ synchronous: number }>('SELECT * FROM pragma_synchronous').get()?.synchronous;
  assert.equal(database.transactionWithoutWaiting(level), normal);
  assert.equal(database.transaction(level), full);
});

test('a transaction that does not wait leaves the checkpoint to the next one that does', (t) => {
  const path = join(temporaryFolder(t), 'terms.sqlite');
  const database = open(t, path, ['journal_mode = WAL']);
  database.exec(CREATE_TERMS);
  // The long text is stored in the table and again in the index of its primary key. With pages of
  // 4096 bytes that makes about 2 × 732 = 1464, past the usual 1000 but far below the 32,000
  // allowed without waiting.
  const { size } = statSync(path);
  // More than the 1000 pages after which SQLite usually copies its log into the file.
  database.transactionWithoutWaiting(() => add(database, 'x'.repeat(3_000_000)));
  assert.equal(statSync(path).size, size);
  // Even this small commit copies the log, since SQLite compares the length of the whole log with
  // its limit, not that of the transaction.
  database.transaction(() => add(database, '羊绒'));
  assert.ok(statSync(path).size > size);
});

/**
 * Each damage fails in its own way: no SQLite header, fewer pages than the header counts, and an
 * empty file, which is a valid database without the table.
 */
const damages = {
  noise: (path: string) => writeFileSync(path, 'noise'.repeat(2000)),
  'a cut-off file': (path: string) => truncateSync(path, 5000),
  'a missing table': (path: string) => truncateSync(path, 0),
};
for (const [name, damage] of Object.entries(damages))
  test(`${name} counts as damage`, (t) => {
    const path = join(temporaryFolder(t), 'terms.sqlite');
    const database = open(t, path);
    database.exec(CREATE_TERMS);
    database.close();
    damage(path);
    assert.throws(
      () => terms(open(t, path, ['journal_mode = WAL'])),
      (error) => isDatabaseDamaged(error) && !isDatabaseLocked(error),
    );
  });

const CREATE_META = 'CREATE TABLE IF NOT EXISTS meta (key TEXT PRIMARY KEY, value TEXT NOT NULL)';
const unknownVersion = (stored: string) => new Error(`unknown ${stored}`);
const step = (from: number, to: number, sql = '') => ({
  from,
  to,
  apply: (database: Database) => database.exec(`${CREATE_META}; CREATE TABLE step_${from} (x); ${sql}`),
});

for (const [place, versionPlace] of Object.entries({ user_version: inUserVersion, 'a table': inTable('meta') })) {
  const schema: Schema = { versionPlace, unknownVersion, migrations: [step(0, 2), step(1, 2), step(2, 3)] };
  // The preparing step creates `step_9`, which `stepsTaken` does not look for.
  const atVersion = (t: TestContext, version: number) => {
    const database = open(t);
    if (version > 0) migrate(database, { ...schema, migrations: [{ ...step(9, 9), from: 0, to: version }] });
    return database;
  };
  const stepsTaken = (database: Database) => [0, 1, 2].filter((from) => hasTable(database, `step_${from}`));

  test(`with the version in ${place}, each database takes only its own steps`, (t) => {
    // The index is the starting version. From 0, the first step leads to 2, the step from 1 is
    // skipped, and the step from 2 runs. At 3, the end of the last step, nothing is left to do.
    for (const [version, steps] of [[0, 2], [1, 2], [2], []].entries()) {
      const database = atVersion(t, version);
      migrate(database, schema);
      assert.deepEqual(stepsTaken(database), steps);
      assert.equal(versionPlace.read(database), '3');
    }
  });

  test(`with the version in ${place}, a newer database and a failed step change nothing`, (t) => {
    assert.throws(() => migrate(atVersion(t, 4), schema), /unknown 4/);
    const database = atVersion(t, 1);
    // The step has already created its table when the syntax error comes, so the empty list below
    // proves the rollback.
    assert.throws(() => migrate(database, { ...schema, migrations: [step(1, 2, 'nonsense')] }), /syntax error/);
    assert.deepEqual(stepsTaken(database), []);
    assert.equal(versionPlace.read(database), '1');
  });
}

test('a stored version that is no version is not taken for a new database', (t) => {
  // None of these is a number above 0: '0' gives 0 and 'one' gives NaN. Only a version that is
  // missing altogether may start at 0.
  for (const stored of ['0', '', 'one']) {
    const database = open(t);
    database.exec(`${CREATE_META}; INSERT INTO meta VALUES ('schema_version', '${stored}')`);
    const schema = { versionPlace: inTable('meta'), unknownVersion, migrations: [step(0, 1)] };
    assert.throws(() => migrate(database, schema), { message: `unknown ${stored}` });
  }
});
