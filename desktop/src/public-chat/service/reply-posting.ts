// The end that automatic and manual replies share: the one send, and the report of what became of it.
import type { ReplyAttempt } from '../../shared/public-chat/public-chat-events.ts';
import type { ReplyDelivery } from '../../shared/public-chat/public-chat-replies.ts';
import { isKeyRefusal } from '../json-exchange.ts';
import { sendVodIveziReply } from '../relay/relay-send.ts';
import type { RoomScope } from './room-scope.ts';

export async function postReply(
  { ports, policy, keys, answered, signal }: RoomScope,
  credentials: unknown,
  messageId: string,
  text: string,
): Promise<ReplyDelivery> {
  const { fetch, timers, logger } = ports;
  policy.recordOutgoingAttempt(text);
  answered.add(messageId);
  const { channel } = ports.getSettings();
  const sending = sendVodIveziReply({ fetch, timers, logger, credentials, channel, text, signal });
  try {
    return await keys.judge('login', sending);
  } catch (error) {
    // After any other failure it may have been posted.
    if (isKeyRefusal(error)) answered.delete(messageId);
    throw error;
  }
}

const logDetail = (attempt: ReplyAttempt) => ({
  mode: attempt.mode,
  ...(attempt.mode === 'automatic' && { categoryId: attempt.categoryId }),
  replyLength: attempt.replyText.length,
  targetLanguage: attempt.targetLanguage,
});

export function reportDelivery(
  { ports, policy, figures, emit }: RoomScope,
  attempt: ReplyAttempt,
  delivery: ReplyDelivery,
): void {
  policy.recordDelivered(attempt.replyText);
  figures.count('sentCount');
  figures.count(`${attempt.mode}SentCount`);
  figures.stamp('lastSentAt', ports.now());
  figures.noteError('');
  emit('reply', { ...attempt, ...delivery });
  ports.logger('public_chat.reply_delivered', {
    ...logDetail(attempt),
    confirmedVia: delivery.confirmedVia || 'unknown',
  });
}

export function reportFailedReply({ ports, figures, emit }: RoomScope, attempt: ReplyAttempt, error: string): void {
  figures.count('failedCount');
  figures.noteError(error);
  emit('reply', { ...attempt, delivered: false, error });
  ports.logger('public_chat.reply_failed', { ...logDetail(attempt), reason: error, automaticRetry: false });
}
