// The tables of the memory database, and the ways to them from an empty file and from the earlier layout.
import { inUserVersion, type Database, type Schema } from '../../../base/sqlite.ts';
import { codedError } from '../../../shared/errors.ts';

/**
 * Kept in the file's `user_version`. Both migrations below end at this constant, so raising it
 * also means changing the tables they create and adding a step that starts from 2.
 */
export const MEMORY_SCHEMA_VERSION = 2;
/**
 * Marks a refusal, not damage: `openDatabase` leaves such a file in place and works in memory for
 * the run.
 */
export const MEMORY_SCHEMA_NEWER = 'MEMORY_SCHEMA_NEWER';

/**
 * The tables whose rows a rebuild or an in-memory run takes over from the old file; one that is
 * missing here would come out empty. The full-text table is left out because its content derives
 * from `memory_items`.
 */
export const TABLE_NAMES = [
  'memory_settings',
  'memory_items',
  'memory_versions',
  'memory_candidates',
  'memory_evidence',
  'memory_usage_events',
];

/**
 * Kept apart from the other tables because a version-1 file already has its settings and keeps
 * them with their revision; creating the table again would fail there. The primary key and the
 * check together allow one row only. A new memory starts switched on at revision 0.
 */
const SETTINGS = `
  CREATE TABLE memory_settings (
    singleton INTEGER PRIMARY KEY CHECK (singleton = 1),
    enabled INTEGER NOT NULL CHECK (enabled IN (0, 1)),
    revision INTEGER NOT NULL CHECK (revision >= 0),
    updated_at TEXT NOT NULL
  );
  INSERT INTO memory_settings VALUES (1, 1, 0, '1970-01-01T00:00:00.000Z');`;

// There are no foreign keys: the operations keep the columns memory_id and candidate_id right.
const TABLES = `
  CREATE TABLE memory_items (
    id TEXT PRIMARY KEY,
    category TEXT NOT NULL CHECK (category IN ('term', 'product', 'name', 'place', 'correction')),
    source_text TEXT NOT NULL CHECK (length(source_text) BETWEEN 1 AND 120),
    source_key TEXT NOT NULL,
    target_text TEXT NOT NULL CHECK (length(target_text) BETWEEN 1 AND 300),
    target_language TEXT NOT NULL CHECK (length(target_language) BETWEEN 2 AND 20),
    enabled INTEGER NOT NULL CHECK (enabled IN (0, 1)),
    approved INTEGER NOT NULL CHECK (approved IN (0, 1)),
    priority INTEGER NOT NULL DEFAULT 70 CHECK (priority BETWEEN 0 AND 100),
    scope_shop TEXT NOT NULL DEFAULT '' CHECK (length(scope_shop) <= 80),
    scope_product TEXT NOT NULL DEFAULT '' CHECK (length(scope_product) <= 80),
    scope_presenter TEXT NOT NULL DEFAULT '' CHECK (length(scope_presenter) <= 80),
    scope_activity TEXT NOT NULL DEFAULT '' CHECK (length(scope_activity) <= 80),
    valid_from TEXT,
    valid_until TEXT,
    high_risk INTEGER NOT NULL DEFAULT 0 CHECK (high_risk IN (0, 1)),
    current_version INTEGER NOT NULL DEFAULT 1 CHECK (current_version >= 1),
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    UNIQUE (target_language, source_key, scope_shop, scope_product, scope_presenter, scope_activity)
  );
  CREATE INDEX memory_items_session_idx
    ON memory_items (target_language, enabled, approved, priority DESC, updated_at DESC);
  CREATE INDEX memory_items_validity_idx ON memory_items (valid_from, valid_until);

  CREATE TABLE memory_versions (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    memory_id TEXT NOT NULL,
    version_number INTEGER NOT NULL CHECK (version_number >= 1),
    change_kind TEXT NOT NULL,
    snapshot_json TEXT NOT NULL,
    created_at TEXT NOT NULL,
    UNIQUE (memory_id, version_number)
  );
  CREATE INDEX memory_versions_item_idx ON memory_versions (memory_id, version_number DESC);

  CREATE TABLE memory_candidates (
    id TEXT PRIMARY KEY,
    category TEXT NOT NULL CHECK (category IN ('term', 'product', 'name', 'place', 'correction')),
    source_text TEXT NOT NULL CHECK (length(source_text) BETWEEN 1 AND 120),
    source_key TEXT NOT NULL,
    target_text TEXT NOT NULL CHECK (length(target_text) BETWEEN 1 AND 300),
    target_language TEXT NOT NULL CHECK (length(target_language) BETWEEN 2 AND 20),
    priority INTEGER NOT NULL DEFAULT 70 CHECK (priority BETWEEN 0 AND 100),
    scope_shop TEXT NOT NULL DEFAULT '',
    scope_product TEXT NOT NULL DEFAULT '',
    scope_presenter TEXT NOT NULL DEFAULT '',
    scope_activity TEXT NOT NULL DEFAULT '',
    valid_from TEXT,
    valid_until TEXT,
    high_risk INTEGER NOT NULL DEFAULT 0 CHECK (high_risk IN (0, 1)),
    status TEXT NOT NULL CHECK (status IN ('pending', 'approved', 'rejected')),
    evidence_kind TEXT NOT NULL,
    evidence_excerpt TEXT NOT NULL DEFAULT '',
    source_reference TEXT NOT NULL DEFAULT '',
    memory_id TEXT,
    created_at TEXT NOT NULL,
    resolved_at TEXT
  );
  CREATE INDEX memory_candidates_status_idx ON memory_candidates (status, created_at DESC);

  CREATE TABLE memory_evidence (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    memory_id TEXT,
    candidate_id TEXT,
    evidence_kind TEXT NOT NULL,
    evidence_excerpt TEXT NOT NULL DEFAULT '',
    source_reference TEXT NOT NULL DEFAULT '',
    created_at TEXT NOT NULL
  );
  CREATE INDEX memory_evidence_item_idx ON memory_evidence (memory_id, created_at DESC);

  CREATE TABLE memory_usage_events (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    session_id TEXT NOT NULL,
    memory_id TEXT,
    query_hash TEXT NOT NULL CHECK (length(query_hash) = 64),
    reason TEXT NOT NULL,
    provider TEXT NOT NULL,
    adopted INTEGER NOT NULL CHECK (adopted IN (0, 1)),
    fallback INTEGER NOT NULL CHECK (fallback IN (0, 1)),
    latency_ms REAL NOT NULL CHECK (latency_ms >= 0),
    created_at TEXT NOT NULL
  );
  CREATE INDEX memory_usage_session_idx ON memory_usage_events (session_id, created_at DESC);`;

/**
 * These names exist in both layouts and serve as the insert list and the select list, so values
 * cannot slip into a neighbouring column. The other columns take their defaults, such as empty
 * scopes and version 1, except that the priority is set to 80. The type filter over these columns
 * is needed besides OR IGNORE: SQLite accepts NULL in a TEXT primary key, and a blob can pass the
 * length checks. Rows are inserted newest first, so an older duplicate is the one that meets the
 * unique key and is skipped.
 */
const VERSION_1_COLUMNS = [
  'id',
  'category',
  'source_text',
  'source_key',
  'target_text',
  'target_language',
  'enabled',
  'approved',
  'created_at',
  'updated_at',
];

/** A row that breaks a rule stays behind; of two for the same term, the older one does. */
const FROM_VERSION_1 = `
  ALTER TABLE memory_entries RENAME TO memory_entries_v1;
  ${TABLES}
  INSERT OR IGNORE INTO memory_items (${VERSION_1_COLUMNS.join(', ')}, priority)
    SELECT ${VERSION_1_COLUMNS.join(', ')}, 80 FROM memory_entries_v1
    WHERE ${VERSION_1_COLUMNS.map((column) => `typeof(${column}) NOT IN ('null', 'blob')`).join(' AND ')}
    ORDER BY updated_at DESC;`;

/**
 * The table name goes into the SQL as it is, so pass only names fixed in the code. An aggregate
 * returns a row even for an empty table, which is why `get()` cannot be undefined.
 */
const count = (database: Database, table: string) =>
  database.statement<{ count: number }>(`SELECT count(*) AS count FROM ${table}`).get()!.count;

/** `onRowsLeft` is called before the change is kept, if some entries of version 1 cannot be taken over. */
export const memorySchema = (onRowsLeft: () => void): Schema => ({
  versionPlace: inUserVersion,
  migrations: [
    { from: 0, to: MEMORY_SCHEMA_VERSION, apply: (database) => database.exec(SETTINGS + TABLES) },
    {
      from: 1,
      to: MEMORY_SCHEMA_VERSION,
      // `connect` makes the backup before it calls `migrate`. That order matters, because this
      // step removes the old table and with it the rows that were not taken over.
      apply(database) {
        database.exec(FROM_VERSION_1);
        // Both tables exist only between the copy and the drop, so the counts must be compared
        // here. With two old rows and one taken over, 1 < 2 reports the loss; equal counts report
        // nothing. If the callback throws, the drop is not reached.
        if (count(database, 'memory_items') < count(database, 'memory_entries_v1')) onRowsLeft();
        database.exec('DROP TABLE memory_entries_v1');
      },
    },
  ],
  // The stored version is put into the message that `openDatabase` logs as its reason: a file at 3
  // is reported as higher than the supported 2. The tests compare this text literally.
  unknownVersion: (stored) =>
    codedError(MEMORY_SCHEMA_NEWER, `记忆库版本 ${stored} 高于当前程序支持的 ${MEMORY_SCHEMA_VERSION}，已拒绝降级写入`),
});

/**
 * Runs only while the table is missing, to index the terms that are already there; later changes
 * come through the triggers. Creating and filling share one transaction in `enableOptionalFts`.
 * Otherwise a failed fill could leave an empty table that the next start takes for a finished one.
 * `memory_id` is stored but not searchable, and serves to find the row of an entry.
 */
export const FULL_TEXT_TABLE = `
  CREATE VIRTUAL TABLE memory_items_fts
    USING fts5(memory_id UNINDEXED, source_text, target_text, tokenize = 'unicode61 remove_diacritics 2');
  INSERT INTO memory_items_fts SELECT id, source_text, target_text FROM memory_items;`;

/**
 * Runs at every connection, hence IF NOT EXISTS. The index has no unique key, so an update deletes
 * the old row before it inserts the new one; without that, changing 'flask' to 'tumbler' would
 * leave both. An upsert that ends in DO UPDATE fires the update trigger, not the insert one. The
 * values go by position and must follow the column order of the table.
 */
export const FULL_TEXT_TRIGGERS = `
  CREATE TRIGGER IF NOT EXISTS memory_items_fts_insert AFTER INSERT ON memory_items BEGIN
    INSERT INTO memory_items_fts VALUES (new.id, new.source_text, new.target_text);
  END;
  CREATE TRIGGER IF NOT EXISTS memory_items_fts_update AFTER UPDATE ON memory_items BEGIN
    DELETE FROM memory_items_fts WHERE memory_id = old.id;
    INSERT INTO memory_items_fts VALUES (new.id, new.source_text, new.target_text);
  END;
  CREATE TRIGGER IF NOT EXISTS memory_items_fts_delete AFTER DELETE ON memory_items BEGIN
    DELETE FROM memory_items_fts WHERE memory_id = old.id;
  END;`;
