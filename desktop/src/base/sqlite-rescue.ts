// Saves the rows of a damaged database that can still be read.
import fs from 'node:fs';
import { DatabaseSync } from 'node:sqlite';
import { pathToFileURL } from 'node:url';
import { recordOf } from '../shared/values.ts';
import { whileHeld, whileScanned } from './held-files.ts';
import { temporaryPathFor } from './replace-file.ts';
import { JOURNALS } from './set-aside.ts';
import type { Database, SqlValue } from './sqlite.ts';

type StoredRow = Readonly<Record<string, SqlValue>>;

/** With one bad page, the rows before it come from the front of the table, and those behind it from the back. */
function readableRows(damaged: DatabaseSync, table: string): { rows: StoredRow[]; whole: boolean } {
  const rows: StoredRow[] = [];
  function readFrom(order: string): boolean {
    try {
      const statement = damaged.prepare(`SELECT * FROM ${table} NOT INDEXED ORDER BY rowid ${order}`);
      // A damaged number may be too large for the other kind.
      statement.setReadBigInts(true);
      for (const row of statement.iterate()) rows.push(row as StoredRow);
      return true;
    } catch {
      return false;
    }
  }
  const whole = readFrom('ASC');
  if (!whole) readFrom('DESC');
  return { rows, whole };
}

/** Returns whether the whole table came over. */
function copyTable(damaged: DatabaseSync, database: Database, table: string): boolean {
  const { rows, whole } = readableRows(damaged, table);
  const info = database.statement<{ name: string }>(`SELECT name FROM pragma_table_info('${table}')`);
  const columns = info.all().map(({ name }) => name);
  const insert = database.statement(
    `INSERT OR REPLACE INTO ${table} (${columns.join(', ')}) VALUES (:${columns.join(', :')})`,
  );
  const refused = rows.filter((row) => {
    try {
      insert.run(recordOf(columns, (name) => row[name] ?? null));
      return false;
    } catch {
      // Damaged values break a rule of the table.
      return true;
    }
  });
  return whole && refused.length === 0;
}

function copyTables(damaged: DatabaseSync, database: Database, tables: readonly string[]): string[] {
  try {
    return database.transaction(() => tables.filter((table) => !copyTable(damaged, database, table)));
  } finally {
    damaged.close();
  }
}

/** A rebuilt database has this name from the moment in which it counts until it has taken its place. */
const rebuiltPathFor = (path: string) => `${path}.rebuilt`;

/** For a sound file that cannot be opened as usual, on a full disk for example: this needs neither a lock nor a write. */
export function copyWithoutTouching(path: string, database: Database, tables: readonly string[]): void {
  const newest = [rebuiltPathFor(path), path].find(fs.existsSync) ?? path;
  try {
    copyTables(new DatabaseSync(`${pathToFileURL(newest).href}?immutable=1`, { readOnly: true }), database, tables);
  } catch {
    // Then there is nothing to be had.
  }
}

const PAGE_COUNT_OFFSET = 28;

/**
 * A few pages name the tables and the places where they begin; without them nothing can be read. They are alike in all
 * databases that the same statements have created, so those of the new, still empty one can stand in for them.
 */
function withPagesOfSchema(damagedPath: string, databasePath: string, database: Database): Buffer {
  database.exec('PRAGMA wal_checkpoint(TRUNCATE)');
  const size = database.statement<{ page_size: number }>('PRAGMA page_size').get()!.page_size;
  const pages = database.statement<{ pageno: number }>("SELECT pageno FROM dbstat WHERE name = 'sqlite_schema'").all();
  const fresh = whileScanned(databasePath, () => fs.readFileSync(databasePath));
  const rest = whileScanned(damagedPath, () => fs.readFileSync(damagedPath));
  const bytes = Buffer.alloc(Math.max(rest.length, fresh.length));
  rest.copy(bytes);
  for (const { pageno } of pages) fresh.copy(bytes, (pageno - 1) * size, (pageno - 1) * size, pageno * size);
  bytes.writeUInt32BE(Math.ceil(bytes.length / size), PAGE_COUNT_OFFSET);
  return bytes;
}

function copyReadableRows(path: string, freshPath: string, fresh: Database, tables: readonly string[]): string[] {
  const repaired = withPagesOfSchema(path, freshPath, fresh);
  const incomplete = copyTables(new DatabaseSync(path, { readOnly: true }), fresh, tables);
  if (incomplete.length === 0) return [];
  const temporary = temporaryPathFor(path);
  try {
    fs.writeFileSync(temporary, repaired, { mode: 0o600 });
    return copyTables(new DatabaseSync(temporary), fresh, incomplete);
  } finally {
    removeDatabase(temporary);
  }
}

function removeDatabase(path: string): void {
  for (const suffix of ['', ...JOURNALS])
    try {
      whileHeld(path, () => fs.rmSync(path + suffix, { force: true }));
    } catch {
      // A leftover temporary file is harmless.
    }
}

/**
 * Puts a rebuilt database in the place of the damaged one. The journals of that go first, or SQLite would apply them to the
 * new one. To be called before each open: a kill or a lock may have ended it half-way. Returns whether there was one.
 */
export function finishRebuild(path: string): boolean {
  const rebuiltPath = rebuiltPathFor(path);
  if (!fs.existsSync(rebuiltPath)) return false;
  for (const suffix of JOURNALS) whileScanned(path, () => fs.rmSync(path + suffix, { force: true }));
  whileScanned(path, () => fs.renameSync(rebuiltPath, path));
  return true;
}

export interface Rebuilding {
  readonly tables: readonly string[];
  /** Creates an empty database with these tables. */
  connect(path: string): Database;
  /** Restores what else the copied rows tell. */
  complete(database: Database): void;
  /** Copies the damaged file to another name. `incomplete` names the tables that have lost rows. */
  keepDamaged(incomplete: readonly string[]): void;
}

/**
 * Replaces a damaged database by a new one with all readable rows. Until that is whole and on the disk, the damaged one
 * stays untouched; from then on, `finishRebuild` can end what is left at any later start.
 */
export function rebuildDatabase(path: string, { tables, connect, complete, keepDamaged }: Rebuilding): void {
  const freshPath = temporaryPathFor(path);
  let fresh: Database | undefined;
  try {
    fresh = connect(freshPath);
    const incomplete = copyReadableRows(path, freshPath, fresh, tables);
    complete(fresh);
    // Moves everything into the one file that gets the new name.
    fresh.exec('PRAGMA journal_mode = DELETE');
    fresh.close();
    keepDamaged(incomplete);
    whileScanned(path, () => fs.renameSync(freshPath, rebuiltPathFor(path)));
    finishRebuild(path);
  } finally {
    fresh?.close();
    removeDatabase(freshPath);
  }
}
