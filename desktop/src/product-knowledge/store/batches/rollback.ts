// Undoes a whole import, which is possible only while every one of its products is still as the import wrote it.
import type { ProductKnowledgeEntry } from '../../../shared/product-knowledge/product-entry.ts';
import type { ProductImportRollback } from '../../../shared/product-knowledge/product-maintenance.ts';
import { asRecord, isPlainRecord, parseJson } from '../../../shared/values.ts';
import { normalizeAuditActor } from '../../entry/audit-actor.ts';
import { BATCH_ID, PRODUCT_ID } from '../../entry/identifiers.ts';
import { nextDraft } from '../../entry/product-input.ts';
import { assertNoSecretMaterial } from '../../entry/secret-material.ts';
import { inForm, requiredText, wholeNumber } from '../../entry/value-rules.ts';
import { RESTORED_SKU_TAKEN } from '../product-operations.ts';
import type { ProductStoreParts } from '../store-parts.ts';
import { commitChange } from '../tables/audit-table.ts';
import { parseBatchSource, snapshotHash } from '../tables/batch-table.ts';
import { readRevision } from '../tables/database.ts';
import type { ProductTable } from '../tables/product-table.ts';

/**
 * Also thrown by the maintenance policy, so that a stale revision reads the same to the operator
 * wherever it is noticed.
 */
export const REVISION_CONFLICT = '商品资料已被其他操作修改，请刷新后重试';

interface Undo {
  readonly imported: ProductKnowledgeEntry;
  /** The content to restore; null when the batch created the product. */
  readonly before: object | null;
}

/**
 * The count stored in the batch row is the check on the list: a shorter or longer one is refused
 * whole, since undoing what is left would be a partial rollback.
 */
function parseChangeList(text: string, entryCount: number): unknown[] {
  const changes = parseJson(text);
  if (changes === undefined) throw new Error('商品导入批次变更记录损坏，已拒绝撤销');
  if (!Array.isArray(changes) || changes.length !== entryCount)
    throw new Error('商品导入批次变更记录不完整，已拒绝撤销');
  assertNoSecretMaterial(changes, '商品导入批次变更记录');
  return changes;
}

/**
 * Checks all changes before anything is written. One bad or overtaken record throws, so the caller
 * gets either an undo for each product or none.
 */
function undosFor(changes: readonly unknown[], entries: ProductTable): Undo[] {
  const undos = new Map<string, Undo>();
  for (const change of changes) {
    if (!isPlainRecord(change)) throw new Error('商品导入批次变更记录无效，已拒绝撤销');
    const id = requiredText(change.productId, '批次商品编号', 80);
    if (!PRODUCT_ID.test(id) || undos.has(id)) throw new Error('商品导入批次变更记录包含无效或重复商品');
    const version = wholeNumber(change.importedVersion, 1, '商品导入批次版本记录无效');

    const imported = entries.byId(id);
    // A deleted product fails the first test, since `imported` is then nullish. The hash is
    // compared as well as the version, so content that differs under the same version number is
    // also caught.
    if (
      imported?.status !== 'draft' ||
      imported.version !== version ||
      snapshotHash(imported) !== change.importedSnapshotHash
    )
      throw new Error(`导入批次中的商品 ${id} 已被后续修改、审批或删除；为避免部分撤销，整批操作已拒绝`);
    const before = change.before === null ? null : asRecord(change.before);
    // A snapshot of another product would otherwise be written over this one under the wrong id.
    if (before && before.id !== id) throw new Error('商品导入批次的历史快照无效，已拒绝撤销');
    undos.set(id, { imported, before });
  }
  return [...undos.values()];
}

/**
 * All refusals up to the list of undos come before the first write: the revision, the batch's
 * existence, its status, then the state of each product. A second rollback fails on the status, as
 * the first has marked the batch.
 */
export function rollbackImport(parts: ProductStoreParts, id: unknown, options: unknown): ProductImportRollback {
  const { database, entries, batches, currentProduct, emit } = parts;
  const batchId = inForm(requiredText(id, '商品导入批次编号', 80), BATCH_ID, '商品导入批次编号无效');
  const expectedRevision = wholeNumber(asRecord(options).expectedRevision, 0, '撤销导入批次必须携带当前商品库版本');
  if (expectedRevision !== readRevision(database)) throw new Error(REVISION_CONFLICT);
  const row = batches.row(batchId);
  if (!row) throw new Error('商品导入批次不存在');
  if (row.status !== 'committed') throw new Error('商品导入批次已撤销，不能重复操作');
  const undos = undosFor(parseChangeList(row.changes_json, row.entry_count), entries);

  const occurredAt = parts.timestamp();
  const actor = normalizeAuditActor(asRecord(options).actor);
  const batch = {
    action: 'batch-rollback',
    batchId,
    actor,
    source: parseBatchSource(row.source_json),
    occurredAt,
  } as const;
  const removed = undos.filter(({ before }) => !before);
  // The old content is drafted on top of the imported entry, not of the old one, so the version
  // keeps rising. A cup whose import was version 3 returns as version 4.
  const restored = undos
    .filter(({ before }) => before)
    .map(({ imported, before }) => nextDraft(before, imported.id, imported, occurredAt));

  const revision = commitChange(database, batch, (rollbackRevision) => {
    // All SKUs of the batch are freed first: one product may get back the SKU that another still holds.
    for (const entry of restored) entries.parkSku(entry.id, `__rollback_${batchId}_${entry.id}`);
    // Removal comes before the writes, because a product created by the batch may hold the SKU
    // that a restored one gets back.
    for (const { imported } of removed) entries.remove(imported.id);
    for (const entry of restored) {
      // The batch's own SKUs are free by now, so a product outside the batch that took one since
      // is found here. The throw leaves the callback, and the parking and removals before it are
      // not kept.
      if (entries.skuHeldByAnother(entry)) throw new Error(RESTORED_SKU_TAKEN);
      entries.writeEntrySnapshot(entry, `batch-rollback-${batchId}-requires-reapproval`);
    }
    batches.markRolledBack(batch, rollbackRevision);
  });
  // Removed and restored products are both passed, since neither is any longer the product that
  // was chosen.
  currentProduct.dropIfRewritten(undos.map(({ imported }) => imported.id));
  const counts = { removedCount: removed.length, restoredCount: restored.length };
  emit('product_knowledge.batch_rolled_back', { batchId, ...counts, revision });
  // A batch that only created products leaves nothing to approve, so `requiresReapproval` is then
  // false.
  return { batchId, status: 'rolled-back', ...counts, requiresReapproval: restored.length > 0, revision };
}
