// Which texts may enter the buffer, and the catalog of approved products that vouches for the product texts.
import { asRecord, isOneOf, isPlainRecord, type PlainRecord } from '../../../shared/values.ts';
import { isExcludedContent } from './excluded-content.ts';
import { isWholeUpTo } from './limits.ts';
import {
  SOURCE_KINDS,
  type IngestRefusal,
  type IngestRequest,
  type LiveContextSource,
  type SourceIdentity,
} from './records.ts';

/** From the id of each approved product to its approved version. */
export type ApprovedCatalog = ReadonlyMap<string, string>;

export interface CatalogEntry {
  readonly id: string;
  readonly version: number | string;
  readonly status: string;
}

export const isIdentifier = (value: unknown): value is string =>
  typeof value === 'string' && /^[^\s\x00-\x1f\x7f]{1,160}$/.test(value);

/** The number 3 and the text "3" are the same version. Returns undefined for what is no version. */
function versionOf(value: unknown): string | undefined {
  if (isWholeUpTo(value, Number.MAX_SAFE_INTEGER)) return String(value);
  return isIdentifier(value) && value.length <= 64 ? value : undefined;
}

export const isText = (value: unknown, maximum: number): value is string =>
  typeof value === 'string' && value.length <= maximum && value.trim() !== '';

/** Tabs and line breaks are the only control characters that it may hold. */
export const isCleanText = (value: unknown, maximum: number): value is string =>
  isText(value, maximum) && !/[\x00-\x08\x0b\x0c\x0e-\x1f\x7f]/.test(value);

export const hasExactly = (value: unknown, keys: readonly string[]): value is PlainRecord =>
  isPlainRecord(value) && Object.keys(value).length === keys.length && keys.every((key) => Object.hasOwn(value, key));

/** A list with any flaw gives the empty catalog: it must not go on vouching for old versions. */
export function readApprovedCatalog(entries: unknown, maxProducts: number): ApprovedCatalog {
  if (!Array.isArray(entries) || entries.length > maxProducts) return new Map();
  const named = new Set<string>();
  const approved = new Map<string, string>();
  for (const entry of entries) {
    const { id, version: given, status } = asRecord(entry);
    const version = versionOf(given);
    if (!isIdentifier(id) || named.has(id) || !version) return new Map();
    if (!isOneOf(status, ['approved', 'draft', 'disabled'])) return new Map();
    named.add(id);
    if (status === 'approved') approved.set(id, version);
  }
  return approved;
}

/** Speech belongs to no product and needs no approval. */
export const isApproved = ({ productId, productVersion }: SourceIdentity, catalog: ApprovedCatalog) =>
  productId === '' || catalog.get(productId) === productVersion;

/** Returns the source in its wire form, or the reason why it is refused. */
export function readSource(
  request: IngestRequest,
  catalog: ApprovedCatalog,
  maxSourceChars: number,
): LiveContextSource | IngestRefusal {
  const { sourceId, kind, text, productId = '' } = request;
  if (!isIdentifier(sourceId) || request.isFinal !== true || !isOneOf(kind, SOURCE_KINDS)) return 'invalid_source';
  if (!isCleanText(text, maxSourceChars)) return 'invalid_source';

  if (productId !== '' && !isIdentifier(productId)) return 'invalid_product';
  if (kind === 'product' && (productId === '' || request.approved !== true)) return 'invalid_product';
  if (productId === '' && (request.productVersion ?? '') !== '') return 'invalid_product';
  const source = { sourceId, kind, productId, productVersion: versionOf(request.productVersion) ?? '', text };
  if (!isApproved(source, catalog)) return 'invalid_product';

  return isExcludedContent(text) ? 'excluded_content' : source;
}
