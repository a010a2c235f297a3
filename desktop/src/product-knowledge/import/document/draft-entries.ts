// From what the local model found to drafts, and from reviewed drafts back to products, each fact with its origin.
import type { EvidenceBlock, ProductDocument } from '../../../shared/product-knowledge/product-documents.ts';
import type { ImportSource, ProductProvenance } from '../../../shared/product-knowledge/product-entry.ts';
import type { ProductDraftEntry, ProductImportDraft } from '../../../shared/product-knowledge/product-import.ts';
import { utf8Length } from '../../../shared/utf8.ts';
import { isPlainRecord, type PlainRecord } from '../../../shared/values.ts';
import { CONTENT_FIELDS } from '../../entry/product-input.ts';
import { MAX_IMPORT_BYTES, MAX_IMPORT_ENTRIES } from '../../store/batches/import-plan.ts';

/** What a draft is made from. `sourceIds` name evidence blocks. */
export interface FoundProduct {
  readonly name?: string;
  readonly sku?: string;
  readonly category?: string;
  readonly summary?: string;
  readonly attributes?: readonly FoundAttribute[];
  readonly priceText?: string;
  readonly inventoryText?: string;
  readonly sourceIds?: readonly string[];
}

interface FoundAttribute {
  readonly label: string;
  readonly value: string;
  readonly sourceIds?: readonly string[];
}

const EDIT_FIELDS = ['id', ...Object.keys(CONTENT_FIELDS).filter((field) => field !== 'source')];

export function documentSource({ fileHash, format, observedAt }: ProductDocument): ImportSource {
  return {
    adapter: 'standard-json',
    sourceId: `document:${fileHash}`,
    sourceSystem: `local-document-${format}`,
    sourceVersion: `sha256:${fileHash}`,
    observedAt,
  };
}

function evidenceReference({ sourceId }: ImportSource, labels: readonly string[]): string {
  return `${sourceId}; ${[...new Set(labels)].join('; ') || '人工核对'}`.slice(0, 240);
}

function draftEntry(
  product: FoundProduct,
  source: ImportSource,
  labelOf: ReadonlyMap<string, string>,
): ProductDraftEntry {
  const { sku = '', name = '', category = '', summary = '', attributes = [], sourceIds = [] } = product;
  // A price or a stock level that a model has read is never taken as one: it stays a note until a person enters it.
  const notes: FoundAttribute[] = [
    { label: '原文价格（待核对）', value: product.priceText ?? '' },
    { label: '原文库存（待核对）', value: product.inventoryText ?? '' },
  ].filter(({ value }) => value);
  const knowledgeItems = [...attributes, ...notes].map(({ label, value, sourceIds: ownIds }) => ({
    category: label || '商品资料',
    text: value,
    sourceType: 'file-import' as const,
    sourceReference: evidenceReference(
      source,
      (ownIds?.length ? ownIds : sourceIds).flatMap((id) => labelOf.get(id) || []),
    ),
    observedAt: source.observedAt,
  }));
  return {
    sku,
    name,
    aliases: [],
    category,
    summary,
    terms: [],
    knowledgeItems,
    outwardPhrases: [],
    price: null,
    inventory: null,
  };
}

/** Where nothing was found, the reviewer gets one empty draft to fill in from the evidence. */
export function draftEntries(
  products: readonly FoundProduct[],
  source: ImportSource,
  evidence: readonly EvidenceBlock[],
): ProductDraftEntry[] {
  if (!Array.isArray(products) || products.length > MAX_IMPORT_ENTRIES)
    throw new Error(`整理结果商品数量无效或超过 ${MAX_IMPORT_ENTRIES} 个`);
  const labelOf = new Map(evidence.map(({ id, label }) => [id, label]));
  return (products.length > 0 ? products : [{}]).map((product) => draftEntry(product, source, labelOf));
}

function editedFields(entry: unknown): PlainRecord {
  if (!isPlainRecord(entry)) throw new Error('商品草稿格式无效');
  const unknownField = Object.keys(entry).find((field) => !EDIT_FIELDS.includes(field));
  if (unknownField !== undefined) throw new Error(`商品草稿含不支持的字段：${unknownField}`);
  return entry;
}

/**
 * Only a fact that the reviewer left as it was read still cites the document; all others are marked as manual.
 * A value of the wrong kind is passed on, for the adapter to refuse.
 */
export function reviewedEntries(
  entries: unknown,
  draft: Pick<ProductImportDraft, 'entries' | 'source'>,
  reviewedAt: string,
): PlainRecord[] {
  if (!Array.isArray(entries) || entries.length === 0 || entries.length > MAX_IMPORT_ENTRIES)
    throw new Error(`请保留 1～${MAX_IMPORT_ENTRIES} 个商品草稿`);
  if (utf8Length(JSON.stringify(entries)) > MAX_IMPORT_BYTES) throw new Error('整理后的商品资料不能超过 1 MB');

  const manual: ProductProvenance = {
    sourceType: 'manual',
    sourceReference: evidenceReference(draft.source, []),
    observedAt: reviewedAt,
  };
  const readItems = Map.groupBy(
    draft.entries.flatMap(({ knowledgeItems }) => knowledgeItems),
    ({ text }): unknown => text,
  );
  const asManual = (fact: unknown) => (isPlainRecord(fact) ? { ...fact, ...manual } : fact);

  function withOrigin(item: unknown): unknown {
    if (!isPlainRecord(item)) return item;
    const read = readItems.get(item.text)?.find(({ sourceReference }) => sourceReference === item.sourceReference);
    return read ? { ...item, sourceType: read.sourceType, observedAt: read.observedAt } : asManual(item);
  }

  return entries.map(editedFields).map(({ knowledgeItems, price, inventory, ...texts }) => ({
    ...texts,
    knowledgeItems: Array.isArray(knowledgeItems) ? knowledgeItems.map(withOrigin) : knowledgeItems,
    price: asManual(price),
    inventory: asManual(inventory),
  }));
}
