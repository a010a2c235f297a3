// The way of one comment: judged, kept, shown, translated into Chinese, and answered where the policy says so.
import { randomUUID } from 'node:crypto';
import { sha256Digest } from '../../base/digest.ts';
import { plainLine } from '../../shared/text.ts';
import { isOneOf } from '../../shared/values.ts';
import { bareChannel } from '../relay/relay-addresses.ts';
import type { VodIveziChatEvent } from '../relay/relay-frames.ts';
import type { PublicChatReplyDecision } from '../rules/reply-policy.ts';
import { viewerKeyOf } from '../rules/send-guard.ts';
import { detectPublicChatLanguage } from '../translation/language-detection.ts';
import type { PublicChatTranslation } from '../translation/public-chat-translation.ts';
import { sendAutomaticReply, skipAutomaticReply } from './automatic-reply.ts';
import { BudgetRefusal, translateWithBudget } from './budgeted-translation.ts';
import { failureText } from './chat-figures.ts';
import type { PublicChatMessage } from './chat-room.ts';
import type { RoomScope } from './room-scope.ts';

export const MAX_TRANSLATION_QUEUE = 50;

/** An answer to their own announcement would look foolish, and use up the limits that viewers need. */
const isOfSeller = ({ uniqueId }: VodIveziChatEvent, channel: string) =>
  bareChannel(uniqueId).toLowerCase() === bareChannel(channel).toLowerCase();

/** With the viewer and the text in it, a relay id that is used again never merges two comments. */
function localIdOf({ id, text }: VodIveziChatEvent, viewerKey: string): string {
  return `local-${id ? sha256Digest(JSON.stringify([id, viewerKey, text])) : randomUUID()}`;
}

const describe = ({ id, nickname, detectedLanguage: { code, label, confidence } }: PublicChatMessage) => ({
  id,
  nickname,
  detectedLanguage: code,
  detectedLanguageLabel: label,
  languageConfidence: confidence,
});

/** An automatic reply only follows a translation, so the seller gets the question back. */
function emitUntranslated(
  scope: RoomScope,
  message: PublicChatMessage,
  decision: PublicChatReplyDecision,
  error: string,
): void {
  scope.emit('translation', { ...describe(message), translatedText: '', translationState: 'failed', error });
  if (decision.action === 'reply') skipAutomaticReply(scope, message, decision, 'not-translated', error);
}

function reportFailedTranslation(
  scope: RoomScope,
  message: PublicChatMessage,
  decision: PublicChatReplyDecision,
  failure: unknown,
): void {
  const error = failureText(failure, '弹幕翻译失败');
  const degraded = failure instanceof BudgetRefusal;
  if (!degraded) scope.figures.count('translationFailedCount');
  scope.figures.noteError(error);
  emitUntranslated(scope, message, decision, error);
  scope.ports.logger(
    degraded ? 'public_chat.incoming_translation_degraded' : 'public_chat.incoming_translation_failed',
    {
      messageLength: message.text.length,
      detectedLanguage: message.detectedLanguage.code || 'unknown',
      reason: degraded ? failure.code : error,
      automaticRetry: false,
    },
  );
}

/** Two words, which may be a brand: the viewer still reads Chinese, but the seller may not read the words. */
const FOREIGN_WORDS = /\p{Ll}{2} \p{Ll}{2}/u;

/** Emojis and the digits 0 to 9 read the same in Chinese, and would use up the places of the comments that do not. */
function sourceLanguageOf({ text, detectedLanguage: { code, confidence } }: PublicChatMessage): string {
  if (!/\p{Alphabetic}|[^\P{Nd}0-9]/u.test(text)) return 'zh';
  return confidence === 'high' && !(code === 'zh' && FOREIGN_WORDS.test(text)) ? code : 'auto';
}

/** Viewers ask the same few questions all evening, and each would use up the place of a comment that is new. */
async function translateComment(scope: RoomScope, message: PublicChatMessage): Promise<PublicChatTranslation> {
  const { translations } = scope.room;
  const known = translations.get(message.text);
  if (known) return { ...known, providerCall: false, latencyMs: 0 };
  const translation = await translateWithBudget(scope, {
    direction: 'incoming',
    text: message.text,
    sourceLanguage: sourceLanguageOf(message),
    targetLanguage: 'zh',
  });
  if (translation.providerCall) translations.set(message.text, translation);
  return translation;
}

async function translateIncoming(
  scope: RoomScope,
  message: PublicChatMessage,
  decision: PublicChatReplyDecision,
): Promise<void> {
  const { signal, figures, emit } = scope;
  const translation = await translateComment(scope, message).catch((failure: unknown) => {
    if (!signal.aborted) reportFailedTranslation(scope, message, decision, failure);
  });
  if (!translation || signal.aborted) return;
  const { text, providerCall, latencyMs } = translation;
  figures.count('translatedCount');
  emit('translation', {
    ...describe(message),
    translatedText: plainLine(text, 500),
    translationState: 'translated',
    providerCall,
    latencyMs,
  });
  if (decision.action === 'reply') await sendAutomaticReply(scope, message, decision);
}

function queueIncomingTranslation(
  scope: RoomScope,
  message: PublicChatMessage,
  decision: PublicChatReplyDecision,
): void {
  if (scope.queue.add(() => translateIncoming(scope, message, decision))) return;
  scope.figures.count('translationFailedCount');
  scope.figures.count('throttledCount');
  emitUntranslated(scope, message, decision, '瞬时弹幕过多，翻译队列已满；本条请人工查看原文');
  scope.ports.logger('public_chat.translation_queue_full', {
    pendingLimit: MAX_TRANSLATION_QUEUE,
    automaticRetry: false,
  });
}

/** Returns false for a comment that came before, or that is the echo of a reply. */
export function receiveComment(scope: RoomScope, comment: VodIveziChatEvent): boolean {
  const { ports, figures, emit } = scope;
  const { text } = comment;
  const receivedAt = ports.now();
  const receivedCount = figures.count('receivedCount');
  ports.logger('public_chat.comment_received', { receivedCount, textLength: text.length });
  figures.stamp('lastMessageAt', receivedAt);

  const viewerKey = viewerKeyOf(comment);
  const identified = { ...comment, id: localIdOf(comment, viewerKey) };
  if (scope.room.hasSeen(identified.id) || scope.echoes.has(identified.id)) {
    emit('status', {});
    return false;
  }
  const detectedLanguage = detectPublicChatLanguage(text, ports.getTargetLanguage());
  const ofSeller = isOfSeller(comment, ports.getSettings().channel);
  const decision = scope.policy.evaluate(identified, {
    automaticAllowed: !scope.isPaused() && !ofSeller && !scope.answered.has(identified.id),
    languageConfirmed: detectedLanguage.confidence === 'high',
  });
  const outcome = decision.action === 'reply' ? 'matched' : decision.reason;
  if (outcome === 'own-reply') scope.echoes.add(identified.id);
  if (outcome === 'duplicate' || outcome === 'own-reply') {
    emit('status', {});
    return false;
  }
  if (isOneOf(outcome, ['global-cooldown', 'viewer-cooldown', 'minute-limit'])) figures.count('throttledCount');
  if (outcome === 'matched') figures.count('matchedCount');

  const message = { ...identified, viewerKey, receivedAt, detectedLanguage };
  scope.room.keepMessage(message);
  const { categoryId = '', categoryLabel = '' } = decision;
  const about = { ...describe(message), text, ofSeller, categoryId, categoryLabel };
  emit('chat', { ...about, outcome, translationState: 'translating' });
  queueIncomingTranslation(scope, message, decision);
  return true;
}
