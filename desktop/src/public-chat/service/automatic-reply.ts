// Posts a fixed answer in the viewer's language. Its place in the send limits was taken when the comment was judged.
import type { ReplyAttempt } from '../../shared/public-chat/public-chat-events.ts';
import { plainLine } from '../../shared/text.ts';
import { isTooLongToPost } from '../relay/relay-send.ts';
import type { DecisionToReply } from '../rules/reply-policy.ts';
import { BudgetRefusal, translateReply } from './budgeted-translation.ts';
import { failureText } from './chat-figures.ts';
import { checkConsent } from './chat-ports.ts';
import type { PublicChatMessage } from './chat-room.ts';
import { postReply, reportDelivery, reportFailedReply } from './reply-posting.ts';
import type { RoomScope } from './room-scope.ts';

/** Never fails, and never tries again. */
export async function sendAutomaticReply(
  scope: RoomScope,
  message: PublicChatMessage,
  decision: DecisionToReply,
): Promise<void> {
  const { ports, room, emit } = scope;
  const { id, nickname, detectedLanguage: language } = message;
  const { categoryId, categoryLabel } = decision;
  const skipped = { id, nickname, categoryId, categoryLabel };
  const isStale = () => room.signal.aborted || scope.isPaused();
  let replyText = '';
  const attempt = (): ReplyAttempt => ({
    mode: 'automatic',
    sourceMessageId: id,
    nickname,
    categoryId,
    categoryLabel,
    chineseReplyText: decision.replyText,
    replyText,
    targetLanguage: language.code,
    targetLanguageLabel: language.label,
  });

  if (isStale()) return;
  try {
    await checkConsent(ports);
    if (isStale()) return;
    if (language.confidence !== 'high') {
      const reason = 'language-unconfirmed';
      emit('auto-skipped', { ...skipped, reason, error: '没有可靠识别观众语言，已转为人工选择语言后回复' });
      return ports.logger('public_chat.auto_reply_skipped', { categoryId, reason });
    }
    const translation = await translateReply(scope, decision.replyText, language.code);
    if (isStale()) return;
    replyText = plainLine(translation.text, 500);
    if (isTooLongToPost(replyText)) throw new Error('固定答案翻译后超过 150 个字符，已停止自动发送');
    const credentials = await ports.getCredentials();
    if (isStale()) return;
    const delivery = await postReply(scope, credentials, replyText);
    if (!isStale()) reportDelivery(scope, attempt(), delivery);
  } catch (failure) {
    if (room.signal.aborted) return;
    if (failure instanceof BudgetRefusal)
      emit('auto-skipped', { ...skipped, reason: failure.code, error: failure.message });
    else reportFailedReply(scope, attempt(), failureText(failure, '公屏自动回复失败'));
  }
}
