// The one door to SQLite: a connection with its statements and transactions, its migrations, and its kinds of failure.
import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { asRecord } from '../shared/values.ts';
import { whileHeld } from './held-files.ts';

/** SQLite takes neither `undefined` nor a boolean: pass null, and 0 or 1. */
export type SqlValue = string | number | bigint | Uint8Array | null;

/** The values for the `?` marks in their order, or one record for `:name` marks. */
export type SqlParameters = SqlValue[] | [Readonly<Record<string, SqlValue>>];

/** Rows have no prototype: spread one before it is compared with a plain object. */
export interface Statement<Row> {
  get(...parameters: SqlParameters): Row | undefined;
  all(...parameters: SqlParameters): Row[];
  run(...parameters: SqlParameters): { readonly changes: number };
}

export interface Database {
  /** Runs one or more statements that have no parameters and whose rows nobody reads. */
  exec(sql: string): void;
  /** Compiled once for each text, so values belong in parameters. `Row` is the caller's word for the columns. */
  statement<Row = never>(sql: string): Statement<Row>;
  /** Takes the write lock at once. The work is synchronous, and transactions do not nest. */
  transaction<Result>(work: () => Result): Result;
  /**
   * For the live path, which must not stall: fails at once when another program holds the lock, and does not wait for
   * the disk either. In WAL mode the work then survives a crash of the host; a power cut may undo it, but breaks nothing.
   */
  transactionWithoutWaiting<Result>(work: () => Result): Result;
  /** Does nothing the second time. */
  close(): void;
}

/** Creates the file and its folder when they are missing. A pragma is a text such as "journal_mode = WAL". */
export function openSqlite(path: string, pragmas: readonly string[] = []): Database {
  if (path !== ':memory:') mkdirSync(dirname(path), { recursive: true });
  const connection = new DatabaseSync(path);
  try {
    for (const pragma of pragmas) connection.exec(`PRAGMA ${pragma}`);
    return databaseOver(connection);
  } catch (error) {
    // Windows cannot move a damaged file aside while it is open.
    connection.close();
    throw error;
  }
}

/**
 * A checkpoint waits for the disk twice, and usually comes every 1000 pages. Here it is left to the next ordinary
 * transaction or the close, unless the log has reached 128 MB, which takes the memory over 2500 sentences.
 */
const WITHOUT_WAITING = { busy_timeout: 0, synchronous: 'NORMAL', wal_autocheckpoint: 32_000 };

const pragmaText = (values: readonly (readonly [name: string, value: unknown])[]) =>
  values.map(([name, value]) => `PRAGMA ${name} = ${String(value)}`).join('; ');

function databaseOver(connection: DatabaseSync): Database {
  const statements = new Map<string, unknown>();
  const current = (name: string) => Object.values(connection.prepare(`PRAGMA ${name}`).get()!)[0];
  const usualPragmas = pragmaText(Object.keys(WITHOUT_WAITING).map((name) => [name, current(name)]));

  function transaction<Result>(work: () => Result): Result {
    connection.exec('BEGIN IMMEDIATE');
    try {
      const result = work();
      connection.exec('COMMIT');
      return result;
    } catch (error) {
      try {
        connection.exec('ROLLBACK');
      } catch {
        // After some failures, such as a full disk, SQLite has rolled back by itself. The first error is the one to tell.
      }
      throw error;
    }
  }

  return {
    exec: (sql) => connection.exec(sql),
    statement<Row>(sql: string) {
      if (!statements.has(sql)) statements.set(sql, connection.prepare(sql));
      // The compiler cannot read SQL, so the type of a row is taken on trust, here and nowhere else.
      return statements.get(sql) as Statement<Row>;
    },
    transaction,
    transactionWithoutWaiting(work) {
      connection.exec(pragmaText(Object.entries(WITHOUT_WAITING)));
      try {
        return transaction(work);
      } finally {
        connection.exec(usualPragmas);
      }
    },
    close() {
      statements.clear();
      if (connection.isOpen) connection.close();
    },
  };
}

/** Where a database keeps the version of its schema. */
export interface VersionPlace {
  /** The version as it is stored; undefined in a new database. */
  read(database: Database): string | undefined;
  write(database: Database, version: number): void;
}

export const inUserVersion: VersionPlace = {
  read(database) {
    const version = database.statement<{ user_version: number }>('PRAGMA user_version').get()?.user_version;
    return version ? String(version) : undefined;
  },
  write: (database, version) => database.exec(`PRAGMA user_version = ${version}`),
};

/** The row "schema_version" of a table with the texts `key` (its primary key) and `value`. The caller creates the table. */
export function inTable(table: string): VersionPlace {
  return {
    read(database) {
      if (!hasTable(database, table)) return undefined;
      return database.statement<{ value: string }>(`SELECT value FROM ${table} WHERE key = 'schema_version'`).get()
        ?.value;
    },
    write(database, version) {
      database.statement(`INSERT OR REPLACE INTO ${table} (key, value) VALUES ('schema_version', ?)`).run(`${version}`);
    },
  };
}

export function hasTable(database: Database, name: string): boolean {
  return database.statement("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?").get(name) !== undefined;
}

export interface Migration {
  /** 0 is a new database, which may go straight to the latest version. */
  readonly from: number;
  readonly to: number;
  apply(database: Database): void;
}

export interface Schema {
  readonly versionPlace: VersionPlace;
  /** In rising order; the last one ends at the current version. */
  readonly migrations: readonly Migration[];
  /** The error for a stored version that no migration knows, such as that of a newer release. */
  unknownVersion(stored: string): Error;
}

/** Each step is one transaction with its new version. A database of an unknown version is not written to. */
export function migrate(database: Database, { versionPlace, migrations, unknownVersion }: Schema): void {
  const stored = versionPlace.read(database);
  let version = Number(stored ?? 0);
  const known = version > 0 && migrations.some(({ from, to }) => version === from || version === to);
  if (stored !== undefined && !known) throw unknownVersion(stored);
  for (const migration of migrations) {
    if (migration.from !== version) continue;
    database.transaction(() => {
      migration.apply(database);
      versionPlace.write(database, migration.to);
    });
    version = migration.to;
  }
}

const SQLITE_ERROR = 1;
const SQLITE_BUSY = 5;
const SQLITE_READONLY = 8;
const SQLITE_IOERR = 10;
const SQLITE_CORRUPT = 11;
const SQLITE_CANTOPEN = 14;
const SQLITE_NOTADB = 26;

/** The low byte of an extended result code is its family. */
const resultCode = (error: unknown) => Number(asRecord(error).errcode) & 0xff;

/**
 * The file is noise, cut off, or not as our own statements expect it: a table is missing, for example. This shows at the
 * first statement that reads it, not at the open.
 */
export function isDatabaseDamaged(error: unknown): boolean {
  return [SQLITE_ERROR, SQLITE_CORRUPT, SQLITE_NOTADB].includes(resultCode(error));
}

/** Another connection holds the lock; the file is sound. */
export function isDatabaseLocked(error: unknown): boolean {
  return resultCode(error) === SQLITE_BUSY;
}

/** Nobody may write to the file, at least for now. */
export function isDatabaseReadOnly(error: unknown): boolean {
  return resultCode(error) === SQLITE_READONLY;
}

/**
 * To be called in `openWhileHeld`. While another program lets others only read the file, SQLite opens it for reading, and
 * would then refuse every save of the run. The pragma changes nothing here, but unlike a mere BEGIN it needs the right to.
 */
export const assertWritable = (database: Database) => database.exec('BEGIN; PRAGMA incremental_vacuum; ROLLBACK');

const HELD = [SQLITE_BUSY, SQLITE_READONLY, SQLITE_IOERR, SQLITE_CANTOPEN];

/** Waits while another program reads, copies or scans the file. `open` closes what it has opened when it fails. */
export function openWhileHeld<Opened>(path: string, open: () => Opened): Opened {
  return whileHeld(path, open, (error) => HELD.includes(resultCode(error)));
}

/** For damage that SQLite itself cannot see. */
export const databaseDamage = (what: string) => Object.assign(new Error(what), { errcode: SQLITE_CORRUPT });

/** Throws for damage anywhere in the file. Unchecked, a bad page would show only when it is read, or fail every save. */
export function assertSound(database: Database): void {
  const problem = database.statement<{ integrity_check: string }>('PRAGMA integrity_check(1)').get()?.integrity_check;
  if (problem !== 'ok') throw databaseDamage(`The database is damaged: ${problem}`);
}
