// Posts a fixed answer in the viewer's language. Its place in the send limits was taken when the comment was judged.
import type { PublicChatEventDetails, ReplyAttempt } from '../../shared/public-chat/public-chat-events.ts';
import { plainLine } from '../../shared/text.ts';
import { isTooLongToPost } from '../relay/relay-send.ts';
import type { DecisionToReply } from '../rules/reply-policy.ts';
import { BudgetRefusal, translateReply } from './budgeted-translation.ts';
import { failureText } from './chat-figures.ts';
import { checkConsent } from './chat-ports.ts';
import type { PublicChatMessage } from './chat-room.ts';
import { postReply, reportDelivery, reportFailedReply } from './reply-posting.ts';
import type { RoomScope } from './room-scope.ts';

/** Returns the question to the seller. Nothing was posted, so nothing counts against the send limits. */
export function skipAutomaticReply(
  { emit, ports }: RoomScope,
  { id, nickname }: PublicChatMessage,
  { categoryId, categoryLabel, turn }: DecisionToReply,
  reason: PublicChatEventDetails['auto-skipped']['reason'],
  error: string,
): void {
  turn.giveBack();
  emit('auto-skipped', { id, nickname, categoryId, categoryLabel, reason, error });
  ports.logger('public_chat.auto_reply_skipped', { categoryId, reason });
}

/** Never fails, and never tries again. Unless the run ends, an event tells what became of the reply. */
export async function sendAutomaticReply(
  scope: RoomScope,
  message: PublicChatMessage,
  decision: DecisionToReply,
): Promise<void> {
  const { ports, signal } = scope;
  const { detectedLanguage: language } = message;
  let replyText = '';
  let posted = false;
  const attempt = (): ReplyAttempt => ({
    mode: 'automatic',
    sourceMessageId: message.id,
    nickname: message.nickname,
    categoryId: decision.categoryId,
    categoryLabel: decision.categoryLabel,
    chineseReplyText: decision.replyText,
    replyText,
    targetLanguage: language.code,
    targetLanguageLabel: language.label,
  });

  /** Asked until the reply is on its way. After that, neither a pause nor a lost line can take it back. */
  function isHeldBack(): boolean {
    const paused = scope.isPaused();
    if (paused) skipAutomaticReply(scope, message, decision, 'paused', '自动回复已暂停，本条请人工回复');
    else if (!scope.isConnected())
      skipAutomaticReply(scope, message, decision, 'not-connected', '公屏连接中断，本条未自动回复，请人工回复');
    else return false;
    return true;
  }

  try {
    if (isHeldBack()) return;
    await checkConsent(ports, signal);
    const translation = await translateReply(scope, decision.replyText, language.code);
    replyText = plainLine(translation.text, 500);
    if (isTooLongToPost(replyText)) throw new Error('固定答案翻译后超过 150 个字符，已停止自动发送');
    const credentials = await ports.getCredentials();
    if (signal.aborted || isHeldBack()) return;
    posted = true;
    const delivery = await postReply(scope, credentials, message.id, replyText);
    if (!signal.aborted) reportDelivery(scope, attempt(), delivery);
  } catch (failure) {
    if (signal.aborted) return;
    if (failure instanceof BudgetRefusal)
      return skipAutomaticReply(scope, message, decision, failure.code, failure.message);
    if (!posted) decision.turn.giveBack();
    reportFailedReply(scope, attempt(), failureText(failure, '公屏自动回复失败'));
  }
}
