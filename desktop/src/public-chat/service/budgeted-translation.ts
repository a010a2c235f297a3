// Every translation of a run is charged to its budget first. The session metrics read the two records written here.
import type { TranslationRefusal } from '../../shared/public-chat/public-chat-status.ts';
import type { BudgetRequest } from '../rules/translation-guard.ts';
import type { PublicChatTranslation } from '../translation/public-chat-translation.ts';
import type { RoomScope } from './room-scope.ts';

const REFUSAL_TEXTS: Record<TranslationRefusal, string> = {
  'incoming-minute-limit': '本分钟弹幕翻译请求已到上限，本条降级为只显示原文',
  'session-request-limit': '本场弹幕翻译请求已到上限，本条降级为只显示原文',
  'session-budget-limit': '本场弹幕翻译预算已到上限，本条降级为只显示原文',
};

/**
 * The code lets a caller tell a spent budget from a failed translation: an automatic reply is then
 * skipped and its turn given back, with this text as the error.
 */
export class BudgetRefusal extends Error {
  readonly code: TranslationRefusal;

  constructor(code: TranslationRefusal) {
    super(REFUSAL_TEXTS[code]);
    this.code = code;
  }
}

export async function translateWithBudget(
  { ports, figures, translationGuard, signal }: RoomScope,
  request: BudgetRequest,
): Promise<PublicChatTranslation> {
  // Comes before the reservation, so that a run that has ended is not charged.
  signal.throwIfAborted();
  const { direction, ...translation } = request;
  const reservation = translationGuard.reserve(request);
  // Read after reserving, so the logged usage already includes this request if it was allowed.
  const {
    sessionRequestCount: requestCount,
    sessionRequestLimit: requestLimit,
    budgetUnitsUsed,
    budgetUnitsLimit,
    evidenceClass,
  } = translationGuard.snapshot();
  const usage = { requestCount, requestLimit, budgetUnitsUsed, budgetUnitsLimit, evidenceClass };
  if (!reservation.allowed) {
    const { reason } = reservation;
    figures.count('throttledCount');
    ports.logger('public_chat.translation_budget_degraded', { direction, reason, ...usage, automaticRetry: false });
    throw new BudgetRefusal(reason);
  }
  // A same-language request leaves no budget record, yet it still goes to the translator below.
  if (reservation.providerCallExpected)
    ports.logger('public_chat.translation_budget_reserved', {
      direction,
      budgetUnits: reservation.budgetUnits,
      ...usage,
    });
  return ports.translator.translate({ ...translation, signal });
}

/**
 * Prepared replies are in Chinese, so the source is fixed. For a viewer whose language is "zh" the
 * guard therefore charges nothing.
 */
export const translateReply = (scope: RoomScope, text: string, targetLanguage: string) =>
  translateWithBudget(scope, { direction: 'outgoing', text, sourceLanguage: 'zh', targetLanguage });
