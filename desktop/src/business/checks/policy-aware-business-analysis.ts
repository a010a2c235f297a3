// Adds the approved market rules to the checks of a source and its translation, and builds the gate anew.
import { DISCLAIMER } from '../../shared/business/market-rules.ts';
import type {
  MarketComplianceSummary,
  MarketScopeCheck,
  MarketScopeMatch,
  PolicyAwareAnalysis,
  TextScope,
} from '../../shared/business/translation-analysis.ts';
import { asRecord, isPlainRecord } from '../../shared/values.ts';
import { optionalText, requiredText } from '../assistant/text-rules.ts';
import { MAX_CHECK_TEXT_CHARS, NO_ACTION_TAKEN } from '../market-rules/rule-check.ts';
import { buildBusinessTranslationAnalysis } from './base-analysis.ts';
import { composeGate, gated, SCOPE_WORDS, type GateItems, type GateLayer } from './gate.ts';
import { checkScope, type RuleChecker } from './market-scope.ts';
import { highestRisk } from './risk-scan.ts';

export const POLICY_ANALYSIS_VERSION = 1;

/**
 * The texts and options are unknown because they are checked at run time in
 * buildPolicyAwareBusinessAnalysis, before a rule or a check sees them.
 */
interface PolicyAnalysisInput {
  readonly ruleStore: RuleChecker;
  readonly sourceText: unknown;
  readonly translatedText: unknown;
  readonly market: unknown;
  readonly targetLanguage: unknown;
  readonly sourceLanguage?: unknown;
  readonly checkedAt?: unknown;
}

/**
 * composeGate picks the message by the final status, so these texts replace the one that the base
 * gate carried.
 */
const LAYER: GateLayer = {
  decisionSource: 'local-business-and-approved-market-rules',
  messages: {
    blocked: '本地业务或市场规则已在同传输出后记录风险；请人工复核，公屏自动发送将受限。',
    review: '存在输出后业务或市场规则提示；同传照常输出。',
    passed: '本地规则未发现需要提示的项目；同传照常输出。',
  },
};

/**
 * There is no word for "high", because matchEffect looks here only after ruling that level out.
 */
const RISK_WORDS = { low: '低', medium: '中' };

/**
 * Each match yields exactly one item. Low and medium risks warn, a high risk without a recorded
 * approval also warns, and only a high risk with one gives a reason, which blocks.
 */
function matchEffect(scope: TextScope, { ruleId, version, riskLevel, approval }: MarketScopeMatch): GateItems {
  const side = SCOPE_WORDS[scope];
  const rule = { scope, ruleId, ruleVersion: version };
  if (riskLevel !== 'high') {
    const message = `${side}命中${RISK_WORDS[riskLevel]}风险市场规则，仅提示人工复核。`;
    return { warnings: [{ code: 'market-compliance-warning', ...rule, riskLevel, message }] };
  }
  if (!approval.recorded) {
    const message = `${side}返回高风险规则，但缺少可验证审批记录，本层不自动阻断。`;
    return { warnings: [{ code: 'market-rule-approval-unverified', ...rule, riskLevel, message }] };
  }
  const message = `${side}命中已审批的高风险市场规则，已阻止本地发声。`;
  return { reasons: [{ code: 'high-risk-approved-market-rule', ...rule, message }] };
}

/**
 * "No-match" comes with an empty list and so adds nothing to the gate. "Unknown" has an empty list
 * too, and needs its own warning to differ from it.
 */
function collectMarketGateEffects({ scope, outcome, unknownReason, matches }: MarketScopeCheck): GateItems[] {
  if (outcome !== 'unknown') return matches.map((match) => matchEffect(scope, match));
  const message = `${SCOPE_WORDS[scope]}没有可确认的当前市场规则，仅提示人工复核。`;
  return [{ warnings: [{ code: 'market-compliance-unknown', scope, unknownReason, message }] }];
}

function summarizeMarketCompliance(source: MarketScopeCheck, translation: MarketScopeCheck): MarketComplianceSummary {
  const scopesWith = (wanted: MarketScopeCheck['outcome']) =>
    [source, translation].filter(({ outcome }) => outcome === wanted).map(({ scope }) => scope);
  // "Flagged" outranks "unknown". If the source is unknown and the translation has a medium match,
  // the outcome is flagged with medium risk, and the source is still listed among the unknown
  // scopes.
  const overallOutcome =
    (['flagged', 'unknown'] as const).find((outcome) => scopesWith(outcome).length > 0) ?? 'no-match';
  const levels = [...source.matches, ...translation.matches].map(({ riskLevel }) => riskLevel);
  return {
    overallOutcome,
    overallRisk: overallOutcome === 'unknown' ? 'unknown' : highestRisk(levels),
    source,
    translation,
    unknownScopes: scopesWith('unknown'),
    noMatchScopes: scopesWith('no-match'),
    ...NO_ACTION_TAKEN,
    cloudCalls: 0,
    disclaimer: DISCLAIMER,
  };
}

export function buildPolicyAwareBusinessAnalysis(input: PolicyAnalysisInput): PolicyAwareAnalysis {
  // The declared type does not hold at run time, so the shape is tested before any field is read.
  if (!isPlainRecord(input)) throw new Error('组合判定参数必须是对象');
  const { ruleStore } = input;
  if (typeof asRecord(ruleStore).check !== 'function') throw new Error('ruleStore 必须提供 check 方法');
  const sourceText = requiredText(input.sourceText, '源文', MAX_CHECK_TEXT_CHARS);
  const translatedText = requiredText(input.translatedText, '译文', MAX_CHECK_TEXT_CHARS);
  const market = requiredText(input.market, '市场', 40).toLowerCase();
  const targetLanguage = requiredText(input.targetLanguage, '目标语言', 40).toLowerCase();
  // Only null and undefined stand for Chinese here. An empty text is not replaced and goes to
  // requiredText as it is.
  const sourceLanguage = requiredText(input.sourceLanguage ?? 'zh', '源语言', 40).toLowerCase();
  // An empty time becomes undefined, so both library requests carry either a real text or no time
  // at all.
  const at = optionalText(input.checkedAt, '检查时间', 80) || undefined;

  const base = buildBusinessTranslationAnalysis(sourceText, translatedText, { targetLanguage });
  // Both scopes are asked with the same market and time, and each with its own language. A failure
  // in one becomes "unknown" for that scope alone and leaves the other's findings intact.
  const source = checkScope(ruleStore, 'source', { text: sourceText, market, language: sourceLanguage, at });
  const translation = checkScope(ruleStore, 'translation', {
    text: translatedText,
    market,
    language: targetLanguage,
    at,
  });
  // The order of the spreads matters: the new gate and its block flag must follow the base to
  // replace its own. The base gate's reasons and warnings go in as the first items, while its
  // status is worked out again. A base with one warning and status "review" becomes "blocked" once
  // an approved high-risk match joins it.
  return {
    ...base,
    ...gated(composeGate([base.speechGate, ...[source, translation].flatMap(collectMarketGateEffects)], LAYER)),
    policyAnalysisVersion: POLICY_ANALYSIS_VERSION,
    marketCompliance: summarizeMarketCompliance(source, translation),
    cloudCalls: 0,
    rewriteApplied: false,
    textModified: false,
    sent: false,
    inputPersisted: false,
    complianceConfirmed: false,
  };
}
