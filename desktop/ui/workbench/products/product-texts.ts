// The texts about one product, an audit record and an import batch.
import type {
  ProductInventory,
  ProductKnowledgeEntry,
  ProductProvenance,
} from '../../../src/shared/product-knowledge/product-entry.ts';
import type {
  AuditActor,
  ProductAuditRecord,
  ProductImportBatch,
  ProductVersionRecord,
} from '../../../src/shared/product-knowledge/product-maintenance.ts';
import { formatLocalTime } from '../../dom/local-time.ts';
import { productStatusLabels } from '../approval-status.ts';
import { joinParts, present, type RowButton, type RowView } from '../lists/row-view.ts';

/**
 * The management list has one handler under each of these names; productRow decides which of them
 * a row offers.
 */
export type ProductAction = 'approve' | 'rollback' | 'disable';

/**
 * Typed by plain strings so that an action unknown here can be looked up too; auditRow then shows
 * its code.
 */
const productAuditActionLabels: Readonly<Record<string, string>> = {
  'entry-create': '新建草稿',
  'entry-update': '更新草稿',
  'batch-import': '批量导入',
  'entry-approve': '审批启用',
  'entry-disable': '停用',
  'entry-rollback': '回滚为草稿',
  'batch-rollback': '撤销导入批次',
};

const actorText = ({ displayName, id }: AuditActor) => `${displayName}（${id}）`;
/**
 * Null stands for an unknown quantity and lets each caller choose its own substitute. Zero is
 * kept: 0 with the unit 件 gives "0件".
 */
const quantityText = ({ quantity, unit }: ProductInventory) => (quantity === null ? null : `${quantity}${unit}`);
const batchSource = ({ source }: ProductImportBatch) => source?.sourceId ?? '未记录';
/**
 * The short form for a row, without the source type; the detail grid uses the full form below.
 */
const seenAt = ({ sourceReference, observedAt }: ProductProvenance) =>
  `${sourceReference} · ${formatLocalTime(observedAt)}`;
const provenance = ({ sourceType, sourceReference, observedAt }: ProductProvenance) =>
  `${sourceType} / ${sourceReference} / ${formatLocalTime(observedAt)}`;

export const productTitle = ({ name, sku }: ProductKnowledgeEntry) => `${name} · ${sku}`;

/**
 * Absent pieces drop out of the joined text. The fallback appears only when all three are missing,
 * so a product with an import source but no price shows just its source.
 */
function productSnapshotSummary({ source, price, inventory }: ProductKnowledgeEntry): string {
  const pieces = [
    source &&
      `来源批次 ${source.sourceSystem}/${source.sourceId} · 版本 ${source.sourceVersion} · ${formatLocalTime(source.observedAt)}`,
    price && `价格快照 ${price.amount} ${price.currency} · ${seenAt(price)}`,
    inventory && `库存快照 ${quantityText(inventory) ?? inventory.state} · ${seenAt(inventory)}`,
  ];
  return joinParts(pieces, '；') || '没有价格或库存快照';
}

/**
 * Buttons whose condition fails are dropped by present. A draft at version 2 gets all three, an
 * approved product at version 1 only 停用, and a disabled one none.
 */
export function productRow(entry: ProductKnowledgeEntry, isCurrent: boolean): RowView<ProductAction> {
  const { status, version } = entry;
  return {
    title: productTitle(entry),
    state: status,
    lines: [
      { text: joinParts([productStatusLabels[status], `第 ${version} 版`, isCurrent && '本场当前商品']) },
      { text: productSnapshotSummary(entry) },
    ],
    buttons: present<RowButton<ProductAction>>(
      status === 'draft' && { action: 'approve', label: '审批草稿' },
      status !== 'disabled' && version > 1 && { action: 'rollback', label: '回滚版本' },
      status !== 'disabled' && { action: 'disable', label: '停用', danger: true },
    ),
  };
}

function importSourceText({ source }: ProductKnowledgeEntry): string {
  if (!source) return '未记录导入来源';
  const { sourceSystem, sourceId, sourceVersion, observedAt, adapter } = source;
  return [sourceSystem, sourceId, sourceVersion, formatLocalTime(observedAt), adapter].join(' / ');
}

function approvalText({ version, status, approvedBy, approvedAt }: ProductKnowledgeEntry): string {
  // The time of approval decides; the approver's name is read only along with it.
  const approval = approvedAt ? `${approvedBy} / ${formatLocalTime(approvedAt)}` : '未审批';
  return `第 ${version} 版 / ${productStatusLabels[status]} / ${approval}`;
}

export function productDetailRows(entry: ProductKnowledgeEntry): { label: string; values: string[] }[] {
  const { price, inventory } = entry;
  // The keys are the labels, and their order here is the order on the page, since an object keeps
  // its text keys as inserted. A label made only of digits would jump to the front.
  const rows: Record<string, readonly (string | null)[]> = {
    '商品编号 id': [entry.id],
    '商品 SKU': [entry.sku],
    '商品名称 name': [entry.name],
    '商品分类 category': [entry.category],
    '别名 aliases': entry.aliases,
    '商品说明 summary': [entry.summary],
    '术语 terms': entry.terms.map((term) => `[${term.targetLanguage}] ${term.sourceText} → ${term.targetText}`),
    '知识事实 knowledgeItems': entry.knowledgeItems.map(
      (item) => `${item.category}：${item.text}（${provenance(item)}）`,
    ),
    '对外话术 outwardPhrases': entry.outwardPhrases.map((one) => `[${one.language} / ${one.category}] ${one.text}`),
    '价格 price': [price && `${price.amount} ${price.currency}；${provenance(price)}`],
    '库存 inventory': [
      inventory && `${inventory.state}；数量 ${quantityText(inventory) ?? '未提供'}；${provenance(inventory)}`,
    ],
    '导入来源 source': [importSourceText(entry)],
    版本与审批: [approvalText(entry)],
  };
  // Fills gaps at two levels: an empty list becomes a single 未填写, and so does a null or empty
  // value inside a list. With no aliases the row still has one line, so no label stands without a
  // value.
  return Object.entries(rows).map(([label, values]) => ({
    label,
    values: values.length > 0 ? values.map((value) => value || '未填写') : ['未填写'],
  }));
}

export function auditRow(record: ProductAuditRecord): RowView {
  const { action, productId, productVersion, source, batchId } = record;
  // A record without a product concerns a whole batch and says so. The version is compared with
  // null instead of being tested for truth, so that a number is never dropped. Source and batch
  // appear only if recorded.
  const parts = [
    formatLocalTime(record.occurredAt),
    productId ? joinParts([productId, productVersion !== null && `第 ${productVersion} 版`], ' ') : '商品批次',
    `库版本 ${record.baseRevision}→${record.resultRevision}`,
    source && `来源 ${source.sourceId}/${source.sourceVersion}`,
    batchId && `批次 ${batchId}`,
  ];
  return {
    title: `${productAuditActionLabels[action] ?? action} · ${actorText(record.actor)}`,
    lines: [{ text: joinParts(parts) }],
  };
}

/**
 * Without a source the batch id takes its place, so two batches of the same time and size can
 * still be told apart. batchSource says 未记录 instead, because the texts using it need no such
 * distinction.
 */
export function batchLabel({ committedAt, entryCount, source, batchId }: ProductImportBatch): string {
  return `${formatLocalTime(committedAt)} · ${entryCount} 个商品 · ${source?.sourceId ?? batchId}`;
}

/**
 * Without a batch it explains what a choice will show. The rule in the closing sentence is only
 * announced here; nothing in this function looks at the products.
 */
export function batchSummary(batch: ProductImportBatch | undefined): string {
  if (!batch) return '选择真实导入批次后可预览来源、数量和提交人；撤销不会部分成功。';
  return `批次 ${batch.batchId}；${batch.entryCount} 个商品；提交人 ${actorText(batch.actor)}；来源 ${batchSource(batch)}；提交于 ${formatLocalTime(batch.committedAt)}。撤销时只要其中任一商品已被后续修改、审批或删除，就会整批拒绝。`;
}

/**
 * The question has three paragraphs: what is undone, where it came from, and when it will be
 * refused. The blank lines between them are part of the text.
 */
export function batchQuestion(batch: ProductImportBatch): string {
  return [
    `确认整批撤销 ${formatLocalTime(batch.committedAt)} 导入的 ${batch.entryCount} 个商品吗？`,
    `来源：${batchSource(batch)}；提交人：${actorText(batch.actor)}。`,
    '只有该批次所有商品都仍是未经后续修改或审批的原始草稿时才会成功；任一冲突都会整批拒绝，不会留下半撤销状态。恢复出的旧资料仍是草稿，必须重新审批。',
  ].join('\n\n');
}

/**
 * Also the tail of versionHeading, so a change of wording here alters both.
 */
export function versionLabel({ version, changeKind, createdAt }: ProductVersionRecord): string {
  return `第 ${version} 版 · ${changeKind} · ${formatLocalTime(createdAt)}`;
}

/**
 * The prefix joins the label directly, giving "历史第 2 版". The status is the one stored with that
 * version, which may differ from the product's present status.
 */
export function versionHeading(record: ProductVersionRecord): string {
  return `历史${versionLabel(record)} · 当时状态：${productStatusLabels[record.entry.status]}`;
}
