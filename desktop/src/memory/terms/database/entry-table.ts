// The rows of the confirmed entries and of their versions. The caller holds the transaction.
import type { Database } from '../../../base/sqlite.ts';
import type { MemoryTerm, StoredMemoryEntry } from '../../../shared/memory/memory-types.ts';
import {
  HAS_KEY,
  insertOrUpdate,
  keyColumns,
  TERM_COLUMNS,
  termColumns,
  termOf,
  type TermRow,
} from './term-columns.ts';

const COLUMNS = [...TERM_COLUMNS, 'enabled', 'approved', 'current_version', 'created_at', 'updated_at'];

type EntryRow = TermRow & {
  id: string;
  enabled: number;
  approved: number;
  current_version: number;
  created_at: string;
  updated_at: string;
};

export interface VersionRow {
  readonly version_number: number;
  readonly change_kind: string;
  readonly snapshot_json: string;
  readonly created_at: string;
}

/** The order of the keys is that of a version's JSON and of an export. */
const entryOf = (row: EntryRow): StoredMemoryEntry => ({
  id: row.id,
  ...termOf(row, { enabled: row.enabled === 1, approved: row.approved === 1 }),
  version: row.current_version,
  createdAt: row.created_at,
  updatedAt: row.updated_at,
});

const rowOf = (entry: StoredMemoryEntry): EntryRow => ({
  id: entry.id,
  ...termColumns(entry),
  enabled: Number(entry.enabled),
  approved: Number(entry.approved),
  current_version: entry.version,
  created_at: entry.createdAt,
  updated_at: entry.updatedAt,
});

export function createEntryTable(database: Database) {
  const select = (rest: string) => database.statement<EntryRow>(`SELECT * FROM memory_items ${rest}`);
  const byId = select('WHERE id = ?');
  const byKey = select(`WHERE ${HAS_KEY}`);
  const newestFirst = select('ORDER BY updated_at DESC, id DESC');
  const unversioned = select(`WHERE NOT EXISTS
    (SELECT 1 FROM memory_versions WHERE memory_id = memory_items.id AND version_number = current_version)`);
  const counted = database.statement<{ count: number }>('SELECT count(*) AS count FROM memory_items');
  const save = database.statement(insertOrUpdate('memory_items', COLUMNS));
  const versions = database.statement<VersionRow>(
    'SELECT * FROM memory_versions WHERE memory_id = ? ORDER BY version_number DESC',
  );
  const insertVersion = database.statement(
    'INSERT INTO memory_versions (memory_id, version_number, change_kind, snapshot_json, created_at) VALUES (?, ?, ?, ?, ?)',
  );
  const newestOfLost = database.statement<{ snapshot_json: string }>(`
    SELECT snapshot_json FROM memory_versions AS version
    WHERE NOT EXISTS (SELECT 1 FROM memory_items WHERE id = memory_id) AND version_number =
      (SELECT max(version_number) FROM memory_versions WHERE memory_id = version.memory_id)`);
  const deleteVersions = database.statement('DELETE FROM memory_versions WHERE memory_id = ?');
  const deleteEntry = database.statement('DELETE FROM memory_items WHERE id = ?');

  function writeVersion(entry: StoredMemoryEntry, changeKind: string): void {
    insertVersion.run(entry.id, entry.version, changeKind, JSON.stringify(entry), entry.updatedAt);
  }

  return {
    find: (id: string) => byId.all(id).map(entryOf).at(0),
    /** The entry of the same language, source key and scope. */
    duplicateFor: (term: MemoryTerm) => byKey.all(keyColumns(term)).map(entryOf).at(0),
    /** Newest change first. */
    list: () => newestFirst.all().map(entryOf),
    count: () => counted.get()!.count,
    /** Writes the entry together with the row of its version, and returns it as stored. */
    write(entry: StoredMemoryEntry, changeKind: string): StoredMemoryEntry {
      const row = rowOf(entry);
      save.run(row);
      const stored = entryOf(row);
      writeVersion(stored, changeKind);
      return stored;
    },
    /** Newest first. */
    versionsOf: (id: string) => versions.all(id),
    withoutVersionRow: () => unversioned.all().map(entryOf),
    writeVersion,
    /** After damage: the newest version of an entry holds all of it, so its own row can be written again. */
    restoreFromVersions(): void {
      for (const { snapshot_json } of newestOfLost.all())
        try {
          save.run(rowOf(JSON.parse(snapshot_json)));
        } catch {
          // This version is damaged too.
        }
    },
    remove(id: string): void {
      deleteVersions.run(id);
      deleteEntry.run(id);
    },
    clear: () => database.exec('DELETE FROM memory_versions; DELETE FROM memory_items'),
  };
}

export type EntryTable = ReturnType<typeof createEntryTable>;
