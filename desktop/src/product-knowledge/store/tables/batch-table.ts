// The rows of the committed imports. Each keeps what its products were before, so that it can be undone.
import { sha256Digest } from '../../../base/digest.ts';
import type { Database } from '../../../base/sqlite.ts';
import type { ImportSource, ProductKnowledgeEntry } from '../../../shared/product-knowledge/product-entry.ts';
import type { AuditActor, ProductImportBatch } from '../../../shared/product-knowledge/product-maintenance.ts';
import { asRecord, parseJson } from '../../../shared/values.ts';
import { assertNoSecretMaterial } from '../../entry/secret-material.ts';
import { normalizeEntrySource } from '../../entry/sub-records.ts';
import { positiveInteger } from '../../entry/value-rules.ts';
import type { ChangeDescription } from './audit-table.ts';
import { keptUntilChange } from './database.ts';
import { readableRows, type OnUnreadableRow } from './readable-rows.ts';

/**
 * Serves both as the number of rows kept in memory and as the bound on a requested limit, so that
 * a slice does not ask for more than was read.
 */
const MAX_LISTED_BATCHES = 200;

/**
 * One for each product of the batch, stored together as `changes_json`. The version and the hash
 * record what the import left behind, which makes it possible to tell whether the product has
 * changed since.
 */
export interface ProductImportChange {
  readonly productId: string;
  readonly importedVersion: number;
  readonly importedSnapshotHash: string;
  /** Null when the batch created the product. */
  readonly before: ProductKnowledgeEntry | null;
}

/**
 * Hashes the JSON text, so the order of the keys counts: equal values with their keys in another
 * order give another hash.
 */
export const snapshotHash = (entry: ProductKnowledgeEntry) => sha256Digest(JSON.stringify(entry));

/**
 * Makes the batch id required, since it is the key of the row to insert or to mark.
 */
type BatchChange = ChangeDescription & { readonly batchId: string };

interface BatchRow {
  readonly batch_id: string;
  readonly status: ProductImportBatch['status'];
  readonly base_revision: number;
  readonly commit_revision: number;
  readonly rollback_revision: number | null;
  readonly entry_count: number;
  readonly source_json: string | null;
  readonly actor_id: string;
  readonly actor_name: string;
  readonly actor_role: AuditActor['role'];
  readonly committed_at: string;
  readonly rollback_actor_id: string | null;
  /** These two are null only where `rollback_actor_id` is. */
  readonly rollback_actor_name: string;
  readonly rollback_actor_role: AuditActor['role'];
  readonly rolled_back_at: string | null;
}

/**
 * A missing source is normal and gives null, while text that does not parse throws. In
 * `listImportBatches` such a throw costs that one row, which is reported through `onUnreadable`.
 */
export function parseBatchSource(text: string | null): ImportSource | null {
  if (!text) return null;
  const source = parseJson(text);
  if (source === undefined) throw new Error('商品导入批次来源损坏，已拒绝读取');
  assertNoSecretMaterial(source, '商品导入批次来源');
  return normalizeEntrySource(source);
}

const batchRecord = (row: BatchRow): ProductImportBatch => ({
  batchId: row.batch_id,
  status: row.status,
  entryCount: row.entry_count,
  baseRevision: row.base_revision,
  commitRevision: row.commit_revision,
  rollbackRevision: row.rollback_revision,
  source: parseBatchSource(row.source_json),
  actor: { id: row.actor_id, displayName: row.actor_name, role: row.actor_role },
  committedAt: row.committed_at,
  rollbackActor: row.rollback_actor_id
    ? { id: row.rollback_actor_id, displayName: row.rollback_actor_name, role: row.rollback_actor_role }
    : null,
  rolledBackAt: row.rolled_back_at,
});

export function createBatchTable(database: Database, onUnreadable: OnUnreadableRow) {
  // Kept, because SQLite reaches the later columns of a row only through its change list, which may be megabytes.
  const newestRows = keptUntilChange(database, () =>
    database
      .statement<BatchRow>(
        `SELECT batch_id, status, base_revision, commit_revision, rollback_revision, entry_count, source_json, actor_id,
           actor_name, actor_role, committed_at, rollback_actor_id, rollback_actor_name, rollback_actor_role,
           rolled_back_at
         FROM product_knowledge_import_batches ORDER BY committed_at DESC, batch_id DESC LIMIT ?`,
      )
      .all(MAX_LISTED_BATCHES),
  );

  return {
    listImportBatches(options?: unknown): ProductImportBatch[] {
      const limit = positiveInteger(asRecord(options).limit, '商品导入批次数量', MAX_LISTED_BATCHES, 20);
      // The cut comes before the parsing, so an unreadable row uses up a place: with a limit of 20
      // and one damaged row among the newest 20, 19 batches come back.
      return readableRows(newestRows().slice(0, limit), batchRecord, (row) => onUnreadable(row.batch_id));
    },

    // Goes to the table directly and includes `changes_json`, which the kept list leaves out. The
    // row comes back raw; nothing is parsed or checked here.
    row: (batchId: string) =>
      database
        .statement<BatchRow & { readonly changes_json: string }>(
          'SELECT * FROM product_knowledge_import_batches WHERE batch_id = ?',
        )
        .get(batchId),

    // Fits the write step of `commitChange`, whose new revision it takes: commit revision 42 gets
    // base 41. The entry count is the number of changes, not a separate figure from the caller.
    insert(
      { batchId, source, actor, occurredAt }: BatchChange,
      revision: number,
      changes: readonly ProductImportChange[],
    ): void {
      database
        .statement(
          `INSERT INTO product_knowledge_import_batches (batch_id, status, base_revision, commit_revision, entry_count,
             source_json, changes_json, actor_id, actor_name, actor_role, committed_at)
           VALUES (?, 'committed', ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        )
        .run(
          batchId,
          revision - 1,
          revision,
          changes.length,
          source && JSON.stringify(source),
          JSON.stringify(changes),
          actor.id,
          actor.displayName,
          actor.role,
          occurredAt,
        );
    },

    // The status in the WHERE clause lets a batch be rolled back once: a second call matches no
    // row.
    markRolledBack({ batchId, actor, occurredAt }: BatchChange, revision: number): void {
      const { changes } = database
        .statement(
          `UPDATE product_knowledge_import_batches SET status = 'rolled-back', rollback_revision = ?,
             rollback_actor_id = ?, rollback_actor_name = ?, rollback_actor_role = ?, rolled_back_at = ?
           WHERE batch_id = ? AND status = 'committed'`,
        )
        .run(revision, actor.id, actor.displayName, actor.role, occurredAt, batchId);
      // Zero rows means that the batch is unknown or already rolled back. Thrown within
      // `commitChange`, the error also undoes whatever the same write did to the products before
      // it.
      if (changes !== 1) throw new Error('商品导入批次状态已变化，请刷新后重试');
    },
  };
}
