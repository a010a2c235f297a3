// Events of a running, connected chat. This file also runs in a test's page.
import type {
  ChatDetail,
  PublicChatEvent,
  PublicChatEventDetails,
  PublicChatEventKind,
  ReplyDetail,
} from '../../../../src/shared/public-chat/public-chat-events.ts';
import type { PublicChatReplyPreview } from '../../../../src/shared/public-chat/public-chat-replies.ts';
import { PUBLIC_CHAT_COUNTERS, type PublicChatStatus } from '../../../../src/shared/public-chat/public-chat-status.ts';
import { recordOf } from '../../../../src/shared/values.ts';

/** It lacks the fields that no panel reads. */
export const CONNECTED = {
  ...recordOf(PUBLIC_CHAT_COUNTERS, () => 0),
  enabled: true,
  running: true,
  paused: false,
  connectionState: 'connected',
  lastError: '',
  problem: null,
  translationUsage: {
    sessionRequestCount: 1,
    sessionRequestLimit: 1000,
    budgetUnitsUsed: 100,
    budgetUnitsLimit: 200_000,
    degradationReasonCounts: {},
  },
} as PublicChatStatus;

/**
 * Spread into both chat and translation details, so that a comment and its translation agree on
 * the viewer and the detected language.
 */
const VIEWER = {
  nickname: 'Lan',
  detectedLanguage: 'en',
  detectedLanguageLabel: '英语',
  languageConfidence: 'high',
} as const;
/**
 * Shared by replies and previews, which carry a target language where the chat events carry a
 * detected one.
 */
const IN_ENGLISH = { nickname: 'Lan', targetLanguage: 'en', targetLanguageLabel: '英语' };
const UNCATEGORIZED = { categoryId: '', categoryLabel: '' };

/**
 * Kind ties the two arguments together: a detail that belongs to another kind of event does not
 * compile.
 */
export function chatEvent<Kind extends PublicChatEventKind>(kind: Kind, detail: PublicChatEventDetails[Kind]) {
  // The time is built from local parts and then turned into ISO text. Month 4 is May, so a panel
  // that formats it in local time shows 00:05:09 whatever the time zone, while the ISO string
  // itself differs between zones.
  const event: PublicChatEvent<Kind> = {
    kind,
    detail,
    at: new Date(2026, 4, 1, 0, 5, 9).toISOString(),
    status: CONNECTED,
  };
  return event;
}

/**
 * The fields in more are spread last and so replace the defaults. Without them the comment comes
 * from a viewer, matched no rule and still waits for its translation, which translated or
 * untranslated can then supply under the same id.
 */
export const comment = (id: string, text: string, more: Partial<ChatDetail> = {}) =>
  chatEvent('chat', {
    ...VIEWER,
    ...UNCATEGORIZED,
    id,
    text,
    ofSeller: false,
    outcome: 'no-match',
    translationState: 'translating',
    ...more,
  });

/**
 * The id must be that of an earlier comment if the event is to stand for that comment's
 * translation.
 */
export const translated = (id: string, translatedText: string) =>
  chatEvent('translation', {
    ...VIEWER,
    id,
    translatedText,
    translationState: 'translated',
    providerCall: true,
    latencyMs: 1,
  });

/**
 * The failed counterpart of translated: the text is empty and the error is carried instead,
 * without providerCall or latencyMs.
 */
export const untranslated = (id: string, error: string) =>
  chatEvent('translation', { ...VIEWER, id, translatedText: '', translationState: 'failed', error });

/**
 * The comment comes before its translation, and both carry the same id. Fields given in more
 * change the comment alone, so its translationState stays 'translating' unless more says
 * otherwise.
 */
export const asked = (id: string, text: string, chinese: string, more?: Partial<ChatDetail>): PublicChatEvent[] => [
  comment(id, text, more),
  translated(id, chinese),
];

export const skipped = (id: string) =>
  chatEvent('auto-skipped', { ...UNCATEGORIZED, id, nickname: 'Lan', reason: 'not-translated', error: '' });

/**
 * Spread into the detail of a successful reply, and exported so that the same delivery fields can
 * be used elsewhere.
 */
export const DELIVERED = { delivered: true, messageId: 'posted', confirmedVia: 'echo' } as const;

/** Delivered, unless it has an error. */
export function replied(sourceMessageId: string, mode: ReplyDetail['mode'], error?: string) {
  // A manual reply carries a previewId, the other modes carry category fields. The error is
  // compared with undefined, so an empty string still makes an undelivered reply. For example,
  // replied('m1', 'manual') is delivered with previewId 'preview', and the same call with a third
  // argument '' is not.
  return chatEvent('reply', {
    ...IN_ENGLISH,
    sourceMessageId,
    chineseReplyText: '有现货',
    replyText: 'In stock',
    ...(mode === 'manual' ? { mode, previewId: 'preview' } : { mode, ...UNCATEGORIZED }),
    ...(error === undefined ? DELIVERED : { delivered: false, error }),
  });
}

/**
 * The flag sets requiresSafetyConfirmation and nothing else: the numeric check stays passed and
 * neither risk is flagged.
 */
export function previewFor(messageId: string, requiresSafetyConfirmation = false): PublicChatReplyPreview {
  // One object serves as both the source risk and the translation risk, so changing it through one
  // field would show in the other.
  const risk = { flagged: false, severity: 'none', reasons: [], autoSend: false } as const;
  return {
    ...IN_ENGLISH,
    previewId: 'preview',
    messageId,
    chineseText: '有现货',
    translatedText: 'In stock',
    expiresAt: '',
    safety: {
      numeric: { status: 'passed', reasons: [], message: '' },
      sourceRisk: risk,
      translationRisk: risk,
      automaticBlockApplied: false,
      evidenceClass: 'runtime-assistance-only',
      requiresSafetyConfirmation,
      automaticSendAllowed: false,
      message: '请核对库存。',
    },
  };
}
