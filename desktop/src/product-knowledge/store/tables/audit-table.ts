// The audit trail. Every change of the store goes through `commitChange`, so none is written without its record.
import { randomUUID } from 'node:crypto';
import type { Database } from '../../../base/sqlite.ts';
import type { ImportSource, ProductKnowledgeEntry } from '../../../shared/product-knowledge/product-entry.ts';
import type {
  AuditActor,
  ProductAuditAction,
  ProductAuditRecord,
} from '../../../shared/product-knowledge/product-maintenance.ts';
import { asRecord } from '../../../shared/values.ts';
import { positiveInteger } from '../../entry/value-rules.ts';
import { incrementRevision } from './database.ts';

/**
 * The bound on one page of `listAudit`; 50 is the fallback when no limit is given.
 */
export const MAX_AUDIT_PAGE = 200;

export interface ChangeDescription {
  readonly action: ProductAuditAction;
  readonly actor: AuditActor;
  readonly source: ImportSource | null;
  readonly occurredAt: string;
  /** A change concerns either one product or a batch. */
  readonly entry?: ProductKnowledgeEntry;
  readonly batchId?: string;
}

interface AuditRow {
  readonly sequence: number;
  readonly event_id: string;
  readonly action: ProductAuditAction;
  readonly actor_id: string;
  readonly actor_name: string;
  readonly actor_role: AuditActor['role'];
  readonly product_id: string | null;
  readonly product_version: number | null;
  readonly base_revision: number;
  readonly result_revision: number;
  readonly source_id: string | null;
  /** These two are null only where `source_id` is. */
  readonly source_version: string;
  readonly source_observed_at: string;
  readonly batch_id: string | null;
  readonly occurred_at: string;
}

/**
 * Takes the revision after the step and derives the one before it, so revision 42 is stored as
 * base 41 and result 42. That holds only while each change steps the revision by exactly one.
 */
function writeAudit(database: Database, change: ChangeDescription, revision: number): void {
  const { action, actor, source, occurredAt, entry, batchId } = change;
  database
    .statement(
      `INSERT INTO product_knowledge_audit (event_id, action, actor_id, actor_name, actor_role, product_id,
         product_version, base_revision, result_revision, source_id, source_version, source_observed_at, batch_id,
         occurred_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    )
    .run(
      randomUUID(),
      action,
      actor.id,
      actor.displayName,
      actor.role,
      entry?.id ?? null,
      entry?.version ?? null,
      revision - 1,
      revision,
      source?.sourceId ?? null,
      source?.sourceVersion ?? null,
      source?.observedAt ?? null,
      batchId ?? null,
      occurredAt,
    );
}

/** One transaction: the writes, one step of the revision, and one audit record. Returns the new revision. */
export function commitChange(database: Database, change: ChangeDescription, write: (revision: number) => void): number {
  // If the write or the audit insert throws, the revision step is undone with them, so a failed
  // change uses up no number.
  return database.transaction(() => {
    // Stepped first, because the write needs the number: the batch table stores it as the commit
    // or rollback revision.
    const revision = incrementRevision(database);
    write(revision);
    writeAudit(database, change, revision);
    return revision;
  });
}

/**
 * Turns the flat columns back into a nested actor and source; `source_id` alone decides whether
 * there was a source.
 */
const auditRecord = (row: AuditRow): ProductAuditRecord => ({
  sequence: row.sequence,
  eventId: row.event_id,
  action: row.action,
  actor: { id: row.actor_id, displayName: row.actor_name, role: row.actor_role },
  productId: row.product_id,
  productVersion: row.product_version,
  baseRevision: row.base_revision,
  resultRevision: row.result_revision,
  source: row.source_id
    ? { sourceId: row.source_id, sourceVersion: row.source_version, observedAt: row.source_observed_at }
    : null,
  batchId: row.batch_id,
  occurredAt: row.occurred_at,
});

/** Newest first. */
export function listAudit(database: Database, options: unknown): ProductAuditRecord[] {
  const { limit, beforeSequence } = asRecord(options);
  const count = positiveInteger(limit, '审计条数', MAX_AUDIT_PAGE, 50);
  // Without a cursor the largest safe integer stands in, so the same query serves the first page.
  // With records 1 to 120 and 50 a page, the first call gives 120 to 71; passing 71 as
  // `beforeSequence` then gives 70 to 21, as the comparison is strict.
  const cursor = positiveInteger(beforeSequence, '审计游标', Number.MAX_SAFE_INTEGER, Number.MAX_SAFE_INTEGER);
  // New records get higher sequences, so those written between two calls do not shift the older
  // pages.
  return database
    .statement<AuditRow>('SELECT * FROM product_knowledge_audit WHERE sequence < ? ORDER BY sequence DESC LIMIT ?')
    .all(cursor, count)
    .map(auditRecord);
}
