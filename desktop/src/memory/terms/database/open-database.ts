// Opens the memory database and brings it to the current layout. A damaged one is set aside for a new one, which gets
// whatever can still be read.
import fs from 'node:fs';
import { basename } from 'node:path';
import { writeFileDurably } from '../../../base/durable-json.ts';
import type { Log } from '../../../base/log.ts';
import { copyAside, damagedPathFor } from '../../../base/set-aside.ts';
import { copyWithoutTouching, finishRebuild, rebuildDatabase } from '../../../base/sqlite-rescue.ts';
import {
  assertSound,
  assertWritable,
  hasTable,
  inUserVersion,
  isDatabaseDamaged,
  migrate,
  openSqlite,
  openWhileHeld,
  type Database,
} from '../../../base/sqlite.ts';
import { errorMessage } from '../../../shared/errors.ts';
import type { MemoryRecoveryStatus } from '../../../shared/memory/memory-types.ts';
import type { StoreParts } from '../store-parts.ts';
import { createCandidateTable } from './candidate-table.ts';
import { createEntryTable, type EntryTable } from './entry-table.ts';
import { readRecoveryMarker, UNAVAILABLE, writeRecoveryMarker } from './recovery.ts';
import { FULL_TEXT_TABLE, FULL_TEXT_TRIGGERS, MEMORY_SCHEMA_VERSION, memorySchema, TABLE_NAMES } from './schema.ts';
import { createSettingsTable } from './settings-table.ts';
import { createUsageTable } from './usage-table.ts';

const PRAGMAS = [
  'journal_mode = WAL',
  'synchronous = FULL',
  'foreign_keys = ON',
  'busy_timeout = 2000',
  // Otherwise a deleted term stays in the file until its place is used again.
  'secure_delete = ON',
];

type Connection = Pick<StoreParts, 'database' | 'ftsIndexAvailable' | 'settings' | 'entries' | 'candidates' | 'usage'>;

const tablesOf = (database: Database) => ({
  settings: createSettingsTable(database),
  entries: createEntryTable(database),
  candidates: createCandidateTable(database),
  usage: createUsageTable(database),
});

const migrationBackupFor = (path: string) => `${path}.pre-v2.bak`;

/** The copy gets its name only when it is whole, because an existing copy is never replaced. */
function createMigrationBackup(database: Database, path: string, log: Log): void {
  const backup = migrationBackupFor(path);
  if (inUserVersion.read(database) !== '1' || fs.existsSync(backup)) return;
  database.exec('PRAGMA wal_checkpoint(FULL)');
  writeFileDurably(backup, fs.readFileSync(path));
  log('memory.migration_backup_created', {
    filename: basename(backup),
    fromVersion: 1,
    toVersion: MEMORY_SCHEMA_VERSION,
  });
}

function backfillVersions(database: Database, entries: EntryTable): void {
  const lacking = entries.withoutVersionRow();
  if (lacking.length === 0) return;
  database.transaction(() => lacking.forEach((entry) => entries.writeVersion(entry, 'migrated-v1')));
}

/** The index is kept in step, but nothing queries it, so the store works the same without it. */
function enableOptionalFts(database: Database, log: Log): boolean {
  try {
    if (!hasTable(database, 'memory_items_fts')) database.transaction(() => database.exec(FULL_TEXT_TABLE));
    database.exec(FULL_TEXT_TRIGGERS);
    return true;
  } catch (error) {
    log('memory.fts_unavailable', { reason: errorMessage(error).slice(0, 240) });
    return false;
  }
}

function connect(path: string, log: Log, onRowsLeft = () => {}): Connection {
  const database = openSqlite(path, PRAGMAS);
  try {
    assertWritable(database);
    createMigrationBackup(database, path, log);
    migrate(database, memorySchema(onRowsLeft));
    assertSound(database);
    // A missing table or column shows when the statements are compiled.
    const tables = tablesOf(database);
    tables.settings.read();
    backfillVersions(database, tables.entries);
    return { database, ...tables, ftsIndexAvailable: enableOptionalFts(database, log) };
  } catch (error) {
    database.close();
    throw error;
  }
}

/** What is lost of the other tables changes no translation, and the entries are restored from their versions. */
function mayLackTerms(incomplete: readonly string[]): boolean {
  const lost = (table: string) => incomplete.includes(table);
  return lost('memory_settings') || lost('memory_candidates') || (lost('memory_items') && lost('memory_versions'));
}

function rebuild(path: string, detectedAt: string, log: Log): Connection & { recovery: MemoryRecoveryStatus } {
  let recovery = readRecoveryMarker(path);
  rebuildDatabase(path, {
    tables: TABLE_NAMES,
    connect: (freshPath) => connect(freshPath, log).database,
    complete: (database) => database.transaction(createEntryTable(database).restoreFromVersions),
    keepDamaged(incomplete) {
      const aside = damagedPathFor(path, detectedAt);
      const recoveredFilename = basename(aside);
      if (mayLackTerms(incomplete) || recovery.requiresAcknowledgement)
        recovery = writeRecoveryMarker(path, detectedAt, recoveredFilename);
      copyAside(path, aside);
      log('memory.database_recovered', { reason: 'corrupt_database', recoveredFilename, incomplete });
    },
  });
  return { ...openWhileHeld(path, () => connect(path, log)), recovery };
}

/** The terms are there for this run, as far as they can be read, but no change is kept. */
function connectWithoutFile(path: string, log: Log): Connection & { recovery: MemoryRecoveryStatus } {
  const connection = connect(':memory:', log);
  copyWithoutTouching(path, connection.database, TABLE_NAMES);
  return { ...connection, recovery: UNAVAILABLE };
}

/** Any failure but damage, such as a lock, a full disk or a newer version, moves no file. */
export function openDatabase(
  path: string,
  now: () => string,
  log: Log,
): Connection & { recovery: MemoryRecoveryStatus } {
  const noteRowsLeft = () => void writeRecoveryMarker(path, now(), basename(migrationBackupFor(path)));
  try {
    finishRebuild(path);
    try {
      const connection = openWhileHeld(path, () => connect(path, log, noteRowsLeft));
      return { ...connection, recovery: readRecoveryMarker(path) };
    } catch (error) {
      if (!isDatabaseDamaged(error)) throw error;
      return rebuild(path, now(), log);
    }
  } catch (error) {
    log('memory.database_unavailable', { reason: errorMessage(error).slice(0, 240) });
    return connectWithoutFile(path, log);
  }
}
