// The library's document: the rules, the history of imports and the audit log. It is read whole or not at all.
import type { MarketRuleChange, MarketRuleImportRecord, StoredMarketRule } from '../../shared/business/market-rules.ts';
import { isSha256Hex } from '../../shared/sha256.ts';
import { plainString } from '../../shared/text.ts';
import { isOneOf, isPlainRecord, type PlainRecord } from '../../shared/values.ts';
import { readStoredRule } from './rule-records.ts';
import { countFrom, exactRecord, listOf, normalizeIdentifier, normalizeIso, requiredText } from './value-rules.ts';

/** Of the library and of a rule package. */
export const RULE_PACK_SCHEMA_VERSION = 1;
/**
 * Applies when rules are added and again when the file is read, so a lower value would make a
 * larger library unreadable.
 */
export const MAX_RULES = 1000;
/**
 * Commits and audit entries cut their lists to these two lengths and drop the oldest, whereas
 * `readState` refuses a longer list instead of shortening it.
 */
export const MAX_IMPORT_HISTORY = 50;
export const MAX_AUDIT_EVENTS = 1000;

/**
 * The detail fields of each event, as one string of names for `exactRecord`. The keys also serve
 * as the list of known events, so an event without an entry here is refused on reading.
 */
const AUDIT_DETAIL_FIELDS = {
  'rule.created': 'ruleId previousVersion version status',
  'rule.updated': 'ruleId previousVersion version status',
  'rule.status-changed': 'ruleId previousStatus status version',
  'import.committed': 'preflightId importId packageId digest ruleCount createdCount updatedCount',
  'import.rolled-back': 'importId packageId restoredCount removedCount',
};
/**
 * `Object.keys` gives plain strings; the cast keeps the exact names, from which
 * `MarketRuleAuditEntry` takes its event type.
 */
const AUDIT_EVENTS = Object.keys(AUDIT_DETAIL_FIELDS) as (keyof typeof AUDIT_DETAIL_FIELDS)[];

/**
 * The three rollback fields may stand in a committed record as well, but `readImportRecord` then
 * takes their values from `NOT_ROLLED_BACK`.
 */
const IMPORT_FIELDS =
  'preflightId importId packageId label digest actor preflightedAt committedAt commitRevision status changes ' +
  'rolledBackAt rollbackActor rollbackRevision';

export interface MarketRuleAuditEntry {
  readonly auditId: string;
  readonly event: (typeof AUDIT_EVENTS)[number];
  readonly at: string;
  readonly actor: string;
  /** The revision that the change produced. */
  readonly revision: number;
  /**
   * Typed loosely because the fields differ by event; `readAuditEntry` holds them to the list for
   * the entry's own event.
   */
  readonly details: PlainRecord;
}

export interface MarketRuleStoreState {
  readonly schemaVersion: typeof RULE_PACK_SCHEMA_VERSION;
  /**
   * Starts at 0 and rises by one with each saved change. Callers pass it back as
   * `expectedRevision` to notice that someone else has changed the library.
   */
  readonly revision: number;
  readonly updatedAt: string;
  readonly rules: readonly StoredMarketRule[];
  /** Both oldest first. */
  readonly imports: readonly MarketRuleImportRecord[];
  readonly auditLog: readonly MarketRuleAuditEntry[];
}

/**
 * The rollback fields of an import that still stands. The commit and the reader share them, so a
 * new record and one read from the file have the same shape.
 */
export const NOT_ROLLED_BACK = { rolledBackAt: null, rollbackActor: '', rollbackRevision: null } as const;

/**
 * Serves for a missing file and also for one that could not be loaded; only `recovery` in the read
 * tells these apart. From revision 0, the first change produces revision 1.
 */
export function emptyState(updatedAt: string): MarketRuleStoreState {
  return { schemaVersion: RULE_PACK_SCHEMA_VERSION, revision: 0, updatedAt, rules: [], imports: [], auditLog: [] };
}

function readAuditEntry(value: unknown): MarketRuleAuditEntry {
  if (!isPlainRecord(value)) throw new Error('审计记录格式不正确');
  const given = exactRecord(value, '审计记录', 'auditId event at actor revision details');
  const event = requiredText(given.event, '审计事件', 80);
  // Has to come before `details` is read, since the event picks the list of fields and an unknown
  // one has none.
  if (!isOneOf(event, AUDIT_EVENTS)) throw new Error(`审计事件不受支持：${event}`);
  if (!isPlainRecord(given.details)) throw new Error('审计记录 details 必须是对象');
  return {
    auditId: requiredText(given.auditId, '审计 ID', 80),
    event,
    at: normalizeIso(given.at, '审计时间'),
    actor: requiredText(given.actor, '审计操作人', 120),
    revision: countFrom(1, given.revision, '审计 revision 不正确'),
    details: exactRecord(given.details, '审计详情', AUDIT_DETAIL_FIELDS[event]),
  };
}

/**
 * A null or undefined `before` means that the import created the rule. `after` has no such case:
 * an import does not delete rules.
 */
function readChange(value: unknown): MarketRuleChange {
  const { ruleId, before = null, after } = exactRecord(value, '导入变更', 'ruleId before after');
  return {
    ruleId: normalizeIdentifier(ruleId, '导入规则 ID', 'rule'),
    before: before === null ? null : readStoredRule(before),
    after: readStoredRule(after),
  };
}

/**
 * Lower-cased ahead of the check, so a digest in capitals is accepted and kept in one form, which
 * matters where digests are compared as text.
 */
function readDigest(value: unknown): string {
  const digest = plainString(value).toLowerCase();
  if (!isSha256Hex(digest)) throw new Error('规则包摘要格式不正确');
  return digest;
}

/**
 * A rollback is a later change than its commit, so its revision must be higher: for a commit at 4,
 * the lowest accepted is 5.
 */
function readRollback(given: PlainRecord, commitRevision: number) {
  return {
    rolledBackAt: normalizeIso(given.rolledBackAt, '回滚时间'),
    rollbackActor: requiredText(given.rollbackActor, '回滚操作人', 120),
    rollbackRevision: countFrom(commitRevision + 1, given.rollbackRevision, '导入 rollbackRevision 不正确'),
  };
}

function readImportRecord(value: unknown): MarketRuleImportRecord {
  if (!isPlainRecord(value)) throw new Error('导入记录格式不正确');
  const given = exactRecord(value, '导入记录', IMPORT_FIELDS);
  const status = requiredText(given.status, '导入状态', 30);
  if (status !== 'committed' && status !== 'rolled-back') throw new Error('导入状态不正确');
  // Read ahead of the other fields because `readRollback` needs it as its lower bound.
  const commitRevision = countFrom(1, given.commitRevision, '导入 commitRevision 不正确');
  return {
    preflightId: requiredText(given.preflightId, '预检 ID', 80),
    importId: requiredText(given.importId, '导入 ID', 80),
    packageId: normalizeIdentifier(given.packageId, '规则包 ID', 'package'),
    label: requiredText(given.label, '规则包名称', 160),
    digest: readDigest(given.digest),
    actor: requiredText(given.actor, '导入操作人', 120),
    preflightedAt: normalizeIso(given.preflightedAt, '导入预检时间'),
    committedAt: normalizeIso(given.committedAt, '导入提交时间'),
    commitRevision,
    status,
    changes: listOf(given.changes, [0, Infinity], '导入记录 changes 必须是数组').map(readChange),
    ...(status === 'rolled-back' ? readRollback(given, commitRevision) : NOT_ROLLED_BACK),
  };
}

function readRules(value: unknown): StoredMarketRule[] {
  const rules = listOf(value, [0, MAX_RULES], '规则库 rules 数量不正确').map(readStoredRule);
  // Compares the ids as they come out of `readStoredRule`. A repeated id must not pass:
  // `rulesById` would keep only the last such rule, and the next change would save the library
  // without the others.
  if (new Set(rules.map(({ id }) => id)).size < rules.length) throw new Error('规则库包含重复规则 ID');
  return rules;
}

/**
 * Builds a new object from checked parts and throws at the first fault, so no half-read library
 * gets out. It runs on a file's contents and also on a state about to be written, which keeps a
 * state that could not be loaded again from being saved.
 */
export function readState(value: unknown): MarketRuleStoreState {
  if (!isPlainRecord(value)) throw new Error('规则库顶层必须是对象');
  const given = exactRecord(value, '规则库', 'schemaVersion revision updatedAt rules imports auditLog');
  // Compared strictly, so a version given as the text "1" is refused like any other version.
  if (given.schemaVersion !== RULE_PACK_SCHEMA_VERSION) throw new Error('规则库版本不受支持');
  return {
    schemaVersion: RULE_PACK_SCHEMA_VERSION,
    revision: countFrom(0, given.revision, '规则库 revision 不正确'),
    updatedAt: normalizeIso(given.updatedAt, '规则库更新时间'),
    rules: readRules(given.rules),
    imports: listOf(given.imports, [0, MAX_IMPORT_HISTORY], '规则库 imports 数量不正确').map(readImportRecord),
    auditLog: listOf(given.auditLog, [0, MAX_AUDIT_EVENTS], '规则库 auditLog 数量不正确').map(readAuditEntry),
  };
}
