// The rows that record which entries were recalled during live sessions.
import type { Database } from '../../../base/sqlite.ts';
import type { MemoryUsage, MemoryUsageRecord } from '../../../shared/memory/session-memory-types.ts';
import { MAX_USAGE_EVENTS } from '../limits.ts';

/**
 * SQLite has no booleans, so both flags are stored as 0 or 1. `rawQueryPersisted` has no column:
 * only the hash of a query is stored, and `list` adds the constant false.
 */
type UsageRow = Omit<MemoryUsageRecord, 'adopted' | 'fallback' | 'rawQueryPersisted'> & {
  adopted: number;
  fallback: number;
};

export function createUsageTable(database: Database) {
  const insert = database.statement(`
    INSERT INTO memory_usage_events
      (session_id, memory_id, query_hash, reason, provider, adopted, fallback, latency_ms, created_at)
    VALUES (:sessionId, :memoryId, :queryHash, :reason, :provider, :adopted, :fallback, :latencyMs, :createdAt)`);
  // Finds the newest row beyond the limit and deletes it with all older ones. With ids 1 to 5003,
  // skipping 5000 lands on id 3, so 1 to 3 go. Up to the limit the subquery gives NULL, and
  // nothing is deleted.
  const trim = database.statement(`
    DELETE FROM memory_usage_events
    WHERE id <= (SELECT id FROM memory_usage_events ORDER BY id DESC LIMIT 1 OFFSET ${MAX_USAGE_EVENTS})`);
  // The left join keeps uses whose entry is gone and gives them a placeholder text.
  const newestFirst = database.statement<UsageRow>(`
    SELECT event.id, session_id AS sessionId, memory_id AS memoryId, query_hash AS queryHash, reason, provider,
      adopted, fallback, latency_ms AS latencyMs, event.created_at AS createdAt,
      coalesce(source_text, '已删除的记忆') AS sourceText, coalesce(target_text, '') AS targetText,
      coalesce(target_language, '') AS targetLanguage
    FROM memory_usage_events AS event LEFT JOIN memory_items ON memory_items.id = memory_id
    WHERE :sessionId IS NULL OR session_id = :sessionId
    ORDER BY event.id DESC LIMIT :limit`);
  const deleteOfEntry = database.statement('DELETE FROM memory_usage_events WHERE memory_id = ?');

  return {
    /** On the live path: one transaction for all the rows, which waits neither for a lock nor for the disk. */
    append(rows: readonly MemoryUsage[]): void {
      if (rows.length === 0) return;
      database.transactionWithoutWaiting(() => {
        for (const row of rows) insert.run({ ...row, adopted: Number(row.adopted), fallback: Number(row.fallback) });
        // In the same transaction as the inserts, so the limit holds whenever the rows are
        // committed.
        trim.run();
      });
    },
    /** Newest first; null lists every session. */
    list: (sessionId: string | null, limit: number): MemoryUsageRecord[] =>
      newestFirst
        .all({ sessionId, limit })
        .map((row) => ({ ...row, adopted: row.adopted === 1, fallback: row.fallback === 1, rawQueryPersisted: false })),
    // Otherwise the uses of a deleted entry would still be listed, under the placeholder.
    forgetEntry: (memoryId: string) => void deleteOfEntry.run(memoryId),
    // AUTOINCREMENT goes on counting after this, so ids still order the rows by age.
    clear: () => database.exec('DELETE FROM memory_usage_events'),
  };
}

export type UsageTable = ReturnType<typeof createUsageTable>;
