// What the public chat tells the main window. Every event carries the status of its moment.
import type { ReplyDelivery } from './public-chat-replies.ts';
import type { PublicChatStatus, SendRefusal, TranslationRefusal } from './public-chat-status.ts';

export type LanguageConfidence = 'high' | 'medium' | 'unknown';

/** Why a comment gets no automatic reply. */
export type IgnoreReason =
  | 'disabled'
  | 'empty'
  | 'own-reply'
  | 'duplicate'
  | 'paused'
  | 'ambiguous-category'
  | 'no-match'
  | 'language-unconfirmed'
  | SendRefusal;

interface AboutComment {
  readonly id: string;
  readonly nickname: string;
  /** Empty when no language was detected. */
  readonly detectedLanguage: string;
  readonly detectedLanguageLabel: string;
  readonly languageConfidence: LanguageConfidence;
}

/** Both are empty for a comment without a category. */
interface Categorized {
  readonly categoryId: string;
  readonly categoryLabel: string;
}

export interface ChatDetail extends AboutComment, Categorized {
  readonly text: string;
  /** The seller wrote it, so it is no question of a viewer. */
  readonly ofSeller: boolean;
  readonly outcome: 'matched' | IgnoreReason;
  readonly translationState: 'translating';
}

export type TranslationDetail = AboutComment & { readonly translatedText: string } & (
    | { readonly translationState: 'translated'; readonly providerCall: boolean; readonly latencyMs: number }
    | { readonly translationState: 'failed'; readonly error: string }
  );

/** A reply, without what became of it. */
export type ReplyAttempt = {
  readonly sourceMessageId: string;
  readonly nickname: string;
  readonly chineseReplyText: string;
  /** Empty when the reply failed before it was translated. */
  readonly replyText: string;
  readonly targetLanguage: string;
  readonly targetLanguageLabel: string;
} & (({ readonly mode: 'automatic' } & Categorized) | { readonly mode: 'manual'; readonly previewId: string });

export type ReplyDetail = ReplyAttempt & (ReplyDelivery | { readonly delivered: false; readonly error: string });

export interface PublicChatEventDetails {
  /** `retryInMs` comes when the next attempt to connect is scheduled. */
  status: { readonly retryInMs?: number };
  chat: ChatDetail;
  translation: TranslationDetail;
  reply: ReplyDetail;
  preview: {
    readonly messageId: string;
    readonly previewId: string;
    readonly nickname: string;
    readonly targetLanguage: string;
    readonly targetLanguageLabel: string;
  };
  'auto-skipped': Categorized & {
    readonly id: string;
    readonly nickname: string;
    readonly reason: 'paused' | 'not-connected' | 'not-translated' | TranslationRefusal;
    readonly error: string;
  };
  'startup-error': { readonly error: string };
}

export type PublicChatEventKind = keyof PublicChatEventDetails;

/** A union by `kind`; `PublicChatEvent<'chat'>` is one of its members. */
export type PublicChatEvent<Kind extends PublicChatEventKind = PublicChatEventKind> = {
  [Each in Kind]: {
    readonly kind: Each;
    readonly at: string;
    readonly detail: PublicChatEventDetails[Each];
    readonly status: PublicChatStatus;
  };
}[Kind];
