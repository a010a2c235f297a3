// Decides from the business assistant's analysis whether the seller must confirm a manual reply.
import type { BusinessTranslationAnalysis } from '../../shared/business/translation-analysis.ts';
import type { ReplySafetyReview } from '../../shared/public-chat/public-chat-replies.ts';

export type ReplyReviewer = (
  sourceText: string,
  translatedText: string,
  options: { readonly targetLanguage: string },
) => BusinessTranslationAnalysis;

const NOT_REVIEWED = {
  'reviewer-unavailable': {
    message: '业务安全检查不可用',
    label: '安全检查不可用',
    summary: '业务安全检查不可用，已转人工确认。',
  },
  'reviewer-failed': {
    message: '业务安全检查失败',
    label: '安全检查失败',
    summary: '业务安全检查失败，已转人工确认。',
  },
};

function substituteReview(code: keyof typeof NOT_REVIEWED): ReplySafetyReview {
  const { message, label, summary } = NOT_REVIEWED[code];
  return {
    numeric: { status: 'review', reasons: [{ code, message }], message },
    sourceRisk: {
      flagged: true,
      severity: 'high',
      reasons: [{ code, label, severity: 'high', message: '必须转人工', matches: [] }],
      autoSend: false,
    },
    translationRisk: { flagged: false, severity: 'none', reasons: [], autoSend: false },
    automaticBlockApplied: false,
    evidenceClass: 'runtime-assistance-only',
    requiresSafetyConfirmation: true,
    automaticSendAllowed: false,
    message: summary,
  };
}

function isRisky({ numeric, sourceRisk, translationRisk, speechGate }: BusinessTranslationAnalysis): boolean {
  return (
    numeric.status === 'failed' ||
    numeric.reasons.some(({ code }) => code !== 'no-verifiable-number') ||
    sourceRisk.flagged ||
    translationRisk.flagged ||
    speechGate.blockVoice
  );
}

export function reviewReplySafety(
  reviewer: ReplyReviewer | undefined,
  ...reply: Parameters<ReplyReviewer>
): ReplySafetyReview {
  if (!reviewer) return substituteReview('reviewer-unavailable');
  try {
    const analysis = reviewer(...reply);
    const risky = isRisky(analysis);
    const message = risky ? '检测到数字或业务风险，必须由主播人工复核。' : '本地规则未发现需要拦截的数字或业务风险。';
    return { ...analysis, requiresSafetyConfirmation: risky, automaticSendAllowed: !risky, message };
  } catch {
    // The seller reads that the check failed, and judges the reply without it.
    return substituteReview('reviewer-failed');
  }
}
