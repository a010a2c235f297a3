// The four changes of the library, each as a pure function from the present state to the new lists and an audit entry.
import type {
  MarketRule,
  MarketRuleChange,
  MarketRuleImportRecord,
  StoredMarketRule,
} from '../../shared/business/market-rules.ts';
import { stableStringify } from '../../shared/sorted-json.ts';
import {
  MAX_IMPORT_HISTORY,
  MAX_RULES,
  NOT_ROLLED_BACK,
  type MarketRuleAuditEntry,
  type MarketRuleStoreState,
} from './library-state.ts';
import { ALREADY_COMMITTED, isCommitted, type MarketRuleImportPlan } from './rule-package.ts';
import { readApproval, readRule, readRuleId, readRuleStatus } from './rule-records.ts';
import { requiredText } from './value-rules.ts';

/** `revision` is the one that the change will produce. */
export interface ChangeContext extends Pick<MarketRuleAuditEntry, 'at' | 'actor' | 'revision'> {
  /**
   * The change functions read this and do not write to it: they put their result together from
   * copies and hand it back.
   */
  readonly state: MarketRuleStoreState;
}

/**
 * `mutate` completes `event` and `details` with actor, time and revision to form the audit entry,
 * so a change does not write its own entry into the log.
 */
export interface Change<Result> extends Pick<MarketRuleAuditEntry, 'event' | 'details'> {
  /** A map keeps the library's order: a rule that is set again stays in its place. */
  readonly rules: ReadonlyMap<string, StoredMarketRule>;
  /**
   * Left out by a change that does not touch the import history; `mutate` then keeps the present
   * list.
   */
  readonly imports?: MarketRuleStoreState['imports'];
  readonly result: Result;
}

type RuleChange = Change<{ rule: StoredMarketRule }>;
type ImportChange = Change<{ importRecord: MarketRuleImportRecord }>;

/**
 * Builds a new map on each call, so `set` and `delete` leave the state's own array alone, and a
 * change that throws halfway leaves no trace.
 */
const rulesById = ({ rules }: MarketRuleStoreState) => new Map(rules.map((rule) => [rule.id, rule]));

/**
 * Keeps the first creation time across versions: a rule created at T1 and set again at T2 has
 * `createdAt` T1 and `updatedAt` T2.
 */
const stamped = (rule: MarketRule, before: StoredMarketRule | null, at: string): StoredMarketRule => ({
  ...rule,
  createdAt: before?.createdAt ?? at,
  updatedAt: at,
});

/**
 * A change without `before` created its rule, the others replaced one. Of three changes with one
 * lacking `before`, a commit reports 1 created and 2 updated, and its rollback 1 removed and 2
 * restored.
 */
const countCreated = (changes: readonly MarketRuleChange[]) => changes.filter(({ before }) => !before).length;

export function ruleUpsert({ state, at }: ChangeContext, input: unknown): RuleChange {
  const given = readRule(input);
  const { id, version, status } = given;
  const rules = rulesById(state);
  const before = rules.get(id) ?? null;
  // The version has to rise, but may skip numbers: over a stored 3, both 2 and 3 are refused,
  // while 4 or 7 passes.
  if (before && version <= before.version) throw new Error(`规则新版本 ${version} 必须高于当前版本 ${before.version}`);
  // Only a new id makes the library longer, so a full one still takes updates.
  if (!before && rules.size >= MAX_RULES) throw new Error('规则库已达到数量上限');
  const rule = stamped(given, before, at);
  // The names in `details` have to agree with `AUDIT_DETAIL_FIELDS` for the event, because the
  // state goes through `readState` before it is saved.
  return {
    rules: rules.set(id, rule),
    event: before ? 'rule.updated' : 'rule.created',
    details: { ruleId: id, previousVersion: before?.version ?? null, version, status },
    result: { rule },
  };
}

/**
 * Changes the status under the same version number. Only an upsert or an import brings a new
 * version.
 */
export function statusChange(
  { state, at }: ChangeContext,
  request: Readonly<Record<'id' | 'status' | 'approval', unknown>>,
): RuleChange {
  const id = readRuleId(request.id);
  const status = readRuleStatus(request.status);
  const rules = rulesById(state);
  const before = rules.get(id);
  if (!before) throw new Error('规则不存在');
  // Disabling carries the present approval along and a return to draft drops it. Approving never
  // reuses the old one: a rule that goes from approved to disabled and back needs a new approval
  // in the request.
  const keptApproval = status === 'disabled' ? before.approval : null;
  const approval = status === 'approved' ? readApproval(request.approval) : keptApproval;
  if (status === 'approved' && before.provenance.testOnly) throw new Error('测试夹具不能设置为已审批');
  const rule = { ...before, status, approval, updatedAt: at };
  return {
    rules: rules.set(id, rule),
    event: 'rule.status-changed',
    details: { ruleId: id, previousStatus: before.status, status, version: rule.version },
    result: { rule },
  };
}

export function importCommit(
  { state, at, actor, revision }: ChangeContext,
  plan: MarketRuleImportPlan,
  importId: string,
): ImportChange {
  const { preflightId, preflightedAt, digest } = plan;
  const { packageId, label } = plan.packageMeta;
  // Checked again although the preflight looks at it too: a caller's own `expectedRevision` can
  // replace the plan's base revision, so the library may have moved on since.
  if (isCommitted(state, packageId)) throw new Error(ALREADY_COMMITTED);

  const rules = rulesById(state);
  const changes: MarketRuleChange[] = [];
  for (const rule of plan.rules) {
    const before = rules.get(rule.id) ?? null;
    if (before && rule.version <= before.version)
      throw new Error(`规则 ${rule.id} 的导入版本不再高于当前版本，请重新预检`);
    // The map grows within the loop, so rules added earlier in the same plan count: with 999
    // stored, the first new rule passes and the second is refused.
    if (!before && rules.size >= MAX_RULES) throw new Error('导入后规则数量将超过上限');
    const after = stamped(rule, before, at);
    rules.set(rule.id, after);
    // Both sides are kept whole. `after` lets a rollback see whether the rule is still as
    // imported, and `before` is what it puts back.
    changes.push({ ruleId: rule.id, before, after });
  }

  const names = { preflightId, importId, packageId, digest };
  const importRecord: MarketRuleImportRecord = {
    ...names,
    label,
    actor,
    preflightedAt,
    committedAt: at,
    commitRevision: revision,
    status: 'committed',
    changes,
    ...NOT_ROLLED_BACK,
  };
  const createdCount = countCreated(changes);
  // The slice drops the oldest record once there are more than `MAX_IMPORT_HISTORY`. An import
  // that has left the history can no longer be rolled back.
  return {
    rules,
    imports: [...state.imports, importRecord].slice(-MAX_IMPORT_HISTORY),
    event: 'import.committed',
    details: { ...names, ruleCount: changes.length, createdCount, updatedCount: changes.length - createdCount },
    result: { importRecord },
  };
}

/** Refuses the whole rollback if any rule of the import has changed since, even by an approval. */
export function importRollback({ state, at, actor, revision }: ChangeContext, givenId: unknown): ImportChange {
  const importId = requiredText(givenId, '导入 ID', 80);
  const committed = state.imports.find((record) => record.importId === importId);
  if (!committed) throw new Error('导入记录不存在');
  if (committed.status !== 'committed') throw new Error('该导入已经回滚，不能重复操作');

  const { packageId, changes } = committed;
  const rules = rulesById(state);
  for (const { ruleId, before, after } of changes) {
    // Compared as text because the two sides are separate objects. A rule no longer in the library
    // reads as null, which differs from `after` and so refuses the rollback too.
    if (stableStringify(rules.get(ruleId) ?? null) !== stableStringify(after))
      throw new Error(`规则 ${ruleId} 已在导入后发生变化，拒绝覆盖；请人工处理冲突`);
    // Puts the old rule back with its old version and times, so a version can go down here, say
    // from 2 to 1. A rule that the import created is removed.
    if (before) rules.set(ruleId, before);
    else rules.delete(ruleId);
  }

  const importRecord: MarketRuleImportRecord = {
    ...committed,
    status: 'rolled-back',
    rolledBackAt: at,
    rollbackActor: actor,
    rollbackRevision: revision,
  };
  const removedCount = countCreated(changes);
  return {
    rules,
    imports: state.imports.map((record) => (record === committed ? importRecord : record)),
    event: 'import.rolled-back',
    details: { importId, packageId, restoredCount: changes.length - removedCount, removedCount },
    result: { importRecord },
  };
}
