// The one row that holds the memory's global switch and its revision, which rises with every change.
import { databaseDamage, type Database } from '../../../base/sqlite.ts';

export function createSettingsTable(database: Database) {
  const select = database.statement<{ enabled: number; revision: number; updated_at: string }>(
    'SELECT enabled, revision, updated_at FROM memory_settings WHERE singleton = 1',
  );
  const raise = database.statement('UPDATE memory_settings SET revision = revision + 1, updated_at = ?');
  const toggle = database.statement(
    'UPDATE memory_settings SET enabled = :enabled, revision = revision + 1, updated_at = :at WHERE enabled <> :enabled',
  );
  return {
    read() {
      const row = select.get();
      if (!row) throw databaseDamage('The memory database has no settings row');
      return { enabled: row.enabled === 1, revision: row.revision, updatedAt: row.updated_at };
    },
    raiseRevision: (at: string) => void raise.run(at),
    /** Changes nothing when the switch stands so already. */
    setEnabled: (enabled: boolean, at: string) => void toggle.run({ enabled: Number(enabled), at }),
  };
}

export type SettingsTable = ReturnType<typeof createSettingsTable>;
