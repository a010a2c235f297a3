// What the parts of the memory store share: one connection with its tables, one clock and one log.
import type { Log } from '../../base/log.ts';
import type { Database } from '../../base/sqlite.ts';
import type { CandidateTable } from './database/candidate-table.ts';
import type { EntryTable } from './database/entry-table.ts';
import type { SettingsTable } from './database/settings-table.ts';
import type { UsageTable } from './database/usage-table.ts';

export interface StoreParts {
  readonly database: Database;
  readonly ftsIndexAvailable: boolean;
  readonly settings: SettingsTable;
  readonly entries: EntryTable;
  readonly candidates: CandidateTable;
  readonly usage: UsageTable;
  /** ISO text in UTC. */
  readonly now: () => string;
  /** The prefix, "_" and the hex digits of a new UUID. */
  readonly newId: (prefix: string) => string;
  readonly log: Log;
}

/** Takes the deleted texts out of the full-text index and the write-ahead log too. */
export function purge({ database, ftsIndexAvailable }: StoreParts): void {
  if (ftsIndexAvailable) database.exec("INSERT INTO memory_items_fts (memory_items_fts) VALUES ('rebuild')");
  database.exec('PRAGMA wal_checkpoint(TRUNCATE)');
}

/** Makes one change of the stored memory: all of it or nothing, at one time, and with one step of the revision. */
export function change<Result>(
  { database, settings, now }: StoreParts,
  work: (at: string) => Result,
  transaction = database.transaction,
): Result {
  const at = now();
  return transaction(() => {
    const result = work(at);
    settings.raiseRevision(at);
    return result;
  });
}
