// Builds a stored product from what a file, a reviewer or an earlier version gives.
import type {
  ProductContent,
  ProductKnowledgeEntry,
  ProductStatus,
  ProductTerm,
} from '../../shared/product-knowledge/product-entry.ts';
import { isPlainRecord, type PlainRecord } from '../../shared/values.ts';
import { PRODUCT_ID } from './identifiers.ts';
import { assertNoSecretMaterial } from './secret-material.ts';
import {
  INVENTORY_FIELDS,
  KNOWLEDGE_ITEM_FIELDS,
  normalizeEntrySource,
  OUTWARD_PHRASE_FIELDS,
  PRICE_FIELDS,
  readOptionalRecord,
  readRecord,
  TERM_FIELDS,
  type FieldRules,
} from './sub-records.ts';
import { inForm, normalizeKey, optionalText, requiredText } from './value-rules.ts';

const MAX_ALIASES = 30;
const MAX_LIST_ITEMS = 100;

function itemsOf(value: unknown, label: string): unknown[] {
  if (value == null) return [];
  if (!Array.isArray(value)) throw new Error(`${label}必须是数组`);
  return Array.from(value);
}

function readAliases(value: unknown): string[] {
  const items = itemsOf(value, '商品别名');
  if (items.length > MAX_ALIASES) throw new Error(`商品别名不能超过 ${MAX_ALIASES} 项`);
  const byKey = new Map<string, string>();
  for (const item of items) {
    const alias = requiredText(item, '商品别名', 120);
    const key = normalizeKey(alias);
    if (key && !byKey.has(key)) byKey.set(key, alias);
  }
  return [...byKey.values()];
}

/** `shortLabel` names the list where the message has already spoken of the product. */
function readList<Item>(rules: FieldRules<Item>, value: unknown, label: string, shortLabel = label): Item[] {
  const items = itemsOf(value, label);
  if (items.length > MAX_LIST_ITEMS) throw new Error(`单个商品的${shortLabel}不能超过 ${MAX_LIST_ITEMS} 条`);
  return items.map((item, index) => readRecord(rules, item, label, index + 1));
}

function readTerms(value: unknown): ProductTerm[] {
  const terms = readList(TERM_FIELDS, value, '商品术语', '术语');
  const seen = new Set<string>();
  for (const { sourceText, targetLanguage } of terms) {
    const key = `${normalizeKey(sourceText)} ${targetLanguage}`;
    if (seen.has(key)) throw new Error(`商品术语重复：${sourceText} / ${targetLanguage}`);
    seen.add(key);
  }
  return terms;
}

export const CONTENT_FIELDS: FieldRules<ProductContent> = {
  sku: (value) => readSku(value),
  name: (value) => requiredText(value, '商品名称', 200),
  aliases: readAliases,
  category: (value) => optionalText(value, '商品类别', 120),
  summary: (value) => optionalText(value, '商品说明', 2000),
  terms: readTerms,
  knowledgeItems: (value) => readList(KNOWLEDGE_ITEM_FIELDS, value, '商品知识事实', '知识事实'),
  outwardPhrases: (value) => readList(OUTWARD_PHRASE_FIELDS, value, '对外话术'),
  source: normalizeEntrySource,
  price: (value) => readOptionalRecord(PRICE_FIELDS, value, '价格'),
  inventory: (value) => readOptionalRecord(INVENTORY_FIELDS, value, '库存'),
};

export const readSku = (value: unknown) => requiredText(value, '商品 SKU', 120);

export function productInputFields(input: unknown): PlainRecord {
  if (!isPlainRecord(input)) throw new Error('商品知识条目必须是对象');
  return input;
}

export interface EntrySettings {
  readonly id: string;
  readonly timestamp: string;
  readonly version: number;
  readonly createdAt?: string;
  readonly status?: ProductStatus;
  readonly approvedAt?: string;
  readonly approvedBy?: string;
}

/** The input's own id, status, approval and times are ignored: only the settings give those. */
export function normalizeProductInput(input: unknown, settings: EntrySettings): ProductKnowledgeEntry {
  const { timestamp, status = 'draft' } = settings;
  assertNoSecretMaterial(productInputFields(input));
  const approved = status === 'approved';
  const entry = {
    id: inForm(settings.id, PRODUCT_ID, '商品编号必须以 product_ 开头，并只包含小写字母、数字、下划线或短横线'),
    ...readRecord(CONTENT_FIELDS, input, '商品知识条目'),
    status,
    approvedAt: approved ? settings.approvedAt || timestamp : null,
    approvedBy: approved ? requiredText(settings.approvedBy, '审批人', 120) : '',
    createdAt: settings.createdAt || timestamp,
    updatedAt: timestamp,
    version: settings.version,
  };
  assertNoSecretMaterial(entry);
  return entry;
}

/** The draft that follows `stored`, or the first version of a new product. */
export function nextDraft(
  input: unknown,
  id: string,
  stored: ProductKnowledgeEntry | null,
  timestamp: string,
): ProductKnowledgeEntry {
  return normalizeProductInput(input, {
    id,
    timestamp,
    createdAt: stored?.createdAt,
    version: (stored?.version ?? 0) + 1,
  });
}
