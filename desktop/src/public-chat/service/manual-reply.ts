// The seller's own reply: first translated and reviewed as a preview, then posted at most once.
import { randomUUID } from 'node:crypto';
import { codedError } from '../../shared/errors.ts';
import type { ReplyAttempt } from '../../shared/public-chat/public-chat-events.ts';
import type {
  ManualReplyRequest,
  PreparedReplyRequest,
  PublicChatReplyPreview,
} from '../../shared/public-chat/public-chat-replies.ts';
import type { SendRefusal } from '../../shared/public-chat/public-chat-status.ts';
import { plainLine } from '../../shared/text.ts';
import { fieldsOf, type Unchecked } from '../../shared/unchecked.ts';
import { PUBLIC_CHAT_STOPPED } from '../json-exchange.ts';
import { cancelledSend, isTooLongToPost } from '../relay/relay-send.ts';
import type { SendTurn } from '../rules/send-guard.ts';
import { resolveLanguage } from '../translation/languages.ts';
import { translateReply } from './budgeted-translation.ts';
import { failureText } from './chat-figures.ts';
import { PREVIEW_TTL_MS, type StoredPreview } from './chat-room.ts';
import { postReply, reportDelivery, reportFailedReply } from './reply-posting.ts';
import { reviewReplySafety } from './reply-review.ts';
import type { RoomScope } from './room-scope.ts';

/**
 * Covers the three states a preview can have once it has left 'ready'. Nothing in `sendPreview`
 * moves it back, so a failed preview stays refused and the seller needs a new one.
 */
const USED_PREVIEW_TEXTS = {
  sending: '这条回复正在发送，请勿重复点击',
  delivered: '这条回复已经确认送达，不能重复发送',
  failed: '这条回复上次发送失败，请重新生成预览后发送',
};

const SEND_LIMIT_TEXTS: Record<SendRefusal, string> = {
  'global-cooldown': '距离上一条公屏回复太近，请稍后再发',
  'viewer-cooldown': '刚刚已经回复过这位观众，请稍后再发',
  'minute-limit': '本分钟公屏回复已达到安全上限，请稍后再发',
};

/**
 * Turns unchecked input into a known message, a text and a language, or throws words meant for the
 * seller. The language chosen by hand wins; an empty choice falls back to the detected one, so ''
 * on a comment detected as 'vi' gives 'vi', and '' without a detected code is refused.
 */
function readReplyRequest({ room }: RoomScope, request: Unchecked<ManualReplyRequest>) {
  const fields = fieldsOf(request);
  const message = room.message(plainLine(fields.messageId, 200));
  if (!message) throw new Error('这条弹幕已经离开本场临时列表，请选择较新的弹幕');
  const chineseText = plainLine(fields.chineseText, 500);
  if (!chineseText) throw new Error('请先输入中文回复');
  // Checked before the translation, so that a text which is already too long costs no request.
  if (isTooLongToPost(chineseText)) throw new Error('中文回复超过 150 个字符，请缩短后再翻译');
  const code = plainLine(fields.targetLanguage, 20) || message.detectedLanguage.code;
  if (!code) throw new Error('软件无法可靠判断这条弹幕的语言，请先手动选择回复语言');
  return { message, chineseText, language: resolveLanguage(code) };
}

export async function preparePreview(
  scope: RoomScope,
  request: Unchecked<ManualReplyRequest>,
): Promise<PublicChatReplyPreview> {
  const { ports, room, signal } = scope;
  const { message, chineseText, language } = readReplyRequest(scope, request);
  const targetLanguage = language.code;
  const { text, providerCall } = await translateReply(scope, chineseText, targetLanguage);
  // The translation takes time, in which the chat may have stopped or the comment may have been
  // dropped. A preview kept now would answer a question that the room no longer holds.
  if (signal.aborted || !room.holds(message)) throw new Error('公屏会话已经变化，请重新选择弹幕');
  const translatedText = plainLine(text, 500);
  if (!translatedText) throw new Error('回复翻译结果为空，请重新翻译');
  // The same limit once more, because a short Chinese text can grow beyond it in another language.
  if (isTooLongToPost(translatedText)) throw new Error('回复翻译后超过 150 个字符，请缩短中文回复后重试');

  const safety = reviewReplySafety(ports.reviewReply, chineseText, translatedText, { targetLanguage });
  const createdAt = ports.now();
  // The event carries only this part; the texts, the expiry and the safety result go to the caller
  // alone.
  const heading = {
    previewId: `preview-${randomUUID()}`,
    messageId: message.id,
    nickname: message.nickname,
    targetLanguage,
    targetLanguageLabel: language.label,
  };
  const preview = {
    ...heading,
    chineseText,
    translatedText,
    expiresAt: new Date(createdAt + PREVIEW_TTL_MS).toISOString(),
    safety,
  };
  // The stored copy also has what sending needs later: the viewer's key for the send limits, and
  // the state that `claimPreview` checks.
  room.keepPreview({ ...preview, viewerKey: message.viewerKey, createdAt, state: 'ready' });
  ports.logger('public_chat.manual_preview_ready', {
    sourceLength: chineseText.length,
    translatedLength: translatedText.length,
    targetLanguage,
    providerCall,
  });
  scope.emit('preview', heading);
  return preview;
}

/** Checks and takes the preview in one turn, so that of two clicks only one gets it. */
function claimPreview(
  { room, sendGuard, figures, emit }: RoomScope,
  request: Unchecked<PreparedReplyRequest>,
): { readonly preview: StoredPreview; readonly turn: SendTurn } {
  const { previewId, confirmedSafetyReview } = fieldsOf(request);
  const preview = room.preview(plainLine(previewId, 200));
  if (!preview) throw new Error('回复预览已过期，请重新翻译确认');
  if (preview.state !== 'ready') throw new Error(USED_PREVIEW_TEXTS[preview.state]);
  // The request is unchecked, so only a real `true` counts as the confirmation; 'true' or 1 does
  // not.
  if (preview.safety.requiresSafetyConfirmation && confirmedSafetyReview !== true)
    throw new Error('这条回复含数字或业务风险，必须先勾选人工复核确认再发送');
  // Reserved after the other checks, so that an expired, used or unconfirmed preview takes nothing
  // from the limits.
  const reservation = sendGuard.reserve(preview.viewerKey);
  if (!reservation.allowed) {
    figures.count('throttledCount');
    emit('status', {});
    throw new Error(SEND_LIMIT_TEXTS[reservation.reason]);
  }
  // Set only once the turn is granted: a refusal by the limits leaves the preview 'ready' for
  // another try. An `await` anywhere before this line would let a second click through.
  preview.state = 'sending';
  return { preview, turn: reservation.turn };
}

const attemptOf = (preview: StoredPreview): ReplyAttempt => ({
  mode: 'manual',
  sourceMessageId: preview.messageId,
  previewId: preview.previewId,
  nickname: preview.nickname,
  chineseReplyText: preview.chineseText,
  replyText: preview.translatedText,
  targetLanguage: preview.targetLanguage,
  targetLanguageLabel: preview.targetLanguageLabel,
});

export async function sendPreview(scope: RoomScope, request: Unchecked<PreparedReplyRequest>) {
  const { signal } = scope;
  const { preview, turn } = claimPreview(scope, request);
  try {
    // Without credentials nothing can have been posted, so the turn goes back. Later failures keep
    // it, because a post that failed here may still have reached the room.
    const credentials = await scope.ports.getCredentials().catch((error: unknown) => {
      turn.giveBack();
      throw error;
    });
    if (signal.aborted) throw codedError(PUBLIC_CHAT_STOPPED, '公屏会话已变化，本次发送已取消');
    const delivery = await postReply(scope, credentials, preview.messageId, preview.translatedText);
    if (signal.aborted) throw cancelledSend();
    preview.state = 'delivered';
    reportDelivery(scope, attemptOf(preview), delivery);
    return { ...delivery, previewId: preview.previewId };
  } catch (failure) {
    // After a stop the error passes unchanged: no failure is reported for a session that has
    // ended, and the preview keeps its state.
    if (signal.aborted) throw failure;
    const error = failureText(failure, '公屏发送失败');
    preview.state = 'failed';
    reportFailedReply(scope, attemptOf(preview), error);
    throw new Error(error, { cause: failure });
  }
}
