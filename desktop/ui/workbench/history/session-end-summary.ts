// What the summary tells of a session that the seller has stopped.
import { groupChatItems, type ChatDisplayState, type ChatRecord } from '../chat/chat-grouping.ts';
import type { ListedSentence } from './sentence-rows.ts';

/**
 * The reply counts are numbers of grouped questions, not of comments. Chat that needs no reply has
 * records but no count, so there can be more records than the four counts add up to.
 */
export interface SessionEndSummary {
  readonly durationMinutes: number;
  readonly translationCount: number;
  readonly automaticReplyCount: number;
  readonly spokenReplyCount: number;
  readonly waitingReplyCount: number;
  readonly records: readonly { readonly title: string; readonly detail: string; readonly state: string }[];
}

export interface EndedSessionFacts {
  /** 0 when it is unknown. */
  readonly startedAtEpochMs: number;
  /**
   * Has to come from the same clock as the start time, since only the difference of the two is
   * used.
   */
  readonly nowEpochMs: number;
  /** Both lists hold the oldest first. */
  readonly sentences: readonly ListedSentence[];
  readonly chatItems: readonly ChatRecord[];
}

/**
 * Makes one record for each group of the given state. The number of askers is put before the
 * detail only when there is more than one, and a missing text falls back to the next best one.
 */
function chatRecords(chatItems: readonly ChatRecord[], state: ChatDisplayState, label: string) {
  return groupChatItems(chatItems, state).map(({ representative: first, items }) => {
    const askers = items.length > 1 ? `${items.length} 人问 · ` : '';
    return {
      title: first.translatedText || first.originalText || first.chineseReplyText || '公屏消息',
      detail: askers + (first.detailReason || first.originalText || '本场公屏记录'),
      state: label,
    };
  });
}

export function summariseSession(facts: EndedSessionFacts): SessionEndSummary {
  const { startedAtEpochMs, nowEpochMs, sentences, chatItems } = facts;
  // The map call has made a new array, so reversing it leaves the caller's sentences in their
  // order.
  const translated = sentences
    .map(({ source, translation }) => ({ title: translation, detail: `原话：${source}`, state: '翻译' }))
    .reverse();
  const waiting = chatRecords(chatItems, 'waiting', '未回答');
  const spoken = chatRecords(chatItems, 'spoken', '已口播回应');
  const automatic = chatRecords(chatItems, 'auto-replied', '已自动回复');
  // An unknown start of 0 passes straight through as 0 minutes. Otherwise 29 seconds round to 0
  // and 30 seconds to 1, and an end before the start gives 0. The records put unanswered questions
  // right after the sentences, ahead of the answered ones.
  return {
    durationMinutes: startedAtEpochMs && Math.max(0, Math.round((nowEpochMs - startedAtEpochMs) / 60_000)),
    translationCount: sentences.length,
    automaticReplyCount: automatic.length,
    spokenReplyCount: spoken.length,
    waitingReplyCount: waiting.length,
    records: [...translated, ...waiting, ...spoken, ...automatic, ...chatRecords(chatItems, 'no-reply', '无需回复')],
  };
}

/**
 * Only formats: the numbers come from the summary as they are, and the record count is the length
 * of the list.
 */
export function sessionEndTexts(summary: SessionEndSummary) {
  return {
    title: `本场已结束｜运行 ${summary.durationMinutes} 分钟`,
    counts: [
      `翻译 ${summary.translationCount} 句`,
      `已自动回复 ${summary.automaticReplyCount} 条`,
      `已口播回应 ${summary.spokenReplyCount} 条`,
      `未回答 ${summary.waitingReplyCount} 条`,
    ].join(' · '),
    recordCount: `${summary.records.length} 条记录`,
  };
}
