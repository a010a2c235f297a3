// A market rule, read strictly. The fields are checked in a fixed order, because the first refusal is the one shown.
import {
  MATCH_MODES,
  RISK_LEVELS,
  RULE_STATUSES,
  SOURCE_TYPES,
  type MarketRule,
  type RuleApproval,
  type RuleProvenance,
  type StoredMarketRule,
} from '../../shared/business/market-rules.ts';
import { numberOf } from '../../shared/values.ts';
import {
  choiceOf,
  exactRecord,
  listOf,
  normalizeIdentifier,
  normalizeIso,
  optionalIso,
  optionalText,
  requiredText,
} from './value-rules.ts';

const MAX_TERMS_PER_RULE = 12;
const MAX_TERM_CHARS = 120;
const MAX_VERSION = 1_000_000;

const RULE_FIELDS =
  'id market language version status category matchMode terms riskLevel reason suggestedAction ' +
  'validFrom validUntil provenance approval';

/**
 * The form in which trigger terms and the text under test are compared. `requiredText` has folded both already, but keeps
 * "1º", which sellers also write as "1o".
 */
export const normalizeComparableText = (folded: string) => folded.normalize('NFKC').toLowerCase();

export const readRuleId = (value: unknown) => normalizeIdentifier(value, '规则 ID', 'rule');
export const readMarket = (value: unknown) => normalizeIdentifier(value, '市场', 'name');
export const readLanguage = (value: unknown) => normalizeIdentifier(value, '语言', 'language');
export const readRuleStatus = (value: unknown) => choiceOf(value, '规则状态', 20, RULE_STATUSES);

function normalizeVersion(value: unknown): number {
  const version = numberOf(value);
  if (!Number.isInteger(version) || version < 1 || version > MAX_VERSION)
    throw new Error(`规则版本必须是 1 到 ${MAX_VERSION} 的整数`);
  return version;
}

function readTerms(value: unknown): string[] {
  const given = listOf(value, [1, MAX_TERMS_PER_RULE], `规则触发词必须包含 1 到 ${MAX_TERMS_PER_RULE} 项`);
  const terms = given.map((term, index) => requiredText(term, `第 ${index + 1} 个触发词`, MAX_TERM_CHARS));
  if (new Set(terms.map(normalizeComparableText)).size < terms.length) throw new Error('规则触发词不能重复');
  return terms;
}

function readProvenance(value: unknown): RuleProvenance {
  const given = exactRecord(value, '规则来源', 'sourceType sourceLabel sourceReference testOnly');
  const provenance = {
    sourceType: choiceOf(given.sourceType, '规则来源类型', 40, SOURCE_TYPES),
    sourceLabel: requiredText(given.sourceLabel, '规则来源名称', 160),
    sourceReference: optionalText(given.sourceReference, '规则来源参考', 500),
    testOnly: given.testOnly === true,
  };
  if (provenance.sourceType === 'test-fixture' && !provenance.testOnly)
    throw new Error('测试夹具来源必须明确标记 testOnly=true');
  return provenance;
}

export function readApproval(value: unknown): RuleApproval {
  const given = exactRecord(value, '审批信息', 'reviewer approvedAt reviewReference');
  return {
    reviewer: requiredText(given.reviewer, '审批人', 120),
    approvedAt: normalizeIso(given.approvedAt, '审批时间'),
    reviewReference: optionalText(given.reviewReference, '审批依据', 500),
  };
}

export function readRule(value: unknown): MarketRule {
  const given = exactRecord(value, '规则', RULE_FIELDS);
  const id = readRuleId(given.id);
  const status = readRuleStatus(given.status);
  const matchMode = choiceOf(given.matchMode, '匹配方式', 30, MATCH_MODES);
  const riskLevel = choiceOf(given.riskLevel, '风险等级', 20, RISK_LEVELS);
  const category = normalizeIdentifier(given.category, '规则分类', 'name');
  const validFrom = optionalIso(given.validFrom, '规则生效时间');
  const validUntil = optionalIso(given.validUntil, '规则失效时间');
  if (validFrom && validUntil && Date.parse(validUntil) <= Date.parse(validFrom))
    throw new Error('规则失效时间必须晚于生效时间');
  const provenance = readProvenance(given.provenance);
  if (status === 'approved' && provenance.testOnly) throw new Error('测试夹具或 testOnly 规则不能设置为已审批');

  const hasApproval = status === 'approved' || (given.approval !== undefined && given.approval !== null);
  return {
    id,
    market: readMarket(given.market),
    language: readLanguage(given.language),
    version: normalizeVersion(given.version),
    status,
    category,
    matchMode,
    terms: readTerms(given.terms),
    riskLevel,
    reason: requiredText(given.reason, '风险原因', 500),
    suggestedAction: requiredText(given.suggestedAction, '建议动作', 500),
    validFrom,
    validUntil,
    provenance,
    approval: hasApproval ? readApproval(given.approval) : null,
  };
}

/** One of these that is frozen needs no second reading. For a full library that would stall a running session. */
const storedRules = new WeakSet<object>();

export function readStoredRule(value: unknown): StoredMarketRule {
  if (storedRules.has(value as object) && Object.isFrozen(value)) return value as StoredMarketRule;
  const { createdAt, updatedAt, ...rule } = exactRecord(value, '已保存规则', `${RULE_FIELDS} createdAt updatedAt`);
  const stored = {
    ...readRule(rule),
    createdAt: normalizeIso(createdAt, '规则创建时间'),
    updatedAt: normalizeIso(updatedAt, '规则更新时间'),
  };
  storedRules.add(stored);
  return stored;
}
