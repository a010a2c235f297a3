// The records inside a product. Each table lists its fields in the order in which they are checked and stored.
import {
  IMPORT_ADAPTERS,
  INVENTORY_STATES,
  PRODUCT_SOURCE_TYPES,
  type ImportSource,
  type ProductInventory,
  type ProductKnowledgeItem,
  type ProductOutwardPhrase,
  type ProductPrice,
  type ProductProvenance,
  type ProductTerm,
} from '../../shared/product-knowledge/product-entry.ts';
import { isPlainRecord } from '../../shared/values.ts';
import { SOURCE_ID, SOURCE_SYSTEM } from './identifiers.ts';
import { choiceOf, inForm, normalizeIso, optionalText, requiredText, wholeNumber } from './value-rules.ts';

interface FieldPlace {
  /** The fields before this one, already normalised. */
  readonly earlier: Readonly<Record<string, unknown>>;
  /** The record's position in its list, from 1. */
  readonly position: number;
}

export type FieldRules<Shape> = {
  readonly [Field in keyof Shape]: (value: unknown, place: FieldPlace) => Shape[Field];
};

/** Leaves out the fields of the input that have no rule. */
export function readRecord<Shape>(rules: FieldRules<Shape>, input: unknown, label: string, position = 1): Shape {
  if (!isPlainRecord(input)) throw new Error(`${label}必须是对象`);
  const record: Record<string, unknown> = {};
  for (const field in rules) record[field] = rules[field](input[field], { earlier: record, position });
  // The loop has filled every field of the shape, which the compiler cannot follow.
  return record as Shape;
}

export function readOptionalRecord<Shape>(rules: FieldRules<Shape>, input: unknown, label: string): Shape | null {
  return input == null ? null : readRecord(rules, input, label);
}

const itemId =
  (label: string, prefix: string) =>
  (value: unknown, { position }: FieldPlace) =>
    optionalText(value, label, 80) || `${prefix}_${String(position).padStart(3, '0')}`;

const provenanceFields = (label: string): FieldRules<ProductProvenance> => ({
  sourceType: (value) =>
    choiceOf(
      requiredText(value, `${label}来源类型`, 40),
      PRODUCT_SOURCE_TYPES,
      `${label}来源类型不支持；请使用 manual、file-import、platform-export、product-system、inventory-system、erp、pim、storefront 或 other`,
    ),
  sourceReference: (value) => requiredText(value, `${label}来源标识`, 240),
  observedAt: (value) => normalizeIso(value, `${label}采集时间`),
});

export const TERM_FIELDS: FieldRules<ProductTerm> = {
  sourceText: (value) => requiredText(value, '术语中文', 120),
  targetText: (value) => requiredText(value, '术语译法', 300),
  targetLanguage: (value) => requiredText(value, '术语目标语言', 20).toLowerCase(),
};

export const KNOWLEDGE_ITEM_FIELDS: FieldRules<ProductKnowledgeItem> = {
  id: itemId('知识事实编号', 'fact'),
  category: (value) => requiredText(value, '知识事实类别', 80),
  text: (value) => requiredText(value, '知识事实正文', 1000),
  ...provenanceFields('知识事实'),
};

export const OUTWARD_PHRASE_FIELDS: FieldRules<ProductOutwardPhrase> = {
  id: itemId('对外话术编号', 'phrase'),
  category: (value) => requiredText(value, '对外话术类别', 80),
  language: (value) => requiredText(value, '对外话术语言', 20).toLowerCase(),
  text: (value) => requiredText(value, '对外话术正文', 1000),
};

export const PRICE_FIELDS: FieldRules<ProductPrice> = {
  amount: (value) =>
    inForm(
      requiredText(value, '价格金额', 40),
      /^(?:0|[1-9]\d{0,15})(?:\.\d{1,6})?$/,
      '价格金额必须使用非负十进制文本，最多 6 位小数',
    ),
  currency: (value) =>
    inForm(
      requiredText(value, '价格币种', 3).toUpperCase(),
      /^[A-Z]{3}$/,
      '价格币种必须使用三位币种代码，例如 CNY、USD',
    ),
  ...provenanceFields('价格'),
};

function inventoryQuantity(value: unknown, { earlier: { state } }: FieldPlace): number | null {
  if (value == null || value === '') return null;
  const quantity = wholeNumber(value, 0, '库存数量必须是非负整数');
  if (quantity === 0 && (state === 'in-stock' || state === 'low-stock'))
    throw new Error('库存数量为 0 时不能标记为有货或低库存');
  if (quantity > 0 && state === 'out-of-stock') throw new Error('库存数量大于 0 时不能标记为无货');
  return quantity;
}

export const INVENTORY_FIELDS: FieldRules<ProductInventory> = {
  state: (value) =>
    choiceOf(
      requiredText(value, '库存状态', 40),
      INVENTORY_STATES,
      '库存状态仅支持 in-stock、low-stock、out-of-stock、preorder、unknown',
    ),
  quantity: inventoryQuantity,
  unit: (value) => optionalText(value, '库存单位', 30),
  ...provenanceFields('库存'),
};

export const SOURCE_FIELDS: FieldRules<ImportSource> = {
  adapter: (value) => choiceOf(requiredText(value, '商品批次适配器', 40), IMPORT_ADAPTERS, '商品批次适配器无效'),
  sourceId: (value) => inForm(requiredText(value, '商品批次来源编号', 160), SOURCE_ID, '商品批次来源编号格式无效'),
  sourceSystem: (value) =>
    inForm(requiredText(value, '商品批次来源系统', 80).toLowerCase(), SOURCE_SYSTEM, '商品批次来源系统格式无效'),
  sourceVersion: (value) => requiredText(value, '商品批次来源版本', 160),
  observedAt: (value) => normalizeIso(value, '商品批次采集时间'),
};

export const normalizeEntrySource = (value: unknown) => readOptionalRecord(SOURCE_FIELDS, value, '商品批次来源');
