// Opens the memory database and brings it to the current layout. A damaged one is set aside for an empty one.
import fs from 'node:fs';
import { basename } from 'node:path';
import type { Log } from '../../../base/log.ts';
import { temporaryPathFor } from '../../../base/replace-file.ts';
import {
  hasTable,
  inUserVersion,
  isDatabaseDamaged,
  migrate,
  openSqlite,
  type Database,
} from '../../../base/sqlite.ts';
import { errorMessage } from '../../../shared/errors.ts';
import type { MemoryRecoveryStatus } from '../../../shared/memory/memory-types.ts';
import { createEntryTable } from './entry-table.ts';
import { readRecoveryMarker, setDamagedDatabaseAside } from './recovery.ts';
import { FULL_TEXT_TABLE, FULL_TEXT_TRIGGERS, MEMORY_SCHEMA_VERSION, memorySchema, TABLE_NAMES } from './schema.ts';

const PRAGMAS = ['journal_mode = WAL', 'synchronous = FULL', 'foreign_keys = ON', 'busy_timeout = 2000'];

interface Connection {
  readonly database: Database;
  readonly ftsIndexAvailable: boolean;
}

/** The copy gets its name only when it is whole, because an existing copy is never replaced. */
function createMigrationBackup(database: Database, path: string, log: Log): void {
  const backup = `${path}.pre-v2.bak`;
  if (inUserVersion.read(database) !== '1' || fs.existsSync(backup)) return;
  database.exec('PRAGMA wal_checkpoint(FULL)');
  const temporary = temporaryPathFor(backup);
  try {
    fs.writeFileSync(temporary, fs.readFileSync(path), { flag: 'wx', mode: 0o600, flush: true });
    fs.renameSync(temporary, backup);
  } finally {
    fs.rmSync(temporary, { force: true });
  }
  log('memory.migration_backup_created', {
    filename: basename(backup),
    fromVersion: 1,
    toVersion: MEMORY_SCHEMA_VERSION,
  });
}

function backfillVersions(database: Database): void {
  const entries = createEntryTable(database);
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

function connect(path: string, log: Log): Connection {
  const database = openSqlite(path, PRAGMAS);
  try {
    createMigrationBackup(database, path, log);
    migrate(database, memorySchema);
    // Damage shows only when a table is read.
    for (const table of TABLE_NAMES) database.exec(`SELECT * FROM ${table} LIMIT 1`);
    // The main window's start reads these two whole, and would fail for ever on one bad page.
    database.exec('SELECT * FROM memory_items; SELECT * FROM memory_candidates');
    backfillVersions(database);
    return { database, ftsIndexAvailable: enableOptionalFts(database, log) };
  } catch (error) {
    database.close();
    throw error;
  }
}

/** Any failure but damage, such as a lock, a full disk or a newer version, is raised and moves no file. */
export function openDatabase(
  path: string,
  now: () => string,
  log: Log,
): Connection & { recovery: MemoryRecoveryStatus } {
  try {
    return { ...connect(path, log), recovery: readRecoveryMarker(path) };
  } catch (error) {
    if (!isDatabaseDamaged(error) || !fs.existsSync(path)) throw error;
  }
  const recovery = setDamagedDatabaseAside(path, now());
  log('memory.database_recovered', { reason: 'corrupt_database', recoveredFilename: recovery.recoveredFilename });
  return { ...connect(path, log), recovery };
}
