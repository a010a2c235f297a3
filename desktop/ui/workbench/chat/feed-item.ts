// One entry of the chat's feed, and what each event of the host makes of it.
import type {
  LanguageConfidence,
  PublicChatEvent,
  ReplyDetail,
  TranslationDetail,
} from '../../../src/shared/public-chat/public-chat-events.ts';
import type { ChatRecord } from './chat-grouping.ts';

export interface PublicChatFeedItem extends ChatRecord {
  /** "reply" is a reply or a notice of the system that has no comment in the feed. */
  readonly kind: 'chat' | 'reply';
  readonly at: string;
  readonly nickname: string;
  readonly translationState: 'translating' | 'translated' | 'failed';
  /** Why a comment has no translation. Empty unless its translation failed. */
  readonly translationError: string;
  readonly detectedLanguage: string;
  readonly detectedLanguageLabel: string;
  readonly languageConfidence: LanguageConfidence;
  readonly categoryId: string;
  readonly replyError: string;
}

const BLANK = {
  nickname: '',
  translatedText: '',
  translationError: '',
  detectedLanguage: '',
  detectedLanguageLabel: '',
  languageConfidence: 'unknown',
  categoryId: '',
  chineseReplyText: '',
  replyError: '',
  detailReason: '',
} as const;

const SENT_IN_WRITING = '已发送文字回复';

const replyErrorOf = (reply: ReplyDetail) => (reply.delivered ? '' : reply.error || '未收到送达确认');

export function chatRecordOf(item: PublicChatFeedItem): ChatRecord {
  const { id, state, originalText, translatedText, chineseReplyText, detailReason } = item;
  return { id, state, originalText, translatedText, chineseReplyText, detailReason };
}

/** For a late event about an item that has left the list. The fields that only a card shows are blank. */
export function unlistedItem(record: ChatRecord): PublicChatFeedItem {
  return { ...BLANK, kind: 'chat', at: '', translationState: 'translated', ...record };
}

export function commentItem({ at, detail }: PublicChatEvent<'chat'>): PublicChatFeedItem {
  return {
    ...BLANK,
    kind: 'chat',
    id: detail.id || `chat-${at}`,
    at,
    nickname: detail.nickname || '观众',
    originalText: detail.text,
    translationState: 'translating',
    detectedLanguage: detail.detectedLanguage,
    detectedLanguageLabel: detail.detectedLanguageLabel,
    languageConfidence: detail.languageConfidence,
    categoryId: detail.categoryId,
    state: detail.outcome === 'matched' ? 'matched' : 'waiting',
    ...(detail.ofSeller && { state: 'no-reply', detailReason: '主播自己的评论，不是观众问题' }),
  };
}

/** For a reply whose comment the feed does not know. */
export function replyItem({ at, detail: reply }: PublicChatEvent<'reply'>): PublicChatFeedItem {
  return {
    ...BLANK,
    kind: 'reply',
    id: (reply.mode === 'manual' && reply.previewId) || `reply-${reply.sourceMessageId || at}-${at}`,
    at,
    nickname: reply.nickname,
    originalText: reply.replyText || replyErrorOf(reply),
    translatedText: reply.replyText,
    translationState: reply.delivered ? 'translated' : 'failed',
    detectedLanguage: reply.targetLanguage,
    detectedLanguageLabel: reply.targetLanguageLabel,
    languageConfidence: 'high',
    state: reply.delivered && reply.mode === 'automatic' ? 'auto-replied' : 'no-reply',
    chineseReplyText: reply.chineseReplyText,
    replyError: replyErrorOf(reply),
    detailReason: reply.delivered ? SENT_IN_WRITING : '发送失败记录；原问题已不在待回复清单',
  };
}

export function startupErrorItem({ at, detail }: PublicChatEvent<'startup-error'>): PublicChatFeedItem {
  return {
    ...BLANK,
    kind: 'reply',
    id: `startup-${at}`,
    at,
    originalText: detail.error || '公屏双向翻译启动失败',
    translationState: 'failed',
    state: 'no-reply',
    detailReason: '系统提示，不是观众问题',
  };
}

export function withTranslation(item: PublicChatFeedItem, translation: TranslationDetail): PublicChatFeedItem {
  return {
    ...item,
    translationState: translation.translationState,
    translatedText: translation.translatedText,
    translationError: translation.translationState === 'failed' ? translation.error || '请查看原文' : '',
    detectedLanguage: translation.detectedLanguage || item.detectedLanguage,
    detectedLanguageLabel: translation.detectedLanguageLabel || item.detectedLanguageLabel,
    languageConfidence: translation.languageConfidence,
  };
}

/** A failed reply returns its question to the waiting list. One that was answered aloud keeps its state. */
export function withReply(item: PublicChatFeedItem, reply: ReplyDetail): PublicChatFeedItem {
  const spoken = item.state === 'spoken';
  const tried = {
    ...item,
    chineseReplyText: reply.chineseReplyText || item.chineseReplyText,
    replyError: replyErrorOf(reply),
  };
  if (!reply.delivered) return spoken ? tried : { ...tried, state: 'failed' };
  if (reply.mode === 'manual')
    return { ...tried, state: spoken ? 'spoken' : 'no-reply', detailReason: SENT_IN_WRITING };
  return spoken
    ? { ...tried, detailReason: '主播已口播回应，同时自动回复也已送达' }
    : { ...tried, state: 'auto-replied' };
}

/** The seller may have answered aloud while the automatic reply was being prepared: that answer stands. */
export function withoutAutomaticReply(item: PublicChatFeedItem): PublicChatFeedItem {
  return item.state === 'matched' ? { ...item, state: 'waiting' } : item;
}
