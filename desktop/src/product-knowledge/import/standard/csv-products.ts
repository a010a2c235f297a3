// Reads the standard CSV file: a header of known columns, and one product in each record.
import { isDeepStrictEqual } from 'node:util';
import type { ImportSource } from '../../../shared/product-knowledge/product-entry.ts';
import { isOneOf, parseJson, recordOf, type PlainRecord } from '../../../shared/values.ts';
import { readNumber } from '../../entry/value-rules.ts';
import { csvRecords } from './csv-dialect.ts';
import {
  assertEntryCount,
  assertNoCredentials,
  checkedEntry,
  ENTRY_MEMBERS,
  normalizeSource,
  type FileProducts,
} from './file-rules.ts';

/** In the order of the template. */
export const CSV_COLUMNS = [
  'source_id',
  'source_system',
  'source_version',
  'source_observed_at',
  'id',
  'sku',
  'name',
  'aliases',
  'category',
  'summary',
  'terms_json',
  'knowledge_items_json',
  'outward_phrases_json',
  'price_amount',
  'price_currency',
  'price_source_type',
  'price_source_reference',
  'price_observed_at',
  'inventory_state',
  'inventory_quantity',
  'inventory_unit',
  'inventory_source_type',
  'inventory_source_reference',
  'inventory_observed_at',
] as const;

/**
 * These must stand in the header. Whether their cells are filled is judged later, for the source
 * by `normalizeSource`.
 */
const CSV_REQUIRED_COLUMNS = ['source_id', 'source_system', 'source_version', 'source_observed_at', 'sku', 'name'];

type Column = (typeof CSV_COLUMNS)[number];

/** `number` counts the header as 1. A column that the file lacks is empty. */
type Row = Readonly<Record<Column, string>> & { readonly number: number };

/**
 * A cell of nothing but spaces counts as empty, in line with the rules below that ask whether a
 * group of cells was filled in.
 */
const isFilled = (cell: string) => cell.trim() !== '';

/**
 * Names are trimmed before they are compared, so "sku" and " sku " are duplicates. Two blank
 * headings fail as duplicates too, while a single one is reported as "(空列)". The columns may come
 * in any order, since `rowsOf` looks them up by name.
 */
function checkedHeader(fields: readonly string[]): string[] {
  const names = fields.map((name) => name.trim());
  if (new Set(names).size !== names.length) throw new Error('CSV 表头存在重复列');
  const unknownColumn = names.find((name): boolean => !isOneOf(name, CSV_COLUMNS));
  if (unknownColumn !== undefined) throw new Error(`CSV 列 ${unknownColumn || '(空列)'} 不在标准白名单中`);
  const missing = CSV_REQUIRED_COLUMNS.find((name) => !names.includes(name));
  if (missing) throw new Error(`CSV 缺少必填列 ${missing}`);
  return names;
}

function rowsOf(content: string): Row[] {
  const [headerFields, ...records] = csvRecords(content);
  if (!headerFields || records.length === 0) throw new Error('CSV 必须包含表头和至少一行商品资料');
  // Counted before the header and the rows are examined, so an oversized file is refused without
  // building its rows.
  assertEntryCount(records.length);
  const header = checkedHeader(headerFields);
  return records.map((fields, index) => {
    // The first product has index 0 and so number 2. Records are counted, not lines of text: a
    // quoted field may span several lines, and `csvRecords` has already dropped the empty records.
    const number = index + 2;
    // A row that is too short or too long is refused rather than padded, because a stray comma
    // would shift the cells after it into the wrong columns.
    if (fields.length !== header.length) throw new Error(`CSV 第 ${number} 行列数与表头不一致`);
    // For a column the header lacks, `indexOf` gives -1, and the field at -1 is undefined, hence
    // the empty string.
    return { ...recordOf(CSV_COLUMNS, (column) => fields[header.indexOf(column)] ?? ''), number };
  });
}

const sourceOf = (row: Row): ImportSource =>
  normalizeSource(
    {
      sourceId: row.source_id,
      sourceSystem: row.source_system,
      sourceVersion: row.source_version,
      observedAt: row.source_observed_at,
    },
    'standard-csv',
  );

/**
 * An empty cell is an empty list. Text that is not JSON parses to undefined, so it fails the same
 * array test as a valid `{}` does, and one message covers both.
 */
function jsonList(row: Row, column: Column): unknown[] {
  const list = isFilled(row[column]) ? parseJson(row[column]) : [];
  if (!Array.isArray(list)) throw new Error(`第 ${row.number} 行 ${column}必须是有效 JSON 数组`);
  return list;
}

/**
 * All three cells or none. Three filled cells give the provenance, three empty ones give null, and
 * one or two are refused, so a fact cannot pass with half of its origin.
 */
function provenanceOf(row: Row, fact: 'price' | 'inventory'): PlainRecord | null {
  const provenance = {
    sourceType: row[`${fact}_source_type`],
    sourceReference: row[`${fact}_source_reference`],
    observedAt: row[`${fact}_observed_at`],
  };
  const cells = Object.values(provenance);
  if (cells.every(isFilled)) return provenance;
  if (cells.some(isFilled)) throw new Error(`${fact} 的来源类型、来源标识和采集时间必须同时填写`);
  return null;
}

/**
 * No price at all is null. Otherwise amount, currency and provenance must all be there: an amount
 * of 12.5 without a currency is refused, and so is a provenance without an amount. The amount
 * stays text here.
 */
function priceOf({ number, price_amount: amount, price_currency: currency }: Row, provenance: PlainRecord | null) {
  if (!provenance && ![amount, currency].some(isFilled)) return null;
  if (!provenance || ![amount, currency].every(isFilled)) throw new Error(`第 ${number} 行价格字段不完整`);
  return { amount, currency, ...provenance };
}

/** A cell that is no plain decimal number stays text, which the store's inventory rule refuses. */
function quantityOf(cell: string): number | string | null {
  // An unstated quantity is null, which keeps it apart from a stated 0.
  if (!isFilled(cell)) return null;
  return Number.isFinite(readNumber(cell)) ? readNumber(cell) : cell;
}

/**
 * Unlike the price, a state with its provenance is enough. The quantity may then be null and the
 * unit empty, but either of them without a state is refused.
 */
function inventoryOf(row: Row, provenance: PlainRecord | null) {
  const { inventory_state: state, inventory_quantity: quantity, inventory_unit: unit } = row;
  if (!provenance && ![state, quantity, unit].some(isFilled)) return null;
  if (!provenance || !isFilled(state)) throw new Error(`第 ${row.number} 行库存字段不完整`);
  return { state, quantity: quantityOf(quantity), unit, ...provenance };
}

/** Excel saves a barcode as it shows it, "6.90123E+12": a number that other products have, too. */
function skuOf({ sku, number }: Row): string {
  // Matches one digit, an optional fraction and "E+", the form a spreadsheet shows. "6.90123E+12"
  // and "1e+5" are refused, while "AB1E+5" and "12E+3" pass as ordinary codes.
  if (/^\s*\d(\.\d+)?E\+\d+\s*$/i.test(sku))
    throw new Error(`第 ${number} 行 SKU 被表格软件缩写，丢了数字；请把这一列设为文本格式，重新填写后保存`);
  return sku;
}

/**
 * Turns the flat cells into the nested form that a JSON entry has, so `checkedEntry` can judge
 * both. Aliases are parted by "|", and blank ones fall out: "red tea| |tea" gives two. An empty id
 * leaves the member out altogether instead of passing an empty string as an id.
 */
function entryOf(row: Row): PlainRecord {
  const lists = {
    terms: jsonList(row, 'terms_json'),
    knowledgeItems: jsonList(row, 'knowledge_items_json'),
    outwardPhrases: jsonList(row, 'outward_phrases_json'),
  };
  const priceProvenance = provenanceOf(row, 'price');
  const inventoryProvenance = provenanceOf(row, 'inventory');
  return {
    sku: skuOf(row),
    name: row.name,
    aliases: row.aliases
      .split('|')
      .map((alias) => alias.trim())
      .filter(Boolean),
    category: row.category,
    summary: row.summary,
    ...lists,
    price: priceOf(row, priceProvenance),
    inventory: inventoryOf(row, inventoryProvenance),
    ...(isFilled(row.id) && { id: row.id }),
  };
}

export function readCsvProducts(content: string): FileProducts {
  const rows = rowsOf(content);
  // `rowsOf` has refused a file without products, so the first row is there. Its source stands for
  // the whole file.
  const source = sourceOf(rows[0]!);
  const entries = rows.map((row, index) => {
    // Normalized sources are compared, not the cells. "ERP" and "erp" are the same system, and
    // 08:00+08:00 is the same instant as 00:00Z on that day, so such rows still belong together.
    if (!isDeepStrictEqual(sourceOf(row), source)) throw new Error(`CSV 第 ${row.number} 行来源批次与第一行不一致`);
    return { ...checkedEntry(entryOf(row), index, { members: ENTRY_MEMBERS }), source };
  });
  // Runs on the finished entries, so the contents of the JSON cells and the source are searched as
  // well.
  assertNoCredentials(entries);
  return { source, entries };
}
