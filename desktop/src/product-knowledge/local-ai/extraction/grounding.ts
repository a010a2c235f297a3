// Accepts the model's products only when every value stands, word for word, in a block that it cites.
import { anyRecord, list, readOrRefuse, text, where, type Reader } from '../../../shared/readers.ts';
import { parseJson, type PlainRecord } from '../../../shared/values.ts';
import { failure } from '../failures.ts';
import { validOrBlank, validString } from '../valid-string.ts';
import { MAX_ID_CHARS, type Batch } from './source-blocks.ts';

/** The most products of a reply, attributes of a product, and references of either. */
export const MAX_LIST_ITEMS = 32;
export const MAX_CHARS = { name: 200, label: 80, value: 2000 } as const;

export const PRODUCT_FIELDS = [
  'name',
  'sku',
  'category',
  'summary',
  'attributes',
  'priceText',
  'inventoryText',
  'sourceIds',
] as const;
export const ATTRIBUTE_FIELDS = ['label', 'value', 'sourceIds'] as const;
/** Empty when the document does not state them. */
export const OPTIONAL_TEXTS = ['sku', 'category', 'summary', 'priceText', 'inventoryText'] as const;

interface ExtractedAttribute {
  readonly label: string;
  readonly value: string;
  readonly sourceIds: readonly string[];
}

export interface ExtractedProduct extends Readonly<Record<'name' | (typeof OPTIONAL_TEXTS)[number], string>> {
  readonly attributes: readonly ExtractedAttribute[];
  readonly sourceIds: readonly string[];
}

const withExactly = (keys: readonly string[]): Reader<PlainRecord> =>
  where(anyRecord, (found) => Object.keys(found).length === keys.length && keys.every((key) => key in found));

/** Returns the blocks that a list of ids names. */
function cited(sourceIds: unknown, allowed: Batch): Batch {
  const blocksOf = (ids: readonly string[]) => allowed.filter(({ id }) => ids.includes(id));
  // An unknown or a repeated id finds no further block.
  const known = (ids: readonly string[]) => ids.length > 0 && blocksOf(ids).length === ids.length;
  return blocksOf(where(list(text(MAX_ID_CHARS), MAX_LIST_ITEMS), known)(sourceIds));
}

/** Half a number is no quote: "99元" does not stand in "199元". */
function quotes(text: string, value: string): boolean {
  for (let start = text.indexOf(value); start !== -1; start = text.indexOf(value, start + 1)) {
    const end = start + value.length;
    if (![start, end].some((cut) => /^\d\d$/.test(text.slice(Math.max(0, cut - 1), cut + 1)))) return true;
  }
  return false;
}

const quotedFrom = (sources: Batch, reader: Reader<string>) =>
  where(reader, (value) => value === '' || sources.some((source) => quotes(source.text, value)));

function checkAttribute(value: unknown, productSources: Batch): void {
  const attribute = withExactly(ATTRIBUTE_FIELDS)(value);
  validString(MAX_CHARS.label)(attribute.label);
  quotedFrom(cited(attribute.sourceIds, productSources), validString(MAX_CHARS.value))(attribute.value);
}

function groundedProduct(value: unknown, batch: Batch): ExtractedProduct {
  const product = withExactly(PRODUCT_FIELDS)(value);
  const sources = cited(product.sourceIds, batch);
  quotedFrom(sources, validString(MAX_CHARS.name))(product.name);
  for (const field of OPTIONAL_TEXTS) quotedFrom(sources, validOrBlank(MAX_CHARS.value))(product[field]);
  list((attribute) => checkAttribute(attribute, sources), MAX_LIST_ITEMS)(product.attributes);
  return value as ExtractedProduct;
}

const replyProducts: Reader<unknown[]> = (reply) =>
  list((product) => product, MAX_LIST_ITEMS)(withExactly(['products'])(reply).products);

/** Whether a value belongs to the product under which the model filed it is left to the person who reviews it. */
export function validateProducts(replyText: string, batch: Batch): ExtractedProduct[] {
  const products = readOrRefuse(replyProducts, parseJson(replyText), () => failure('OUTPUT_INVALID'));
  const grounded = list((product) => groundedProduct(product, batch), MAX_LIST_ITEMS);
  return readOrRefuse(grounded, products, () => failure('OUTPUT_UNGROUNDED'));
}
