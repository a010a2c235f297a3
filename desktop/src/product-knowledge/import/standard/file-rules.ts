// The form of a product file, whether JSON or CSV: which members it may have, its source, and no credentials.
import type { ImportAdapter, ImportSource } from '../../../shared/product-knowledge/product-entry.ts';
import { asRecord, isPlainRecord, type PlainRecord } from '../../../shared/values.ts';
import { PRODUCT_ID, SOURCE_ID, SOURCE_SYSTEM } from '../../entry/identifiers.ts';
import { CONTENT_FIELDS } from '../../entry/product-input.ts';
import { findSecretMaterial } from '../../entry/secret-material.ts';
import {
  INVENTORY_FIELDS,
  KNOWLEDGE_ITEM_FIELDS,
  OUTWARD_PHRASE_FIELDS,
  PRICE_FIELDS,
  SOURCE_FIELDS,
  TERM_FIELDS,
} from '../../entry/sub-records.ts';
import { ENDS_WITH_ZONE, inForm, productTextRules } from '../../entry/value-rules.ts';

export const STANDARD_PRODUCT_IMPORT_SCHEMA_VERSION = 1;
export const STANDARD_PRODUCT_IMPORT_MAX_BYTES = 1024 * 1024;
export const STANDARD_PRODUCT_IMPORT_MAX_ENTRIES = 500;

/** A file's products, each with its source. Their content is the store's to judge. */
export interface FileProducts {
  readonly source: ImportSource;
  readonly entries: readonly PlainRecord[];
}

/**
 * Shared by the text rules and `assertNoCredentials`, so a credential is reported in the same
 * words whichever of them finds it.
 */
const CREDENTIAL_ENDING = '疑似包含凭证，已拒绝读取';
export const { requiredText, optionalText } = productTextRules(CREDENTIAL_ENDING);

/**
 * The members of an entry in either standard form. The legacy form adds its own to this list.
 */
export const ENTRY_MEMBERS = ['id', ...Object.keys(CONTENT_FIELDS), 'status', 'approved'];
/**
 * Entry members mapped to their field tables. `checkedEntry` walks these two maps, so a nested
 * member that is listed in neither gets no check of its own field names there.
 */
const LIST_FIELDS = {
  terms: TERM_FIELDS,
  knowledgeItems: KNOWLEDGE_ITEM_FIELDS,
  outwardPhrases: OUTWARD_PHRASE_FIELDS,
};
const RECORD_FIELDS = { price: PRICE_FIELDS, inventory: INVENTORY_FIELDS };

/**
 * The limit itself is allowed: 500 products pass and 501 are refused.
 */
export function assertEntryCount(count: number): void {
  if (count > STANDARD_PRODUCT_IMPORT_MAX_ENTRIES)
    throw new Error(`一次最多导入 ${STANDARD_PRODUCT_IMPORT_MAX_ENTRIES} 个商品`);
}

/**
 * Returns the very object it was given, now known to be a record, so calls can be nested around a
 * value. The message names the first unknown member with its path, as in "entries[2].price.cost".
 */
export function withOnlyMembers(value: unknown, allowed: readonly string[], path: string): PlainRecord {
  if (!isPlainRecord(value)) throw new Error(`${path}必须是对象`);
  const unknownMember = Object.keys(value).find((member) => !allowed.includes(member));
  if (unknownMember !== undefined) throw new Error(`${path}.${unknownMember} 不在标准导入白名单中`);
  return value;
}

export interface EntryForm {
  readonly members: readonly string[];
  /** What the messages call the entry's own source, where that is not its ordinary path. */
  readonly sourcePath?: string;
}

/**
 * Checks names and shapes, not values, and returns the entry unchanged. A nested member that is
 * absent or null is treated as empty and passes, which is what lets a CSV row carry `price: null`.
 * Anything else that is no array or no record is refused.
 */
export function checkedEntry(value: unknown, index: number, { members, sourcePath }: EntryForm): PlainRecord {
  const path = `entries[${index}]`;
  const entry = withOnlyMembers(value, members, path);
  for (const [member, fields] of Object.entries(LIST_FIELDS)) {
    const items = entry[member] ?? [];
    if (!Array.isArray(items)) throw new Error(`${path}.${member} 必须是数组`);
    for (const [position, item] of items.entries())
      withOnlyMembers(item, Object.keys(fields), `${path}.${member}[${position}]`);
  }
  for (const [member, fields] of Object.entries(RECORD_FIELDS))
    withOnlyMembers(entry[member] ?? {}, Object.keys(fields), `${path}.${member}`);
  withOnlyMembers(entry.source ?? {}, Object.keys(SOURCE_FIELDS), sourcePath ?? `${path}.source`);
  return entry;
}

/** Returns the same instant in UTC, with milliseconds. */
export function zonedTime(value: unknown, label: string): string {
  // The zone is demanded because `Date.parse` reads a time without one in the zone of the machine,
  // so one file would give different instants on different computers.
  const time = Date.parse(inForm(requiredText(value, label, 80), ENDS_WITH_ZONE, `${label}必须明确时区`));
  // Must come before `toISOString`, which throws a RangeError of its own on an invalid date. A
  // valid "2024-05-01T08:00:00+08:00" becomes "2024-05-01T00:00:00.000Z".
  if (Number.isNaN(time)) throw new Error(`${label}必须是有效时间`);
  return new Date(time).toISOString();
}

/**
 * Brings a source into one comparable form: the system in lower case and the time in UTC. The CSV
 * reader relies on this when it compares rows. Lengths are checked before the patterns, and the
 * first field that fails ends the reading.
 */
export function normalizeSource(fields: PlainRecord, adapter: ImportAdapter): ImportSource {
  const sourceId = requiredText(fields.sourceId, '来源编号', 160);
  const sourceSystem = requiredText(fields.sourceSystem, '来源系统', 80).toLowerCase();
  const sourceVersion = requiredText(fields.sourceVersion, '来源版本', 160);
  return {
    adapter,
    sourceId: inForm(sourceId, SOURCE_ID, '来源编号只允许字母、数字、点、下划线、冒号、斜杠和短横线'),
    sourceSystem: inForm(sourceSystem, SOURCE_SYSTEM, '来源系统只允许字母、数字、点、下划线和短横线'),
    sourceVersion,
    observedAt: zonedTime(fields.observedAt, '来源采集时间'),
  };
}

export function assertNoCredentials(content: unknown): void {
  // An export lists its versions by product id, and "product_cookie_box" is an id, not the name of a field.
  const { versions } = asRecord(content);
  // The exception compares the owner by identity, so it covers names that stand directly in the
  // top-level `versions` object and have the form of a product id. The same name elsewhere gets no
  // such pardon.
  const finding = findSecretMaterial(content, (owner, name) => owner === versions && PRODUCT_ID.test(name));
  if (!finding) return;
  // The path leads to the place without showing the value: a finding at entries, 0, token is
  // reported as "导入内容.entries.0.token".
  const path = ['导入内容', ...finding.path].join('.');
  throw new Error(finding.by === 'name' ? `${path} 是禁止的凭证字段` : `${path}${CREDENTIAL_ENDING}`);
}
