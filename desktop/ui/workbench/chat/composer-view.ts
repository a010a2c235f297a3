// What the composer of a manual reply shows, and which of its controls may be used.
import type { PublicChatReplyPreview } from '../../../src/shared/public-chat/public-chat-replies.ts';
import type { PublicChatAnswerId, PublicChatSettings } from '../../../src/shared/public-chat/public-chat-settings.ts';
import type { PublicChatStatus } from '../../../src/shared/public-chat/public-chat-status.ts';
import type { PublicChatFeedItem } from './feed-item.ts';

/**
 * The order here is the order of the buttons, since composerView maps and filters the list without
 * sorting it.
 */
const QUICK_REPLY_LABELS: readonly (readonly [PublicChatAnswerId, string])[] = [
  ['order', '如何下单'],
  ['shipping', '发货配送'],
  ['size', '规格尺码'],
  ['stock', '库存'],
  ['price', '价格'],
  ['origin', '产地'],
  ['product', '产品名称'],
  ['model', '产品型号'],
  ['color', '颜色'],
  ['material', '材质'],
  ['function', '功能'],
  ['use', '用途'],
  ['packaging', '包装'],
];

/** The preview box holds a note, a failure, or a translation that can be sent. */
export type PreviewBox =
  | { readonly state: 'note' | 'error'; readonly text: string }
  | { readonly state: 'ready' | 'sending'; readonly preview: PublicChatReplyPreview };

/**
 * These three facts decide whether a translation that comes back late still fits what is on the
 * screen.
 */
export interface Draft {
  readonly message: Pick<
    PublicChatFeedItem,
    'id' | 'nickname' | 'originalText' | 'translatedText' | 'categoryId'
  > | null;
  /** Trimmed. */
  readonly chineseText: string;
  /**
   * Empty when no language is chosen, which keeps the translate button disabled.
   */
  readonly targetLanguage: string;
}

export interface ComposerFacts extends Draft {
  /** How many viewers wait with the same question. */
  readonly askers: number;
  readonly box: PreviewBox;
  readonly reviewTicked: boolean;
  /**
   * Null before the first status. The composer then treats the chat as not running.
   */
  readonly chat: Pick<PublicChatStatus, 'running' | 'connectionState'> | null;
  readonly answers: PublicChatSettings['answers'] | undefined;
}

export type QuickReply = ReturnType<typeof composerView>['quickReplies'][number];

/**
 * Questions are compared by id, because the feed replaces an item by a new object when its
 * translation or reply arrives. Two drafts without a question count as equal in that part.
 */
export function isSameDraft(one: Draft, other: Draft): boolean {
  return (
    one.message?.id === other.message?.id &&
    one.chineseText === other.chineseText &&
    one.targetLanguage === other.targetLanguage
  );
}

function previewTexts(box: PreviewBox) {
  if ('text' in box)
    return {
      preview: box.text,
      language: '尚未生成发送预览',
      safetyTitle: '等待翻译预览后检查',
      safetyDetail: '有价格、数字、库存、履约、功效承诺或导流风险时，必须人工勾选复核。',
    };
  // "ready" and "sending" both carry the preview, so the translation stays readable during the
  // send and just the language line changes.
  const { translatedText, targetLanguageLabel, safety } = box.preview;
  return {
    preview: translatedText,
    language:
      box.state === 'sending' ? '正在等待公屏送达确认…' : `将以${targetLanguageLabel}发送 · 发送前请检查含义和数字`,
    safetyTitle: safety.requiresSafetyConfirmation ? '检测到风险，必须人工复核' : '本地规则未发现需要拦截的风险',
    safetyDetail: safety.message,
  };
}

/**
 * Falls back to the original text while the translation is empty. With 3 askers "（3 人问）" is added;
 * with 0 or 1 nothing is.
 */
function selectedText({ message, askers }: ComposerFacts): string {
  if (!message) return '未选择；可从清单中点选一条';
  return `${message.nickname}：${message.translatedText || message.originalText}${askers > 1 ? `（${askers} 人问）` : ''}`;
}

/**
 * Works from the facts alone and keeps nothing between calls. A quick reply without a saved answer
 * is left out; one with an answer is enabled if the selected question has its category.
 */
export function composerView(facts: ComposerFacts) {
  const { message, chineseText, targetLanguage, box, chat, answers } = facts;
  // Still true while a running chat reconnects, so the seller can go on writing. Sending asks for
  // the state "connected" as well.
  const writable = message !== null && chat?.running === true;
  // A preview for question "b" does not count while "a" is selected, so it cannot be sent as the
  // answer to the wrong viewer.
  const ready = box.state === 'ready' && box.preview.messageId === message?.id;
  // A note or a failure has no preview and therefore nothing to review.
  const needsReview = 'preview' in box && box.preview.safety.requiresSafetyConfirmation;
  return {
    selected: selectedText(facts),
    ...previewTexts(box),
    enabled: {
      fields: writable,
      cancel: message !== null,
      translate: writable && chineseText !== '' && targetLanguage !== '',
      review: needsReview,
      // Every edit drops the preview, so one that is ready belongs to the text and the language that are shown.
      send: ready && (facts.reviewTicked || !needsReview) && chat?.connectionState === 'connected',
    },
    quickReplies: QUICK_REPLY_LABELS.map(([categoryId, label]) => ({
      categoryId,
      label,
      answer: answers?.[categoryId].trim() ?? '',
      enabled: writable && message.categoryId === categoryId,
    })).filter(({ answer }) => answer),
  };
}
