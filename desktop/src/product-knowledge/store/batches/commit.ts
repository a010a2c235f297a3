// Writes a passed plan as one batch of drafts: all of it, or nothing.
import type { ImportSource, ProductKnowledgeEntry } from '../../../shared/product-knowledge/product-entry.ts';
import type { ProductImportCommit } from '../../../shared/product-knowledge/product-maintenance.ts';
import { asRecord, textOf } from '../../../shared/values.ts';
import { normalizeAuditActor } from '../../entry/audit-actor.ts';
import { newBatchId } from '../../entry/identifiers.ts';
import { nextDraft } from '../../entry/product-input.ts';
import { assertNoSecretMaterial, containsSecretMaterial } from '../../entry/secret-material.ts';
import { normalizeKey } from '../../entry/value-rules.ts';
import type { ProductStoreParts } from '../store-parts.ts';
import { commitChange } from '../tables/audit-table.ts';
import { snapshotHash } from '../tables/batch-table.ts';
import { readRevision } from '../tables/database.ts';
import { PLAN_KIND, planFingerprint } from './import-plan.ts';

/** Refuses a plan that did not pass, is out of date or was changed since. */
function plannedEntries(plan: unknown, revision: number): unknown[] {
  const { kind, ok, baseRevision, entries, entryCount, fingerprint } = asRecord(plan);
  if (kind !== PLAN_KIND || ok !== true) throw new Error('商品导入预检没有通过，不能写入');
  // Any change to the store since the preflight makes the plan stale, even one to a product that
  // the plan does not touch.
  if (baseRevision !== revision) throw new Error('商品知识已在预检后发生变化，请重新预检再导入');
  if (!Array.isArray(entries) || entries.length !== entryCount) throw new Error('商品导入预检结果不完整');
  if (containsSecretMaterial(entries)) throw new Error('商品导入预检结果包含凭证，已拒绝写入');
  // The digest covers the JSON text of the entries, so a different order of entries or of their
  // fields is refused as well as a different value.
  if (planFingerprint(revision, entries) !== fingerprint) throw new Error('商品导入预检结果已被修改，请重新预检');
  return entries;
}

const hasRepeats = (values: readonly string[]) => new Set(values).size !== values.length;

/**
 * Gives the batch a source only when all its entries agree, compared as JSON text. Sources A, A
 * give A; A, B give null.
 */
function sharedSource(entries: readonly ProductKnowledgeEntry[]): ImportSource | null {
  const sources = new Set(entries.map(({ source }) => JSON.stringify(source)));
  return sources.size === 1 ? (entries[0]?.source ?? null) : null;
}

export function commitImport(parts: ProductStoreParts, plan: unknown, options: unknown): ProductImportCommit {
  const { database, entries, batches, currentProduct, emit } = parts;
  const planned = plannedEntries(plan, readRevision(database));
  const occurredAt = parts.timestamp();
  // The drafts are made again from the planned entries, with the product as stored now and the
  // time of the commit. `before` keeps that stored product for the change record.
  const writes = planned.map((input) => {
    const id = textOf(asRecord(input).id);
    const before = entries.byId(id);
    return { entry: nextDraft(input, id, before, occurredAt), before };
  });
  const drafts = writes.map(({ entry }) => entry);
  const ids = drafts.map(({ id }) => id);
  // The checks of the preflight are repeated on the new drafts, with SKUs compared by their
  // normalized key as before.
  if (hasRepeats(ids) || hasRepeats(drafts.map(({ sku }) => normalizeKey(sku))))
    throw new Error('商品导入预检结果包含重复条目，请重新预检');
  if (drafts.some(entries.skuHeldByAnother)) throw new Error('商品 SKU 已在预检后被其他条目占用，请重新预检');

  const batchId = newBatchId();
  const actor = normalizeAuditActor(asRecord(options).actor);
  // These records are what a rollback works from. The version and hash let it see whether a
  // product was touched later, and a null `before` tells it to remove the product instead of
  // restoring it.
  const changes = writes.map(({ entry, before }) => ({
    productId: entry.id,
    importedVersion: entry.version,
    importedSnapshotHash: snapshotHash(entry),
    before,
  }));
  // Must run before `commitChange`, because `before` holds stored content that the check on the
  // plan's entries did not cover.
  assertNoSecretMaterial(changes, '商品导入批次变更记录');

  const batch = { action: 'batch-import', batchId, actor, source: sharedSource(drafts), occurredAt } as const;
  // The entries and the batch row are written in one callback, so they belong to the same revision
  // and a failed write cannot leave a batch without its products.
  const revision = commitChange(database, batch, (commitRevision) => {
    for (const { entry, before } of writes)
      entries.writeEntrySnapshot(entry, before ? 'batch-import-updated-as-draft' : 'batch-import-created-as-draft');
    batches.insert(batch, commitRevision, changes);
  });
  // Reached only when the commit has succeeded; a throw above leaves the current product alone and
  // emits nothing.
  currentProduct.dropIfRewritten(ids);
  emit('product_knowledge.batch_imported', { entryCount: ids.length, status: 'draft', revision });
  return { batchId, importedCount: ids.length, ids, status: 'draft', requiresReapproval: true, revision };
}
