// The life of one product. Every change of its content makes it a draft again, which needs a new approval.
import type { ProductKnowledgeEntry } from '../../shared/product-knowledge/product-entry.ts';
import type {
  ProductAuditAction,
  ProductRollback,
  ProductStatusChange,
  ProductVersionRecord,
} from '../../shared/product-knowledge/product-maintenance.ts';
import { asRecord } from '../../shared/values.ts';
import { normalizeAuditActor } from '../entry/audit-actor.ts';
import { PRODUCT_ID } from '../entry/identifiers.ts';
import { nextDraft } from '../entry/product-input.ts';
import { assertNoSecretMaterial } from '../entry/secret-material.ts';
import { inForm, optionalText, productIdArgument, requiredText, wholeNumber } from '../entry/value-rules.ts';
import type { ProductStoreParts } from './store-parts.ts';
import { commitChange } from './tables/audit-table.ts';
import { readRevision } from './tables/database.ts';

const NOT_FOUND = '商品知识条目不存在';
/**
 * For an upsert, where the caller chose the SKU. A rollback uses the text below, because there the
 * SKU comes from the old version.
 */
export const SKU_TAKEN = '商品 SKU 已被其他条目使用';
export const RESTORED_SKU_TAKEN = '历史版本的 SKU 已被其他商品使用，无法直接恢复';

/**
 * Builds the operations on one product over the shared store parts. Those that write follow one
 * course: check the arguments, read the stored entry, build the complete next entry in memory,
 * write it, and emit an event last. A throw before the write leaves the database and the current
 * product as they were.
 */
export function createProductOperations({
  database,
  entries,
  currentProduct,
  emit,
  timestamp,
  generateId,
}: ProductStoreParts) {
  // Turns a missing entry into an error, so the callers can go on with an entry that is not null.
  function storedEntry(id: string): ProductKnowledgeEntry {
    const entry = entries.byId(id);
    if (!entry) throw new Error(NOT_FOUND);
    return entry;
  }

  /** Returns the new revision. */
  function write(
    entry: ProductKnowledgeEntry,
    action: ProductAuditAction,
    changeKind: string,
    options: unknown,
  ): number {
    // The actor is normalized before the commit begins, so a failure here stops the change before
    // anything is written.
    const actor = normalizeAuditActor(asRecord(options).actor);
    // The audit record takes its time from the entry, so both carry the same moment.
    const change = { action, actor, entry, source: entry.source, occurredAt: entry.updatedAt };
    // The snapshot is written inside the callback so that it stands or falls with the audit record
    // and the new revision. If either fails, neither remains.
    const revision = commitChange(database, change, () => entries.writeEntrySnapshot(entry, changeKind));
    // Runs only after a successful commit. Approving the current product again returns before it
    // gets here, so that does not take the product off the table.
    currentProduct.dropIfRewritten([entry.id]);
    return revision;
  }

  function upsert(input: unknown, options?: unknown): { entry: ProductKnowledgeEntry; revision: number } {
    // The raw input is scanned before any of it is parsed or stored.
    assertNoSecretMaterial(input);
    // An empty id counts as absent and is replaced by a generated one, which must pass the same
    // format check.
    const id = inForm(
      optionalText(asRecord(input).id, '商品编号', 80) || generateId(),
      PRODUCT_ID,
      '商品编号格式不正确',
    );
    // This null or entry decides the rest: whether the change is a create or an update, and which
    // action and change kind are recorded.
    const stored = entries.byId(id);
    const entry = nextDraft(input, id, stored, timestamp());
    if (entries.skuHeldByAnother(entry)) throw new Error(SKU_TAKEN);
    const revision = stored
      ? write(entry, 'entry-update', 'content-updated-requires-reapproval', options)
      : write(entry, 'entry-create', 'created-as-draft', options);
    // approvalReset is true for every update, also when the stored entry was only a draft.
    emit('product_knowledge.entry_saved', {
      id,
      status: 'draft',
      version: entry.version,
      approvalReset: stored !== null,
    });
    return { entry, revision };
  }

  function approve(productId: unknown, options?: unknown): ProductStatusChange {
    const id = productIdArgument(productId);
    assertNoSecretMaterial(asRecord(options), '审批信息');
    const approvedBy = requiredText(asRecord(options).reviewer, '审批人', 120);
    const stored = storedEntry(id);
    // A disabled product has to become a draft first, through an upsert or a rollback.
    if (stored.status === 'disabled') throw new Error('停用条目必须先修改为草稿并重新审批，不能直接恢复');
    // Approving twice adds no version, audit record or event, and the first approver stays. A
    // reviewer is still required, because that check comes earlier.
    if (stored.status === 'approved') return { entry: stored, revision: readRevision(database), unchanged: true };

    const updatedAt = timestamp();
    const version = stored.version + 1;
    // The content is copied unchanged and only the approval, the time and the version move on. A
    // draft at version 1 becomes the approved version 2.
    const entry = { ...stored, status: 'approved', approvedAt: updatedAt, approvedBy, updatedAt, version } as const;
    const revision = write(entry, 'entry-approve', 'approved', options);
    emit('product_knowledge.entry_approved', { id, status: 'approved', version });
    return { entry, revision, unchanged: false };
  }

  function disable(productId: unknown, options?: unknown): ProductStatusChange {
    const id = productIdArgument(productId);
    assertNoSecretMaterial(asRecord(options), '停用信息');
    const reason = requiredText(asRecord(options).reason, '停用原因', 300);
    const stored = storedEntry(id);
    if (stored.status === 'disabled') return { entry: stored, revision: readRevision(database), unchanged: true };

    const updatedAt = timestamp();
    const version = stored.version + 1;
    // The approval fields are emptied as well, so a disabled entry does not go on naming an
    // approver.
    const entry = { ...stored, status: 'disabled', approvedAt: null, approvedBy: '', updatedAt, version } as const;
    // The reason is kept in the change kind of the version, for example "disabled:下架". The entry
    // and the audit change do not carry it.
    const revision = write(entry, 'entry-disable', `disabled:${reason}`, options);
    emit('product_knowledge.entry_disabled', { id, status: 'disabled', version });
    return { entry, revision, unchanged: false };
  }

  function getVersions(productId: unknown): ProductVersionRecord[] {
    const id = productIdArgument(productId);
    // An unknown id throws here, so a caller does not mistake it for a product with an empty
    // history.
    if (!entries.has(id)) throw new Error(NOT_FOUND);
    return entries.versions(id);
  }

  /** Restores the content of an earlier version as a new draft. */
  function rollback(productId: unknown, version: unknown, options?: unknown): ProductRollback {
    const id = productIdArgument(productId);
    const restoredFromVersion = wholeNumber(version, 1, '要恢复的商品版本无效');
    const stored = storedEntry(id);
    // The old content passes through the same step as an upsert, with the stored entry as its
    // predecessor. Numbering goes on from there: restoring version 2 of a product at version 4
    // gives version 5.
    const entry = nextDraft(entries.versionToRestore(id, restoredFromVersion), id, stored, timestamp());
    // The SKU of the old version may have gone to another product since, so it is checked again
    // before the write.
    if (entries.skuHeldByAnother(entry)) throw new Error(RESTORED_SKU_TAKEN);
    const revision = write(
      entry,
      'entry-rollback',
      `rollback-from-${restoredFromVersion}-requires-reapproval`,
      options,
    );
    emit('product_knowledge.entry_rolled_back', { id, restoredFromVersion, version: entry.version, status: 'draft' });
    return { entry, restoredFromVersion, revision };
  }

  return { upsert, approve, disable, getVersions, rollback };
}
