// The product database: its five tables, and the revision that counts every change. A damaged one is set aside for a new
// one, which gets whatever can still be read.
import { copyAside } from '../../../base/set-aside.ts';
import { finishRebuild, rebuildDatabase } from '../../../base/sqlite-rescue.ts';
import {
  assertSound,
  assertWritable,
  databaseDamage,
  inTable,
  isDatabaseDamaged,
  isDatabaseReadOnly,
  migrate,
  openSqlite,
  openWhileHeld,
  type Database,
} from '../../../base/sqlite.ts';
import { codedError } from '../../../shared/errors.ts';
import { createProductTable } from './product-table.ts';

export const PRODUCT_KNOWLEDGE_SCHEMA_VERSION = 1;
export const PRODUCT_SCHEMA_UNKNOWN = 'PRODUCT_SCHEMA_UNKNOWN';

/**
 * Used both to check completeness and to rebuild, so a table added to `TABLES` has to be listed
 * here too.
 */
const TABLE_NAMES = [
  'product_knowledge_meta',
  'product_knowledge_entries',
  'product_knowledge_versions',
  'product_knowledge_audit',
  'product_knowledge_import_batches',
];

/**
 * Can be run on a filled database: existing tables stay as they are, and `INSERT OR IGNORE` keeps
 * a revision already counted. The audit table has no foreign key to the products, so its records
 * outlive them.
 */
const TABLES = `
  CREATE TABLE IF NOT EXISTS product_knowledge_meta (
    key TEXT PRIMARY KEY,
    value TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS product_knowledge_entries (
    id TEXT PRIMARY KEY,
    sku_key TEXT NOT NULL UNIQUE,
    status TEXT NOT NULL CHECK (status IN ('draft', 'approved', 'disabled')),
    current_version INTEGER NOT NULL,
    snapshot_json TEXT NOT NULL,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS product_knowledge_versions (
    product_id TEXT NOT NULL REFERENCES product_knowledge_entries (id) ON DELETE CASCADE,
    version_number INTEGER NOT NULL,
    change_kind TEXT NOT NULL,
    snapshot_json TEXT NOT NULL,
    created_at TEXT NOT NULL,
    PRIMARY KEY (product_id, version_number)
  );
  CREATE TABLE IF NOT EXISTS product_knowledge_audit (
    sequence INTEGER PRIMARY KEY AUTOINCREMENT,
    event_id TEXT NOT NULL UNIQUE,
    action TEXT NOT NULL,
    actor_id TEXT NOT NULL,
    actor_name TEXT NOT NULL,
    actor_role TEXT NOT NULL,
    product_id TEXT,
    product_version INTEGER,
    base_revision INTEGER NOT NULL,
    result_revision INTEGER NOT NULL,
    source_id TEXT,
    source_version TEXT,
    source_observed_at TEXT,
    batch_id TEXT,
    occurred_at TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS product_knowledge_import_batches (
    batch_id TEXT PRIMARY KEY,
    status TEXT NOT NULL CHECK (status IN ('committed', 'rolled-back')),
    base_revision INTEGER NOT NULL,
    commit_revision INTEGER NOT NULL,
    rollback_revision INTEGER,
    entry_count INTEGER NOT NULL,
    source_json TEXT,
    changes_json TEXT NOT NULL,
    actor_id TEXT NOT NULL,
    actor_name TEXT NOT NULL,
    actor_role TEXT NOT NULL,
    committed_at TEXT NOT NULL,
    rollback_actor_id TEXT,
    rollback_actor_name TEXT,
    rollback_actor_role TEXT,
    rolled_back_at TEXT
  );
  INSERT OR IGNORE INTO product_knowledge_meta (key, value) VALUES ('revision', '0');`;

const columnsOf = (database: Database, table: string) =>
  database
    .statement<{ name: string }>(`SELECT name FROM pragma_table_info('${table}')`)
    .all()
    .map(({ name }) => name);

/**
 * Builds the expected tables in memory and compares column names, so `TABLES` stays the single
 * description. A missing table shows no columns and thus counts as incomplete; extra columns are
 * accepted.
 */
function isComplete(database: Database): boolean {
  const model = openSqlite(':memory:');
  model.exec(TABLES);
  const complete = TABLE_NAMES.every((table) => {
    const present = columnsOf(database, table);
    return columnsOf(model, table).every((column) => present.includes(column));
  });
  model.close();
  return complete;
}

function addWhatIsMissing(database: Database): void {
  database.exec(TABLES);
  // `CREATE TABLE IF NOT EXISTS` does not touch an existing audit table, and SQLite refuses to add
  // a column twice, hence the look first.
  if (!columnsOf(database, 'product_knowledge_audit').includes('batch_id'))
    database.exec('ALTER TABLE product_knowledge_audit ADD COLUMN batch_id TEXT');
}

function connect(path: string, { forReading = false } = {}): Database {
  const database = openSqlite(path, ['foreign_keys = ON']);
  try {
    // Comes before the migration, so that a file that cannot be written fails early; `open` then
    // tries again for reading.
    if (!forReading) assertWritable(database);
    migrate(database, {
      versionPlace: inTable('product_knowledge_meta'),
      migrations: [{ from: 0, to: PRODUCT_KNOWLEDGE_SCHEMA_VERSION, apply: addWhatIsMissing }],
      unknownVersion: (stored) => codedError(PRODUCT_SCHEMA_UNKNOWN, `商品知识库版本 ${stored} 暂不支持，不能自动覆盖`),
    });
    // Import batches were added within version 1, so such a file may lack their table and their audit column. Otherwise
    // nothing is written, which another program's reading would prevent.
    if (!isComplete(database)) addWhatIsMissing(database);
    // `addWhatIsMissing` can create whole tables and one audit column. Another missing column is
    // still missing now and is reported as damage, which leads `openProductDatabase` to rebuild.
    if (!isComplete(database)) throw databaseDamage('The product database lacks a column');
    assertSound(database);
    return database;
  } catch (error) {
    database.close();
    throw error;
  }
}

function rebuild(path: string): void {
  rebuildDatabase(path, {
    tables: TABLE_NAMES,
    connect(freshPath) {
      const database = connect(freshPath);
      // A version may come over without its product, which is then restored from it.
      database.exec('PRAGMA foreign_keys = OFF');
      return database;
    },
    // Runs with the foreign keys still off, so that dropping a damaged product row does not take
    // along the versions it is to be restored from.
    complete: (database) => database.transaction(createProductTable(database).restoreFromVersions),
    keepDamaged: () => copyAside(path),
  });
}

function open(path: string): Database {
  try {
    return openWhileHeld(path, () => connect(path));
  } catch (error) {
    // A read-only failure alone earns the second try, which skips `assertWritable` but still
    // checks the columns and the soundness.
    if (!isDatabaseReadOnly(error)) throw error;
    // A sale only reads the products.
    return connect(path, { forReading: true });
  }
}

/** Any failure but damage is raised, and moves no file. */
export function openProductDatabase(path: string): { database: Database; rebuilt: boolean } {
  const rebuilt = finishRebuild(path);
  try {
    return { database: open(path), rebuilt };
  } catch (error) {
    if (!isDatabaseDamaged(error)) throw error;
  }
  // Reached only after damage. The file is then opened anew through `connect`, which has the
  // foreign keys on again; if that fails too, the error goes to the caller.
  rebuild(path);
  return { database: open(path), rebuilt: true };
}

export function readRevision(database: Database): number {
  const row = database
    .statement<{ value: string }>("SELECT value FROM product_knowledge_meta WHERE key = 'revision'")
    .get();
  // The column holds text, so '42' becomes 42; a database without the row counts as revision 0.
  return Number(row?.value ?? 0);
}

/**
 * Reads and then writes, so it belongs inside the transaction of the change it counts, as in
 * `commitChange`.
 */
export function incrementRevision(database: Database): number {
  const revision = readRevision(database) + 1;
  database
    .statement("INSERT OR REPLACE INTO product_knowledge_meta (key, value) VALUES ('revision', ?)")
    .run(`${revision}`);
  return revision;
}

/** For a read that is too slow for a live session: it is made again only at the first use after a change. */
export function keptUntilChange<Value>(database: Database, read: () => Value): () => Value {
  // One value for each call of `keptUntilChange`. Its users share the same object, so they must
  // not alter it.
  let kept: { readonly revision: number; readonly value: Value } | undefined;
  return () => {
    // Each use costs this one small query. Row writes that do not step the revision go unnoticed,
    // and as `commitChange` steps it before writing, a first use inside a write could keep old
    // rows under the new number.
    const revision = readRevision(database);
    // If `read` throws, the former value stays with its old revision, so the next use reads again.
    if (kept?.revision !== revision) kept = { revision, value: read() };
    return kept.value;
  };
}
