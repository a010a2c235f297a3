// The business assistant: the comments of the running session, and the checks that need no state. It stores and sends nothing.
import { isCount, isPlainRecord, numberOf } from '../../shared/values.ts';
import { buildBusinessTranslationAnalysis } from '../checks/base-analysis.ts';
import { checkNegationConsistency } from '../checks/negation.ts';
import { scanBusinessRisk } from '../checks/risk-scan.ts';
import { checkNumericConsistency } from '../numbers/numeric-consistency.ts';
import { createCommentWindow, type ChatComment, type CommentWindowOptions } from './comment-window.ts';
import { getMarketToneHint } from './market-tones.ts';
import { suggestApprovedReply } from './reply-suggestions.ts';

/**
 * Ten minutes in milliseconds, 600,000.
 */
export const DEFAULT_WINDOW_MS = 10 * 60_000;
export const DEFAULT_HIGH_FREQUENCY_THRESHOLD = 3;
const DEFAULT_SAMPLE_LIMIT = 3;

/**
 * Only undefined selects the fallback. Every other value is converted and must then be a count
 * above zero, so an explicit 0 raises an error instead of quietly meaning the default.
 */
function positiveInteger(value: unknown, fallback: number, label: string): number {
  const number = value === undefined ? fallback : numberOf(value);
  if (!isCount(number) || number === 0) throw new Error(`${label}必须是大于 0 的整数`);
  return number;
}

function readOptions(options: Partial<CommentWindowOptions>): CommentWindowOptions {
  if (!isPlainRecord(options)) throw new Error('直播业务助手配置必须是对象');
  const { now = Date.now, windowMs, highFrequencyThreshold, sampleLimit } = options;
  if (typeof now !== 'function') throw new Error('当前时间来源必须是函数');
  return {
    now,
    windowMs: positiveInteger(windowMs, DEFAULT_WINDOW_MS, '滚动窗口'),
    highFrequencyThreshold: positiveInteger(highFrequencyThreshold, DEFAULT_HIGH_FREQUENCY_THRESHOLD, '高频门槛'),
    sampleLimit: positiveInteger(sampleLimit, DEFAULT_SAMPLE_LIMIT, '样本保留数量'),
  };
}

/**
 * The options are checked once, here. The window, every later reset and the two exposed limits all
 * use that same checked set.
 */
export function createBusinessAssistant(given: Partial<CommentWindowOptions> = {}) {
  const options = readOptions(given);
  let comments = createCommentWindow(options);
  return Object.freeze({
    windowMs: options.windowMs,
    highFrequencyThreshold: options.highFrequencyThreshold,
    // These wrappers look up `comments` on each call. Handing out the window's own methods would
    // tie callers to the first window, and they would go on filling it after a reset.
    ingestComment: (comment: ChatComment) => comments.ingestComment(comment),
    getHighFrequencyQuestions: () => comments.snapshot().highFrequencyQuestions,
    snapshot: () => comments.snapshot(),
    // Replacing the window drops its groups, its known message ids and the session count together.
    // A message id accepted before the reset is therefore accepted again after it.
    reset(): void {
      comments = createCommentWindow(options);
    },
    suggestReply: suggestApprovedReply,
    scanRisk: scanBusinessRisk,
    getMarketToneHint,
    checkNumericConsistency,
    checkNegationConsistency,
    analyzeTranslation: buildBusinessTranslationAnalysis,
  });
}

export type BusinessAssistant = ReturnType<typeof createBusinessAssistant>;
