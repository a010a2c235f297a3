// The bridge's members that read, maintain and export the products, and that choose the current one.
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { FileDialogs } from '../../base/file-dialogs.ts';
import type { Log } from '../../base/log.ts';
import { replaceFile } from '../../base/replace-file.ts';
import type { BridgeHandlers } from '../../shared/bridge/bridge-sides.ts';
import type { MaintenanceRequest } from '../../shared/product-knowledge/product-knowledge-calls.ts';
import type {
  MaintenanceActor,
  ProductKnowledgeSnapshotRecord,
} from '../../shared/product-knowledge/product-maintenance.ts';
import { fieldsOf, type Unchecked } from '../../shared/unchecked.ts';
import type { ProductKnowledgeStore } from '../store/product-knowledge.ts';
import { buildExportFile } from './export-file.ts';
import { assertProductMaintenanceAction } from './product-maintenance-policy.ts';
import { productKnowledgeSnapshot, type PublishProductKnowledge } from './publishing.ts';

/**
 * `runtimeActive` is a function because its answer may differ from call to call: `authorize` and
 * the log lines ask it anew. Without `now`, the export takes its time from `Date.now`.
 */
export interface MaintenanceHandlerPorts {
  readonly store: ProductKnowledgeStore;
  readonly publishProductKnowledge: PublishProductKnowledge;
  readonly runtimeActive: () => boolean;
  readonly dialogs: FileDialogs;
  readonly log: Log;
  readonly now?: () => number;
}

/**
 * The keys are also the list of actions that `authorize` accepts, through its `keyof typeof`
 * parameter, so an action needs a refusal text here before a handler can use it.
 */
const NOT_CONFIRMED = {
  approve: '必须由操作人明确确认后才能审批商品资料',
  disable: '必须由操作人明确确认后才能停用商品资料',
  rollback: '必须由操作人明确确认后才能回滚商品资料',
  'batch-rollback': '必须预览批次后明确确认，才能撤销整批商品导入',
};

/**
 * The four handlers that change entries keep one order: authorize, change the store, publish, log.
 * A throw from `authorize` or the store therefore leaves no event and no log line behind.
 * Publishing must come after the change, because the snapshot is read from the store at that
 * moment.
 */
export function createProductMaintenanceHandlers(ports: MaintenanceHandlerPorts) {
  const { store, publishProductKnowledge, runtimeActive, dialogs, log, now = Date.now } = ports;

  // Confirmation is tested before the policy, and only the literal `true` counts, so `1` or
  // `'true'` is refused. The request supplies the actor and the revision it expects; the current
  // revision and the live state are read on this side, so a page cannot state them itself. The
  // result is the normalized actor, which the handlers use from then on instead of
  // `request.actor`.
  function authorize(action: keyof typeof NOT_CONFIRMED, request: Unchecked<MaintenanceRequest>): MaintenanceActor {
    const { confirmed, actor, expectedRevision } = fieldsOf(request);
    if (confirmed !== true) throw new Error(NOT_CONFIRMED[action]);
    return assertProductMaintenanceAction({
      action,
      actor,
      expectedRevision,
      currentRevision: store.revision,
      runtimeActive: runtimeActive(),
    });
  }

  /**
   * The event and the reply each carry every product, so the live sound gets a turn between them. A change in that
   * turn has sent its own event, which this reply must not undo.
   */
  async function replyAfterPause(published: ProductKnowledgeSnapshotRecord): Promise<ProductKnowledgeSnapshotRecord> {
    // Twice, because the sockets are read only between two such turns.
    await nextTurn();
    await nextTurn();
    // Two counters are compared, because a change that moves only the context's revision would go
    // unnoticed if the store's revision alone were checked.
    const unchanged =
      store.revision === published.revision &&
      store.getCurrentContext().contextRevision === published.context.contextRevision;
    // An unchanged store lets the reply reuse the object that the event carried. Otherwise a new
    // snapshot is read, so that the page does not fall back to the older state when the reply
    // arrives after the newer event.
    return unchanged ? published : productKnowledgeSnapshot(store);
  }

  return {
    getProductKnowledge: () => productKnowledgeSnapshot(store),
    getProductKnowledgeVersions: (request) => store.getVersions(request?.id),

    approveProductKnowledge(request) {
      const actor = authorize('approve', request);
      // The reviewer's name is taken from the checked actor, so the approval and the audit actor
      // name the same person.
      const result = store.approve(request?.id, { reviewer: actor.displayName, actor });
      const snapshot = publishProductKnowledge('entry-approved');
      log('product_knowledge.approved', { id: result.entry.id, version: result.entry.version, actorId: actor.id });
      // The reply carries the very snapshot that was pushed, not a second reading of the store.
      return { ...result, snapshot };
    },

    disableProductKnowledge(request) {
      const actor = authorize('disable', request);
      const result = store.disable(request?.id, { reason: request?.reason, actor });
      const snapshot = publishProductKnowledge('entry-disabled');
      log('product_knowledge.disabled', { id: result.entry.id, version: result.entry.version, actorId: actor.id });
      return { ...result, snapshot };
    },

    rollbackProductKnowledge(request) {
      const actor = authorize('rollback', request);
      const result = store.rollback(request?.id, request?.version, { actor });
      const snapshot = publishProductKnowledge('entry-rolled-back');
      const { entry, restoredFromVersion } = result;
      log('product_knowledge.rolled_back', {
        id: entry.id,
        version: entry.version,
        restoredFromVersion,
        actorId: actor.id,
      });
      return { ...result, snapshot };
    },

    rollbackProductKnowledgeImport(request) {
      const actor = authorize('batch-rollback', request);
      // `expectedRevision` is handed on although `authorize` has compared it already: the store's
      // rollback makes its own check and refuses a call without the number.
      const result = store.rollbackImport(request?.batchId, { actor, expectedRevision: request?.expectedRevision });
      const snapshot = publishProductKnowledge('import-batch-rolled-back');
      const { batchId, removedCount, restoredCount } = result;
      log('product_knowledge.import_batch_rolled_back', { batchId, removedCount, restoredCount, actorId: actor.id });
      return { ...result, snapshot };
    },

    // Choosing or clearing the current product does not pass through `authorize`. It needs no
    // actor, confirmation or revision and works while the runtime is active, which is why the log
    // line notes whether it was. It is also why these two handlers pause before they reply.
    setCurrentProduct(request) {
      const { currentProduct } = store.switchCurrentProduct(request?.id, { reason: 'operator-selection' });
      const snapshot = publishProductKnowledge('current-product-changed');
      log('product_context.current_changed', { id: currentProduct?.id ?? null, runtimeActive: runtimeActive() });
      return replyAfterPause(snapshot);
    },

    clearCurrentProduct() {
      store.clearCurrentProduct({ reason: 'operator-cleared' });
      const snapshot = publishProductKnowledge('current-product-cleared');
      log('product_context.current_cleared', { runtimeActive: runtimeActive() });
      return replyAfterPause(snapshot);
    },

    async exportProductKnowledge() {
      const filePath = await dialogs.chooseFileToSave({
        title: '导出商品资料',
        filters: [{ name: '商品资料', extensions: ['json'] }],
        fileName: (date) => `汀帆同传-商品资料-${date}.json`,
      });
      // Nothing has been read from the store at this point, so a cancelled dialog costs no export
      // work.
      if (!filePath) return { canceled: true };
      // The file is built after the path is chosen, so changes made while the dialog was open are
      // still in it.
      const { pieces, entryCount } = await buildExportFile(store, now);
      // `pieces` is a generator and can be walked only once. Writing the text a second time would
      // need another call of `buildExportFile`.
      await replaceFile(filePath, pieces);
      log('product_knowledge.exported', { entryCount, includesSecrets: false });
      return { canceled: false, filePath, entryCount };
    },
  } satisfies Partial<BridgeHandlers>;
}
