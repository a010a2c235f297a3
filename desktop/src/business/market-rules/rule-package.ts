// Judges a rule package against the library and makes the plan of its import. Nothing is written here.
import { sha256Digest } from '../../base/digest.ts';
import {
  DISCLAIMER,
  type MarketRule,
  type MarketRuleImportIssue,
  type MarketRuleImportSummary,
} from '../../shared/business/market-rules.ts';
import { errorMessage } from '../../shared/errors.ts';
import { stableStringify } from '../../shared/sorted-json.ts';
import { recordOf, type PlainRecord } from '../../shared/values.ts';
import { RULE_PACK_SCHEMA_VERSION, type MarketRuleStoreState } from './library-state.ts';
import { readRule } from './rule-records.ts';
import { exactRecord, listOf, normalizeIdentifier, normalizeIso, optionalText, requiredText } from './value-rules.ts';

export const MAX_IMPORT_RULES = 200;
export const MAX_IMPORT_BYTES = 512 * 1024;
export const ALREADY_COMMITTED = '同一规则包已经提交，不能重复导入';

const HEAD_FIELDS = 'schemaVersion packageId label preparedAt sourceReference';

type PackageMeta = ReturnType<typeof readHead>;

export interface MarketRuleImportPlan {
  readonly planVersion: 1;
  readonly preflightId: string;
  readonly preflightedAt: string;
  readonly baseRevision: number;
  readonly valid: boolean;
  readonly packageMeta: PackageMeta;
  /** Those that passed validation. */
  readonly rules: readonly MarketRule[];
  readonly digest: string;
  readonly summary: MarketRuleImportSummary;
  readonly issues: readonly MarketRuleImportIssue[];
  readonly warnings: readonly string[];
  readonly writesPerformed: false;
}

function readHead(given: PlainRecord) {
  if (given.schemaVersion !== RULE_PACK_SCHEMA_VERSION) throw new Error('规则包版本不受支持');
  return {
    schemaVersion: RULE_PACK_SCHEMA_VERSION,
    packageId: normalizeIdentifier(given.packageId, '规则包 ID', 'package'),
    label: requiredText(given.label, '规则包名称', 160),
    preparedAt: normalizeIso(given.preparedAt, '规则包准备时间'),
    sourceReference: optionalText(given.sourceReference, '规则包来源参考', 500),
  };
}

const digestOf = (meta: PackageMeta, rules: readonly MarketRule[]) => sha256Digest(stableStringify({ ...meta, rules }));

export const isCommitted = ({ imports }: MarketRuleStoreState, packageId: string) =>
  imports.some((record) => record.packageId === packageId && record.status === 'committed');

function compactSize(value: unknown): number {
  try {
    return Buffer.byteLength(JSON.stringify(value));
  } catch (cause) {
    throw new Error('规则包必须可序列化为 JSON', { cause });
  }
}

function sortOutRules(entries: readonly unknown[]) {
  const rules: MarketRule[] = [];
  const invalid: MarketRuleImportIssue[] = [];
  for (const [index, entry] of entries.entries()) {
    try {
      rules.push(readRule(entry));
    } catch (error) {
      invalid.push({ code: 'invalid-rule', index, message: errorMessage(error) || '规则无效' });
    }
  }
  return { rules, invalid };
}

function* conflictsOf(rules: readonly MarketRule[], versions: Map<string, number>): Generator<MarketRuleImportIssue> {
  const seen = new Set<string>();
  for (const [index, { id: ruleId, version }] of rules.entries()) {
    if (seen.has(ruleId)) yield { code: 'duplicate-rule-id', index, ruleId, message: '规则包内 ID 重复' };
    seen.add(ruleId);
    const stored = versions.get(ruleId) ?? 0;
    if (version <= stored)
      yield {
        code: 'non-incrementing-version',
        index,
        ruleId,
        message: `导入版本 ${version} 必须高于当前版本 ${stored}`,
      };
  }
}

/** Raises an error for a package that is too large or has a bad head. A bad rule is an issue of the plan. */
export function preflightPackage(
  raw: unknown,
  state: MarketRuleStoreState,
  stamp: Pick<MarketRuleImportPlan, 'preflightId' | 'preflightedAt'>,
): MarketRuleImportPlan {
  if (compactSize(raw) > MAX_IMPORT_BYTES) throw new Error('规则包超过导入大小上限');
  const given = exactRecord(raw, '规则包', `${HEAD_FIELDS} rules`);
  const packageMeta = readHead(given);
  const entries = listOf(given.rules, [1, MAX_IMPORT_RULES], `规则包必须包含 1 到 ${MAX_IMPORT_RULES} 条规则`);
  const { rules, invalid } = sortOutRules(entries);

  const versions = new Map(state.rules.map(({ id, version }) => [id, version]));
  const issues = [...invalid, ...conflictsOf(rules, versions)];
  if (isCommitted(state, packageMeta.packageId))
    issues.push({ code: 'package-already-committed', message: ALREADY_COMMITTED });

  const updates = rules.filter(({ id }) => versions.has(id)).length;
  const byStatus = recordOf(
    ['approved', 'draft', 'disabled'],
    (wanted) => rules.filter(({ status }) => status === wanted).length,
  );
  const warnings = [DISCLAIMER];
  if (byStatus.approved > 0) warnings.push('规则包包含已审批规则；仍需由本地责任人确认审批信息和来源适用性。');
  return {
    planVersion: 1,
    ...stamp,
    baseRevision: state.revision,
    valid: issues.length === 0,
    packageMeta,
    rules,
    digest: digestOf(packageMeta, rules),
    summary: { total: entries.length, normalized: rules.length, ...byStatus, creates: rules.length - updates, updates },
    issues,
    warnings,
    writesPerformed: false,
  };
}

/** Returns the plan with its content read once more, or refuses one that was changed after its preflight. */
export function revalidatePlan(plan: MarketRuleImportPlan): MarketRuleImportPlan {
  const packageMeta = readHead(exactRecord(plan.packageMeta, '规则包', HEAD_FIELDS));
  const rules = listOf(plan.rules, [1, MAX_IMPORT_RULES], '导入计划规则数量不正确').map(readRule);
  if (digestOf(packageMeta, rules) !== plan.digest) throw new Error('导入计划内容已变化，请重新预检');
  return { ...plan, packageMeta, rules };
}
