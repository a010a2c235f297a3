// The texts of one question's card. An empty text is a line that the card does not have.
import type { ChatGroup } from './chat-feed.ts';
import { chatDisplayState, type ChatDisplayState } from './chat-grouping.ts';
import type { PublicChatFeedItem } from './feed-item.ts';

const STATE_NAMES: Readonly<Record<ChatDisplayState, string>> = {
  waiting: '待回复',
  spoken: '已口播回应',
  'auto-replied': '已自动回复',
  'no-reply': '无需回复',
};

/** Made once: `toLocaleTimeString` would build a formatter for every card of every draw. */
const TIME_OF_DAY = new Intl.DateTimeFormat('zh-CN', { timeStyle: 'medium', hourCycle: 'h23' });

export type ChatCardView = ReturnType<typeof chatCardView>;

function sourceLine(item: PublicChatFeedItem): string {
  if (item.kind === 'reply') return `中文：${item.chineseReplyText || '—'}`;
  // Once translated, the title carries the translation, so this line is labelled as the original.
  // Before that it names the viewer.
  return `${item.translationState === 'translated' ? '原文' : item.nickname}：${item.originalText}`;
}

/**
 * For a reply, either a reply error or a failed translation means undelivered. For a comment, the
 * empty result after a finished translation means that there is no progress line.
 */
function progressLine({ kind, translationState, replyError, originalText, translationError }: PublicChatFeedItem) {
  const failed = translationState === 'failed';
  if (kind === 'reply') return `${replyError || failed ? '未送达' : '发出'}：${originalText}`;
  if (failed) return `翻译失败：${translationError}`;
  return translationState === 'translating' ? '中文：正在翻译…' : '';
}

function metaLine({ nickname, detectedLanguageLabel, at }: PublicChatFeedItem): string {
  const time = Date.parse(at);
  // An unreadable date must not reach the formatter, because format throws a RangeError for NaN.
  // Empty parts, such as an unknown language, are dropped with their separator.
  const parts = [nickname || '公屏回复', detectedLanguageLabel, Number.isNaN(time) ? '本场' : TIME_OF_DAY.format(time)];
  return parts.filter(Boolean).join(' · ');
}

/**
 * The first case that holds wins: a selected question whose earlier reply failed shows as being
 * answered, and its failure stays readable in the failure line.
 */
function badgeOf(item: PublicChatFeedItem, selected: boolean, undelivered: boolean) {
  if (selected) return { state: 'selected', text: '正在回答' };
  if (undelivered) return { state: 'error', text: '发送失败' };
  if (item.state === 'matched') return { state: 'matched', text: '自动回复中' };
  const state = chatDisplayState(item);
  return { state, text: STATE_NAMES[state] };
}

/**
 * State, question and most lines come from the group's representative, while selection and failure
 * look at every item. Three viewers asking the waiting question 多少钱 give the title "待回复｜多少钱｜3 人问".
 */
export function chatCardView({ key, representative: newest, items }: ChatGroup, selectedId?: string) {
  const state = chatDisplayState(newest);
  const several = items.length > 1;
  const selected = items.some(({ id }) => id === selectedId);
  // The failed item need not be the representative, so the failure line names its viewer when
  // several asked.
  const undelivered = items.find(({ replyError }) => replyError);
  // Uses || so that an empty string also falls through to the next text.
  const question = newest.translatedText || newest.originalText || newest.chineseReplyText || '公屏消息';
  return {
    // With the state, because a card of another view is another element.
    key: `${state}:${key}`,
    state,
    messageId: newest.id,
    selected,
    badge: badgeOf(newest, selected, undelivered !== undefined),
    lines: {
      title: `${STATE_NAMES[state]}｜${question}${several ? `｜${items.length} 人问` : ''}`,
      source: sourceLine(newest),
      progress: progressLine(newest),
      failure: undelivered
        ? `发送失败 · 未确认送达${several ? `（${undelivered.nickname || '观众'}）` : ''}：${undelivered.replyError}`
        : '',
      meta: metaLine(newest),
      reason: state === 'no-reply' ? `原因：${newest.detailReason || '这条消息不需要主播再次口播'}` : '',
    },
  };
}
