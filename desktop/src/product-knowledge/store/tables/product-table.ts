// The rows of the products and of their versions. A row that cannot be trusted is refused. The list of all products leaves
// it out, and tells of it.
import type { Database } from '../../../base/sqlite.ts';
import type { ProductKnowledgeEntry } from '../../../shared/product-knowledge/product-entry.ts';
import type { ProductVersionRecord } from '../../../shared/product-knowledge/product-maintenance.ts';
import { PRODUCT_ID } from '../../entry/identifiers.ts';
import { assertNoSecretMaterial } from '../../entry/secret-material.ts';
import { normalizeKey } from '../../entry/value-rules.ts';
import { readableRows, type OnUnreadableRow } from './readable-rows.ts';

interface EntryRow {
  readonly id: string;
  readonly status: string;
  readonly current_version: number;
  readonly snapshot_json: string;
}

interface VersionRow {
  readonly version_number: number;
  readonly change_kind: string;
  readonly snapshot_json: string;
  readonly created_at: string;
}

/** Only this table writes snapshots, so one that parses is taken to have an entry's shape. */
function parseSnapshot(text: string, refusal: string): ProductKnowledgeEntry {
  try {
    return JSON.parse(text);
  } catch {
    throw new Error(refusal);
  }
}

/**
 * Id, status and version stand both in columns and in the snapshot, and have to agree: a row with
 * 'approved' in the column and 'disabled' in the snapshot is refused.
 */
function parseEntryRow(row: EntryRow): ProductKnowledgeEntry {
  const entry = parseSnapshot(row.snapshot_json, '商品知识库内容损坏，已拒绝使用');
  // The `?.` covers a snapshot that holds the JSON text null, which parses without an error; it
  // then fails the comparison of ids.
  if (entry?.id !== row.id || entry.status !== row.status || entry.version !== row.current_version)
    throw new Error('商品知识库索引与内容不一致，已拒绝使用');
  assertNoSecretMaterial(entry, '商品知识库内容');
  return entry;
}

function parseVersionRow(row: VersionRow, refusal: string): ProductVersionRecord {
  const entry = parseSnapshot(row.snapshot_json, refusal);
  assertNoSecretMaterial(entry, '商品历史版本');
  return { version: row.version_number, changeKind: row.change_kind, createdAt: row.created_at, entry };
}

const ENTRIES = 'SELECT * FROM product_knowledge_entries';
const PRODUCT_IS_LOST = 'product_id NOT IN (SELECT id FROM product_knowledge_entries)';
/**
 * Picks the highest version for each product id that has no row: of versions 1, 2 and 3 it gives
 * 3. The older ones are not tried if that one is damaged.
 */
const NEWEST_OF_LOST = `SELECT snapshot_json FROM product_knowledge_versions AS version
  WHERE ${PRODUCT_IS_LOST} AND version_number =
    (SELECT max(version_number) FROM product_knowledge_versions WHERE product_id = version.product_id)`;
const VERSIONS = 'SELECT * FROM product_knowledge_versions WHERE product_id = ?';

export function createProductTable(database: Database, onUnreadable: OnUnreadableRow = () => {}) {
  // Gives null for a malformed or unknown id, but throws for a row that fails its checks, so that
  // damage is not mistaken for absence.
  function byId(id: unknown): ProductKnowledgeEntry | null {
    if (typeof id !== 'string' || !PRODUCT_ID.test(id.trim())) return null;
    const row = database.statement<EntryRow>(`${ENTRIES} WHERE id = ?`).get(id.trim());
    return row ? parseEntryRow(row) : null;
  }

  // `sku_key` holds the normalized SKU, so a lookup must use `normalizeKey` just as `writeCurrent`
  // does.
  function bySku(sku: string): ProductKnowledgeEntry | null {
    const row = database.statement<EntryRow>(`${ENTRIES} WHERE sku_key = ?`).get(normalizeKey(sku));
    return row ? parseEntryRow(row) : null;
  }

  // Inserts or updates by id. An update keeps the first `created_at`, and a SKU held by another
  // product still fails on the UNIQUE column, because only a conflict of ids is handled.
  function writeCurrent(entry: ProductKnowledgeEntry, snapshot: string): void {
    const { id, sku, status, version, createdAt, updatedAt } = entry;
    database
      .statement(
        `INSERT INTO product_knowledge_entries (id, sku_key, status, current_version, snapshot_json, created_at, updated_at)
         VALUES (?, ?, ?, ?, ?, ?, ?)
         ON CONFLICT (id) DO UPDATE SET sku_key = excluded.sku_key, status = excluded.status,
           current_version = excluded.current_version, snapshot_json = excluded.snapshot_json,
           updated_at = excluded.updated_at`,
      )
      .run(id, normalizeKey(sku), status, version, snapshot, createdAt, updatedAt);
  }

  /** Writes the entry as the current version, and adds it to the history. Belongs inside a transaction. */
  function writeEntrySnapshot(entry: ProductKnowledgeEntry, changeKind: string): void {
    const snapshot = JSON.stringify(entry);
    // The product row goes first: its version refers to it by foreign key, and for a new product
    // the insert below would otherwise be refused.
    writeCurrent(entry, snapshot);
    // A plain insert, so a version number that the product already has fails on the primary key;
    // the entry must come with a new one.
    database
      .statement(
        `INSERT INTO product_knowledge_versions (product_id, version_number, change_kind, snapshot_json, created_at)
         VALUES (?, ?, ?, ?, ?)`,
      )
      .run(entry.id, entry.version, changeKind, snapshot, entry.updatedAt);
  }

  /** The product's versions go with it; its audit records stay. */
  function remove(id: string): void {
    database.statement('DELETE FROM product_knowledge_entries WHERE id = ?').run(id);
  }

  return {
    byId,
    bySku,
    writeEntrySnapshot,

    /** After damage: the newest version of a product holds all of it, so its own row can be written again. */
    restoreFromVersions(): void {
      const rows = database.statement<EntryRow>(ENTRIES).all();
      // Called for its side effect: rows that fail are removed and so join the lost products,
      // whose versions are read next. Needs the foreign keys off, or the versions would go with
      // the row.
      readableRows(rows, parseEntryRow, ({ id }) => remove(id));
      for (const { snapshot_json } of database.statement<VersionRow>(NEWEST_OF_LOST).all())
        try {
          // The stored text is written back as it is; parsing it supplies the columns.
          writeCurrent(JSON.parse(snapshot_json), snapshot_json);
        } catch {
          // This version is damaged too.
        }
      // What is left belongs to products that could not be restored, and would violate the foreign
      // key.
      database.exec(`DELETE FROM product_knowledge_versions WHERE ${PRODUCT_IS_LOST}`);
    },

    all() {
      const rows = database.statement<EntryRow>(`${ENTRIES} ORDER BY updated_at DESC, id`).all();
      return readableRows(rows, parseEntryRow, ({ id }) => onUnreadable(id));
    },

    // Looks for the row without parsing it, so it is true even for a damaged product, for which
    // `byId` throws.
    has: (id: string) =>
      database.statement('SELECT 1 FROM product_knowledge_entries WHERE id = ?').get(id) !== undefined,

    // Its own id is excluded, so an entry that keeps its SKU does not collide with itself.
    skuHeldByAnother: ({ id, sku }: ProductKnowledgeEntry) =>
      database
        .statement('SELECT 1 FROM product_knowledge_entries WHERE sku_key = ? AND id <> ?')
        .get(normalizeKey(sku), id) !== undefined,

    // Unlike in `all`, one damaged version fails the whole history.
    versions: (id: string) =>
      database
        .statement<VersionRow>(`${VERSIONS} ORDER BY version_number DESC`)
        .all(id)
        .map((row) => parseVersionRow(row, '商品历史版本损坏，已拒绝读取')),

    versionToRestore(id: string, version: number): ProductKnowledgeEntry {
      const row = database.statement<VersionRow>(`${VERSIONS} AND version_number = ?`).get(id, version);
      if (!row) throw new Error('要恢复的商品历史版本不存在');
      return parseVersionRow(row, '商品历史版本损坏，已拒绝恢复').entry;
    },

    /** Frees a product's SKU until its next write, which must follow in the same transaction. */
    parkSku(id: string, temporaryKey: string): void {
      // When two products swap SKUs, writing the first would meet the other's key in the UNIQUE
      // column; parking the other frees it. The temporary key must itself be unused. The snapshot
      // keeps the old SKU until the next write.
      database.statement('UPDATE product_knowledge_entries SET sku_key = ? WHERE id = ?').run(temporaryKey, id);
    },

    remove,
  };
}

export type ProductTable = ReturnType<typeof createProductTable>;
