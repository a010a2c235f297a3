// The library of market rules. Checks use its last read; every change reads the file afresh, writes it whole and reads it back.
import { randomUUID as systemUuid } from 'node:crypto';
import { BoundedMap } from '../../shared/bounded.ts';
import { DISCLAIMER, RULE_STATUSES } from '../../shared/business/market-rules.ts';
import { isOneOf, isPlainRecord } from '../../shared/values.ts';
import {
  importCommit,
  importRollback,
  ruleUpsert,
  statusChange,
  type Change,
  type ChangeContext,
} from './library-changes.ts';
import { isDamaged, readRuleState, writeRuleStateAtomic, type LibraryRead } from './library-file.ts';
import { MAX_AUDIT_EVENTS, type MarketRuleStoreState } from './library-state.ts';
import { checkRules, type CheckRequest } from './rule-check.ts';
import { preflightPackage, revalidatePlan, type MarketRuleImportPlan } from './rule-package.ts';
import { readLanguage, readMarket } from './rule-records.ts';
import { cleanUuid, countFrom, currentInstant, requiredText, type Clock } from './value-rules.ts';

/**
 * A plan that is no longer among the open ones has to go through its preflight again before it can
 * be committed.
 */
const MAX_OPEN_PLANS = 20;

interface StoreOptions {
  readonly filePath: string;
  readonly now?: Clock;
  readonly randomUUID?: () => string;
}

interface Mutation {
  readonly actor: unknown;
  /** The revision that the caller last saw. Without it, any revision is changed. */
  readonly expectedRevision?: unknown;
}

type RuleFilters = Partial<Readonly<Record<'market' | 'language' | 'status', string>>>;

/**
 * Without an expectation, null included, the present revision stands in for it and the comparison
 * always holds.
 */
function assertRevision({ revision }: MarketRuleStoreState, given: unknown): void {
  const expected = countFrom(0, given ?? revision, 'expectedRevision 必须是非负整数');
  if (expected !== revision) throw new Error(`规则库版本冲突：当前 ${revision}，预期 ${expected}`);
}

/** The filters compare exactly: a market does not take in the "global" rules. */
function filterRules({ rules }: MarketRuleStoreState, filters: RuleFilters) {
  // An empty string counts as no filter, like a missing one; any other value is read in the form
  // that rules use before it is compared.
  const market = filters.market && readMarket(filters.market);
  const language = filters.language && readLanguage(filters.language);
  const status = filters.status && requiredText(filters.status, '规则状态', 20).toLowerCase();
  if (status && !isOneOf(status, RULE_STATUSES)) throw new Error('规则状态不正确');
  return rules.filter(
    (rule) =>
      (!market || rule.market === market) &&
      (!language || rule.language === language) &&
      (!status || rule.status === status),
  );
}

/**
 * Ties a plan to its contents, to the revision it was checked against and to its package.
 * `commitImport` compares this text, so altering any of the three makes the plan unusable.
 */
const fingerprintOf = ({ digest, baseRevision, packageMeta }: MarketRuleImportPlan) =>
  JSON.stringify([digest, baseRevision, packageMeta.packageId]);

/**
 * Keeps the last read and the open plans in its closure, so a plan from one store cannot be
 * committed through another, even for the same file.
 */
export function createMarketComplianceRuleStore({ filePath, now, randomUUID = systemUuid }: StoreOptions) {
  /** The fingerprint of each plan that passed its preflight here, by its preflight id. */
  const openPlans = new BoundedMap<string, string>(MAX_OPEN_PLANS);
  // Lists and checks are answered from this. An edit of the file from outside shows only after
  // `load`, `readAfresh`, a preflight or a change has read it again.
  let kept: LibraryRead | undefined;

  const newId = (prefix: string) => `${prefix}_${cleanUuid(randomUUID())}`;
  const keptRead = () => kept ?? readAfresh();

  function readAfresh(): LibraryRead {
    // Handing over the previous read lets an unchanged file come back as the same frozen object,
    // without validation.
    kept = readRuleState(filePath, { now, previous: kept });
    return kept;
  }

  // A missing file passes, and the first change then creates it. A damaged one has to stop here:
  // its read carries an empty state, and saving a change on top of that would wipe out the rules
  // still in the file.
  function loadForMutation(): MarketRuleStoreState {
    const read = readAfresh();
    if (isDamaged(read)) throw new Error(`规则库处于 ${read.recovery.kind} 状态，拒绝覆盖；请先人工恢复或更换文件`);
    return read.state;
  }

  // Every change takes this path: read afresh, compare the revision, compute, add the audit entry,
  // write. All before the write only builds new values, so an error there leaves the file as it
  // was. Nothing awaits in between, so two changes in one process cannot interleave.
  function mutate<Result extends object>(mutation: Mutation, change: (context: ChangeContext) => Change<Result>) {
    const state = loadForMutation();
    assertRevision(state, mutation.expectedRevision);
    // One stamp serves the library, the audit entry and the import record, so all three carry the
    // same time and revision.
    const stamp = {
      actor: requiredText(mutation.actor, '操作人', 120),
      at: currentInstant(now),
      revision: state.revision + 1,
    };
    const { rules, imports = state.imports, event, details, result } = change({ state, ...stamp });
    const auditLog = [...state.auditLog, { auditId: newId('audit'), event, ...stamp, details }].slice(
      -MAX_AUDIT_EVENTS,
    );
    const next = {
      ...state,
      revision: stamp.revision,
      updatedAt: stamp.at,
      rules: [...rules.values()],
      imports,
      auditLog,
    };
    // Keeps what was read back from the file, not `next`. If the write throws, `kept` stays at the
    // read made at the start of the change.
    kept = writeRuleStateAtomic(filePath, next, now);
    // The kept state is frozen and shared with later checks, so the caller gets a copy of its own
    // that it may alter.
    return structuredClone({ state: kept.state, ...result });
  }

  function preflightImport(rawPackage: unknown): MarketRuleImportPlan {
    const state = loadForMutation();
    const plan = preflightPackage(rawPackage, state, {
      preflightId: newId('preflight'),
      preflightedAt: currentInstant(now),
    });
    // A plan with issues is still returned, for its list of issues, but is not opened, so marking
    // it valid afterwards does not make it acceptable.
    if (plan.valid) openPlans.set(plan.preflightId, fingerprintOf(plan));
    return plan;
  }

  function commitImport(given: MarketRuleImportPlan, { actor, expectedRevision }: Mutation) {
    if (!isPlainRecord(given) || !given.valid || given.issues?.length !== 0)
      throw new Error('只能提交已通过的导入预检计划');
    const preflightId = requiredText(given.preflightId, '预检 ID', 80);
    if (!openPlans.has(preflightId)) throw new Error('导入计划不属于当前规则库实例或已经失效，请重新预检');
    // Falls back to the revision that the preflight saw, so any change saved since then refuses
    // the import. A plan made at revision 4 commits only while the library is at 4, unless the
    // caller names another revision.
    const committed = mutate({ actor, expectedRevision: expectedRevision ?? given.baseRevision }, (context) => {
      const plan = revalidatePlan(given);
      // The plan has been in the caller's hands, so it is checked anew, then matched with what the
      // preflight under this id recorded.
      if (fingerprintOf(plan) !== openPlans.get(preflightId)) throw new Error('导入计划与预检记录不一致，请重新预检');
      return importCommit(context, plan, newId('import'));
    });
    // Reached only after a successful commit. A failed one, say on a held file, leaves the plan
    // open for another try.
    openPlans.delete(preflightId);
    return committed;
  }

  return Object.freeze({
    /** Like `load`, but frozen in place of copied: copying a full library would stall a running session. */
    readAfresh,
    load: (): LibraryRead => structuredClone(readAfresh()),

    listRules(filters: RuleFilters = {}) {
      const { state, recovery } = keptRead();
      return structuredClone({
        revision: state.revision,
        recovery,
        rules: filterRules(state, filters),
        disclaimer: DISCLAIMER,
      });
    },

    getAuditLog() {
      const { state, recovery } = keptRead();
      return structuredClone({ revision: state.revision, recovery, auditLog: state.auditLog });
    },

    check(request: CheckRequest) {
      const read = keptRead();
      const result = checkRules(read.state.rules, request, { now });
      // A damaged library has an empty list of rules, and without this its answer would look like
      // that of a library with no rules in it.
      const unknownReason = isDamaged(read) ? 'rule-store-unavailable' : result.unknownReason;
      return { ...result, unknownReason, storeRecovery: read.recovery } as const;
    },

    upsertRule: (rule: unknown, mutation: Mutation) => mutate(mutation, (context) => ruleUpsert(context, rule)),
    // The approval travels with the mutation and is read only when the new status is "approved".
    setRuleStatus: (id: unknown, status: unknown, mutation: Mutation & { readonly approval?: unknown }) =>
      mutate(mutation, (context) => statusChange(context, { id, status, approval: mutation.approval })),
    preflightImport,
    commitImport,
    rollbackImport: (importId: unknown, mutation: Mutation) =>
      mutate(mutation, (context) => importRollback(context, importId)),
  });
}

export type MarketComplianceRuleStore = ReturnType<typeof createMarketComplianceRuleStore>;
