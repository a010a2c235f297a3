// The group "商品管理": every product with its buttons, the import batches, the audit, and the two files to save.
import type { ProductKnowledgeEntry } from '../../../src/shared/product-knowledge/product-entry.ts';
import type {
  ProductAuditRecord,
  ProductKnowledgeSnapshotRecord,
} from '../../../src/shared/product-knowledge/product-maintenance.ts';
import { setDisabled } from '../../dom/busy.ts';
import { on } from '../../dom/listeners.ts';
import { setOptions, setText } from '../../dom/update.ts';
import { createRecordList } from '../lists/record-list.ts';
import type { PanelPort } from '../panel-ports.ts';
import { createProductDetail } from './product-detail.ts';
import { createProductMaintenance, type MaintenancePorts } from './product-maintenance.ts';
import { auditRow, batchLabel, batchSummary, productRow } from './product-texts.ts';

/**
 * Adds the session's live state to the maintenance ports, since the locks depend on it.
 */
export type ManagementPorts = MaintenancePorts & PanelPort<'state', 'live'>;

const NO_PRODUCTS = '尚未导入商品资料。导入后全部先进入草稿，必须人工审批才可用于主播提示。';

/**
 * The work is split in two: draw rebuilds the lists from a new snapshot, and lock only switches
 * controls, so it can run at every change of the session. Call lock after each draw, because new
 * options can change which batch is selected, and the undo button and the summary follow only in
 * lock.
 */
export function createProductManagement(
  ports: ManagementPorts,
  applyChange: (snapshot: ProductKnowledgeSnapshotRecord) => Promise<void>,
) {
  const { host, elements, actions } = ports;
  const { stores, live } = ports.state;
  const { productImportBatchSelect: batchSelect, productImportBatchRollback: undoButton } = elements;
  // Every maintenance action reports its new snapshot through applyChange, which comes back here
  // as a draw and a lock.
  const maintenance = createProductMaintenance(ports, applyChange);
  const audit = createRecordList(elements.productMaintenanceAuditList, {
    keyOf: ({ eventId }: ProductAuditRecord) => eventId,
    view: auditRow,
  });
  const products = createRecordList(elements.productKnowledgeList, {
    keyOf: ({ id }: ProductKnowledgeEntry) => id,
    // The mark of the current product is taken from the store while the row is drawn, so the
    // snapshot must already be kept there.
    view: (entry) => productRow(entry, entry.id === stores.currentProductKnowledge?.context.currentProduct?.id),
    actions: {
      approve: maintenance.approveProductEntry,
      rollback: maintenance.rollbackProductEntry,
      disable: maintenance.disableProductEntry,
    },
    createDetail: createProductDetail,
  });

  // Batches with another status are not offered for undoing. Before the first snapshot the list is
  // empty.
  const committedBatches = () =>
    stores.currentProductKnowledge?.importBatches.filter(({ status }) => status === 'committed') ?? [];
  // Looked up at each use, so a batch that has left the committed ones since it was selected gives
  // undefined instead of an old record.
  const chosenBatch = () => committedBatches().find(({ batchId }) => batchId === batchSelect.value);

  // Serves both the change of the selection and the lock, so the button and the summary always
  // speak of the same batch.
  function renderImportBatchRollback(): void {
    const batch = chosenBatch();
    // Undoing needs a chosen batch and no running session; either lack disables the button.
    setDisabled(undoButton, live.liveRunning || !batch);
    setText(elements.productImportBatchSummary, batchSummary(batch));
  }

  const writeProductCsvTemplate = () =>
    actions.saveToFile(
      { controls: elements.productKnowledgeTemplate, failureText: '无法导出商品 CSV 模板' },
      () => host.writeProductKnowledgeCsvTemplate(),
      ({ filePath }) => `标准 CSV 空白模板已保存：${filePath}。模板只有白名单表头，不含模拟商品数据。`,
    );
  const exportProductEntries = () =>
    actions.saveToFile(
      { controls: elements.productKnowledgeExport, failureText: '商品资料导出失败' },
      () => host.exportProductKnowledge(),
      ({ filePath }) => `商品资料已导出：${filePath}。导出文件不包含接口密钥。`,
    );

  return {
    draw(snapshot: ProductKnowledgeSnapshotRecord): void {
      // Reads the batches from the store and the entries below from the argument, so both must be
      // the same snapshot. The product card ensures this by keeping it first.
      const batches = committedBatches().map((batch) => ({ id: batch.batchId, label: batchLabel(batch) }));
      const label = batches.length > 0 ? '请选择要整批撤销的导入' : '没有可撤销导入批次';
      setOptions(batchSelect, [{ id: '', label }, ...batches]);
      // Depends on the entries alone, so exporting stays possible during a session.
      setDisabled(elements.productKnowledgeExport, snapshot.entries.length === 0);
      audit.draw(snapshot.audit, '尚无商品维护记录。');
      products.draw(snapshot.entries, NO_PRODUCTS);
    },
    lock(): void {
      // Importing is barred as soon as a session starts, earlier than the undo button and the row
      // buttons, which wait until it is running.
      setDisabled(elements.productKnowledgeImport, live.runningOrStarting);
      renderImportBatchRollback();
      // Comes after the rows have been drawn, so that new rows are locked as well.
      products.lock(live.liveRunning);
    },
    listeners: [
      on(elements.productKnowledgeTemplate, 'click', writeProductCsvTemplate),
      on(elements.productKnowledgeExport, 'click', exportProductEntries),
      on(batchSelect, 'change', renderImportBatchRollback),
      on(undoButton, 'click', () => maintenance.rollbackProductImportBatch(chosenBatch(), undoButton)),
    ],
  };
}
