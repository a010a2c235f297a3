// Reads a JSON product file: the standard form, which names its source, or a legacy one such as an export or a list.
import { sha256Digest } from '../../../base/digest.ts';
import { IMPORT_ADAPTERS, type ImportSource } from '../../../shared/product-knowledge/product-entry.ts';
import { asRecord, isPlainRecord, parseJson, type PlainRecord } from '../../../shared/values.ts';
import { choiceOf, readNumber } from '../../entry/value-rules.ts';
import {
  assertEntryCount,
  assertNoCredentials,
  checkedEntry,
  ENTRY_MEMBERS,
  normalizeSource,
  requiredText,
  STANDARD_PRODUCT_IMPORT_SCHEMA_VERSION,
  withOnlyMembers,
  zonedTime,
  type EntryForm,
  type FileProducts,
} from './file-rules.ts';

export interface ProductFile {
  readonly content: string;
  readonly filename: string;
  /**
   * Where it is absent, a derived source takes the start of 1970 as its time.
   */
  readonly fileModifiedAt?: string;
}

const STANDARD_MEMBERS = ['schemaVersion', 'source', 'entries'];
const SOURCE_MEMBERS = ['sourceId', 'sourceSystem', 'sourceVersion', 'observedAt'];
/**
 * What an export may have at its top level. Just `entries` is read from it; the rest is tolerated
 * so that an export can be imported again without editing.
 */
const EXPORT_MEMBERS = [
  'schemaVersion',
  'productKnowledgeSchemaVersion',
  'generatedAt',
  'revision',
  'actualDynamicSourceConnected',
  'entries',
  'versions',
  'audit',
];
/**
 * Legacy entries may also carry approval and time stamps. They pass the form check and stay in the
 * entry, as this module does not strip them.
 */
const LEGACY_ENTRY: EntryForm = {
  members: [...ENTRY_MEMBERS, 'approvedAt', 'approvedBy', 'createdAt', 'updatedAt', 'version'],
  sourcePath: 'entry.source',
};

/**
 * An absent list, a value that is no array and an empty array all get the same refusal. The count
 * is checked before the entries are.
 */
function checkedEntries(entries: unknown, form: EntryForm): PlainRecord[] {
  if (!Array.isArray(entries) || entries.length === 0) throw new Error('商品资料必须包含非空 entries 数组');
  assertEntryCount(entries.length);
  return entries.map((entry, index) => checkedEntry(entry, index, form));
}

function standardProducts(content: PlainRecord): FileProducts {
  const entries = checkedEntries(withOnlyMembers(content, STANDARD_MEMBERS, '导入文件').entries, {
    members: ENTRY_MEMBERS,
  });
  if (readNumber(content.schemaVersion) !== STANDARD_PRODUCT_IMPORT_SCHEMA_VERSION)
    throw new Error(`仅支持标准商品导入格式版本 ${STANDARD_PRODUCT_IMPORT_SCHEMA_VERSION}`);
  const source = normalizeSource(withOnlyMembers(content.source, SOURCE_MEMBERS, 'source'), 'standard-json');
  // The source stands after the spread, so the file's source replaces anything an entry has under
  // that name.
  return { source, entries: entries.map((entry) => ({ ...entry, source })) };
}

/** A legacy file names no source, so its name, content and time stand for one. */
function derivedSource({ content, filename, fileModifiedAt }: ProductFile): ImportSource {
  // Each run of other characters becomes one hyphen, and hyphens at the ends are cut: "产品
  // list(1).json" gives "list-1-.json". A name of Chinese characters alone leaves nothing, hence
  // the fallback below. With its prefix of 11 characters the id has at most 131, within the 160
  // that `normalizeSource` allows.
  const safeName = filename
    .replace(/[^\w.-]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, 120);
  // The digest ties the version to the text: the same content gives the same version under any
  // name, and a changed character gives another. The fixed time for a file without one keeps
  // repeated readings equal, where the current time would not.
  return {
    adapter: 'legacy-json',
    sourceId: `local-file:${safeName || 'legacy-products.json'}`,
    sourceSystem: 'legacy-json-file',
    sourceVersion: `sha256:${sha256Digest(content)}`,
    observedAt: fileModifiedAt ? zonedTime(fileModifiedAt, '文件修改时间') : new Date(0).toISOString(),
  };
}

/**
 * An entry that was exported with its source keeps the original adapter instead of becoming
 * "legacy-json", provided it is one of the known adapters.
 */
function ownSource(fields: PlainRecord): ImportSource {
  const adapter = requiredText(fields.adapter, '商品原始来源适配器', 40);
  return normalizeSource(fields, choiceOf(adapter, IMPORT_ADAPTERS, '商品原始来源适配器无效'));
}

/**
 * Sources can differ from entry to entry here, unlike in the standard forms. The returned `source`
 * is the derived one, also when every entry has its own.
 */
function legacyProducts(list: unknown, file: ProductFile): FileProducts {
  const entries = checkedEntries(list, LEGACY_ENTRY);
  const source = derivedSource(file);
  return {
    source,
    entries: entries.map((entry) => ({ ...entry, source: entry.source ? ownSource(asRecord(entry.source)) : source })),
  };
}

export function readJsonProducts(file: ProductFile): FileProducts {
  // A leading byte order mark is removed, as JSON does not allow it. The digest in `derivedSource`
  // is still taken from the text as it was read.
  const content = parseJson(file.content.replace(/^\uFEFF/, ''));
  if (content === undefined) throw new Error('商品资料不是有效 JSON');
  // Runs on the whole content before its form is judged, so credentials are also found in parts
  // that are not imported, such as `audit`.
  assertNoCredentials(content);
  if (Array.isArray(content)) {
    if (content.length === 0) throw new Error('商品资料没有 entries');
    return legacyProducts(content, file);
  }
  if (!isPlainRecord(content)) throw new Error('商品资料顶层必须是对象');
  // A record under `source` makes the file a standard one. With a `source` of another kind, such
  // as a string, it is treated as an export, whose members do not include `source`, and is refused
  // for that.
  if (isPlainRecord(content.source)) return standardProducts(content);
  return legacyProducts(withOnlyMembers(content, EXPORT_MEMBERS, '导入文件').entries, file);
}
