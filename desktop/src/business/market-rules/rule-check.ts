// Tests one text against the approved rules of its market and language that are valid at that moment.
import {
  DISCLAIMER,
  RISK_LEVELS,
  type MarketRuleCheckResult,
  type MarketRuleMatch,
  type StoredMarketRule,
} from '../../shared/business/market-rules.ts';
import { isPlainRecord } from '../../shared/values.ts';
import { normalizeComparableText, readLanguage, readMarket, readStoredRule } from './rule-records.ts';
import { currentInstant, optionalIso, requiredText, type Clock } from './value-rules.ts';

export const MAX_CHECK_TEXT_CHARS = 8000;

/** What every result of a check says about itself. */
export const NO_ACTION_TAKEN = {
  authorityValidated: false,
  complianceConfirmed: false,
  automaticAction: 'none',
  textModified: false,
  sent: false,
  inputPersisted: false,
} as const;

export interface CheckRequest {
  readonly text: string;
  readonly market: string;
  readonly language: string;
  /** By default, now. */
  readonly at?: string;
}

interface PreparedRule {
  readonly rule: StoredMarketRule;
  readonly terms: readonly string[];
  readonly fromMs: number;
  readonly untilMs: number;
}

/** `json` is kept only for a list that is not frozen, to notice a change. */
const preparedLists = new WeakMap<object, { readonly json?: string; readonly prepared: readonly PreparedRule[] }>();
const idOrder = new Intl.Collator('en');

const highestRiskFirst = (a: StoredMarketRule, b: StoredMarketRule) =>
  RISK_LEVELS.indexOf(b.riskLevel) - RISK_LEVELS.indexOf(a.riskLevel) || idOrder.compare(a.id, b.id);

const prepare = (rule: StoredMarketRule): PreparedRule => ({
  rule,
  terms: rule.terms.map(normalizeComparableText),
  fromMs: rule.validFrom ? Date.parse(rule.validFrom) : -Infinity,
  untilMs: rule.validUntil ? Date.parse(rule.validUntil) : Infinity,
});

/** The approved rules, in the order in which matches are reported. Each list is validated only once. */
function normalizedRulesForCheck(rules: readonly unknown[]): readonly PreparedRule[] {
  const json = Object.isFrozen(rules) ? undefined : JSON.stringify(rules);
  const known = preparedLists.get(rules);
  if (known && known.json === json) return known.prepared;
  const approved = rules.map(readStoredRule).filter(({ status }) => status === 'approved');
  const prepared = approved.sort(highestRiskFirst).map(prepare);
  preparedLists.set(rules, { json, prepared });
  return prepared;
}

function ruleMatches({ rule, terms }: PreparedRule, text: string): boolean {
  if (rule.matchMode === 'equals') return terms.includes(text);
  const occurs = (term: string) => text.includes(term);
  return rule.matchMode === 'contains-all' ? terms.every(occurs) : terms.some(occurs);
}

function matchOf({ rule }: PreparedRule): MarketRuleMatch {
  const { id, version, market, language, category, riskLevel, reason, suggestedAction, provenance, approval } = rule;
  return {
    ruleId: id,
    version,
    market,
    language,
    category,
    riskLevel,
    reason,
    suggestedAction,
    sourceLabel: provenance.sourceLabel,
    sourceReference: provenance.sourceReference,
    approval: approval && { ...approval },
  };
}

function findings(inScope: readonly PreparedRule[], current: readonly PreparedRule[], text: string) {
  if (current.length === 0) {
    const unknownReason = inScope.length === 0 ? 'no-approved-rules' : 'rules-not-current';
    return { outcome: 'unknown', unknownReason, overallRisk: 'unknown', matches: [] } as const;
  }
  const matches = current.filter((rule) => ruleMatches(rule, text)).map(matchOf);
  const [worst] = matches;
  return {
    outcome: worst ? 'flagged' : 'no-match',
    unknownReason: null,
    overallRisk: worst?.riskLevel ?? 'none',
    matches,
  } as const;
}

export function checkRules(
  rules: readonly unknown[],
  request: CheckRequest,
  { now }: { readonly now?: Clock } = {},
): MarketRuleCheckResult {
  if (!Array.isArray(rules)) throw new Error('规则集合必须是数组');
  if (!isPlainRecord(request)) throw new Error('检查参数必须是对象');
  const text = normalizeComparableText(requiredText(request.text, '待检查文本', MAX_CHECK_TEXT_CHARS));
  const market = readMarket(request.market);
  const language = readLanguage(request.language);
  const checkedAt = optionalIso(request.at, '检查时间') ?? currentInstant(now);

  const time = Date.parse(checkedAt);
  const inScope = normalizedRulesForCheck(rules).filter(
    ({ rule }) =>
      (rule.market === market || rule.market === 'global') && (rule.language === language || rule.language === 'und'),
  );
  const current = inScope.filter(({ fromMs, untilMs }) => fromMs <= time && time < untilMs);
  return {
    market,
    language,
    checkedAt,
    disclaimer: DISCLAIMER,
    ...NO_ACTION_TAKEN,
    requiresOperatorDecision: true,
    approvedRuleCount: inScope.length,
    currentRuleCount: current.length,
    expiredRuleCount: inScope.filter(({ untilMs }) => untilMs <= time).length,
    futureRuleCount: inScope.filter(({ fromMs }) => fromMs > time).length,
    ...findings(inScope, current, text),
  };
}
