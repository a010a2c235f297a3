// The verdict and the risk badges for the safety review of one reply preview.
import type { RiskLevel } from '../../../src/shared/business/market-rules.ts';
import type {
  BusinessTranslationAnalysis,
  CheckStatus,
  CodedMessage,
  MarketComplianceSummary,
} from '../../../src/shared/business/translation-analysis.ts';
import type { ReplySafetyReview } from '../../../src/shared/public-chat/public-chat-replies.ts';

export interface RiskBadge {
  readonly key: string;
  readonly text: string;
  readonly hover: string;
  readonly level: RiskLevel;
}

/** The substitute review, which the host sends when its check is unavailable, lacks these parts. */
type Review = ReplySafetyReview &
  Partial<Pick<BusinessTranslationAnalysis, 'negation' | 'marketCompliance' | 'productReference'>>;

/**
 * A status that is not listed here is shown as it came, through the fallback in replyCheckView.
 */
const numericCheckLabels: Readonly<Record<string, string>> = {
  passed: '数字一致',
  review: '数字需人工核对',
  failed: '数字不一致',
};

const VERDICT_TEXTS: Readonly<Record<CheckStatus, string>> = {
  failed: '公屏回复已检查 · 必须人工复核',
  review: '公屏回复已检查 · 存在提醒',
  passed: '公屏回复预览已检查',
};

/**
 * One failing check outweighs any number of reminders: a numeric "review" together with a
 * translation risk of high severity gives "failed". A missing negation check or speech gate adds
 * nothing to the verdict. Neither do the market and product parts, which only produce badges.
 */
function verdictOf({ speechGate, numeric, negation, sourceRisk, translationRisk }: Review): CheckStatus {
  const checks = [numeric.status, negation?.status];
  const risks = [sourceRisk, translationRisk];
  if (speechGate?.blockVoice || checks.includes('failed') || risks.some(({ severity }) => severity === 'high'))
    return 'failed';
  // A flagged risk below high severity ends here as "review".
  return checks.includes('review') || risks.some(({ flagged }) => flagged) ? 'review' : 'passed';
}

/**
 * A negation status of "review" still moves the verdict, but has no badge of its own.
 */
function negationBadges({ negation }: Review): RiskBadge[] {
  if (negation?.status !== 'failed') return [];
  return [{ key: 'negation', text: '肯定/否定不一致', hover: negation.message, level: 'high' }];
}

/**
 * Source reasons come first. With codes A and B from the source and A again from the translation,
 * the result is A with the translation's message, then B. A severity other than high or low
 * becomes medium.
 */
function riskBadges({ sourceRisk, translationRisk }: Review): RiskBadge[] {
  // A map keeps the first position of a code, and its last reason.
  const byCode = new Map([...sourceRisk.reasons, ...translationRisk.reasons].map((reason) => [reason.code, reason]));
  return Array.from(byCode.values(), ({ code, label, message, severity }) => ({
    key: code,
    text: label,
    hover: message,
    level: severity === 'high' || severity === 'low' ? severity : 'medium',
  }));
}

/**
 * An ambiguous product reference keeps its own text whichever list it comes in, while the level is
 * that of the list.
 */
function gateBadges(items: readonly CodedMessage<string>[] | undefined, text: string, level: RiskLevel): RiskBadge[] {
  return (items ?? []).map(({ code, message }) => ({
    key: code,
    text: code === 'product-reference-ambiguous' ? '商品指代待确认' : text,
    hover: message,
    level,
  }));
}

/**
 * No match is kept apart from compliance, and its badge says so. Any outcome besides "unknown" and
 * "no-match" counts as a hit.
 */
function marketBadge({ overallOutcome, overallRisk, disclaimer }: MarketComplianceSummary): RiskBadge {
  if (overallOutcome === 'unknown') {
    const hover = `当前市场或语言没有可确认的已审批规则。${disclaimer}`;
    return { key: 'market-unknown', text: '市场规则未确认', hover, level: 'medium' };
  }
  if (overallOutcome === 'no-match')
    return { key: 'market-no-match', text: '规则未命中≠合规', hover: disclaimer, level: 'low' };
  // A hit is never drawn below medium: an overall risk of "low" appears in the text, but the badge
  // has the medium level.
  const level = overallRisk === 'high' ? 'high' : 'medium';
  return { key: 'market-flagged', text: `市场规则命中 · ${overallRisk}`, hover: disclaimer, level };
}

function productBadges({ productReference }: Review): RiskBadge[] {
  if (productReference?.status !== 'resolved') return [];
  const text = `商品已确认：${productReference.resolvedProductName}`;
  const hover = '只用于当前商品的已审批术语与指代判断，不会自动改写译文。';
  return [{ key: 'product-resolved', text, hover, level: 'low' }];
}

export function replyCheckView(review: Review) {
  const { speechGate, numeric, marketCompliance } = review;
  const verdict = verdictOf(review);
  // The order matters for more than display, since the first badge with a key wins below. A code
  // found in both the gate's reasons and its warnings is therefore shown once, at the high level.
  const badges = [
    ...negationBadges(review),
    ...riskBadges(review),
    ...gateBadges(speechGate?.reasons, '发送前人工复核', 'high'),
    ...gateBadges(speechGate?.warnings, '人工复核提醒', 'medium'),
    ...(marketCompliance ? [marketBadge(marketCompliance)] : []),
    ...productBadges(review),
  ];
  // A blocked voice replaces only the verdict's text, as verdictOf has already made the verdict
  // "failed".
  return {
    verdict,
    verdictText: speechGate?.blockVoice ? '公屏回复预览存在明确风险' : VERDICT_TEXTS[verdict],
    numericStatus: numeric.status,
    numericText: numericCheckLabels[numeric.status] ?? numeric.status,
    badges: badges.filter(({ key }, index) => badges.findIndex((badge) => badge.key === key) === index),
  };
}
