// The public chat's settings: their defaults, their normal form, and what is missing before the chat can start.
import {
  PUBLIC_CHAT_ANSWER_IDS,
  publicChatAnswerCount,
  type PublicChatConfiguration,
  type PublicChatSettings,
} from '../shared/public-chat/public-chat-settings.ts';
import { foldText, plainLine, visibleText } from '../shared/text.ts';
import { asRecord, deepFreeze, finiteBetween, recordOf } from '../shared/values.ts';

/**
 * Rounds after the clamp, which cannot leave the range because the bounds are whole numbers: '5.5'
 * within 5 to 60 gives 6.
 */
const finiteInteger = (value: unknown, fallback: number, minimum: number, maximum: number) =>
  Math.round(finiteBetween(value, minimum, maximum, fallback));

function sanitizeChannel(value: unknown): string {
  const account = foldText(visibleText(plainLine(value, 40))).replace(/^@+/, '');
  // A bad account becomes empty instead of being repaired, and the validation below reports empty
  // as missing.
  return /^[\w.]{2,32}$/.test(account) ? account : '';
}

/**
 * Builds a new object from known keys, so unknown ones drop out and the provider is fixed whatever
 * the input says. Switches go by truthiness: the string 'no' turns one on.
 */
export function sanitizePublicChatSettings(input: unknown): PublicChatSettings {
  const block = asRecord(input);
  const answers = asRecord(block.answers);
  return {
    enabled: Boolean(block.enabled),
    autoReplyEnabled: Boolean(block.autoReplyEnabled),
    provider: 'vodivezi',
    channel: sanitizeChannel(block.channel),
    cooldownSeconds: finiteInteger(block.cooldownSeconds, 8, 5, 60),
    viewerCooldownSeconds: finiteInteger(block.viewerCooldownSeconds, 60, 15, 600),
    perMinuteLimit: finiteInteger(block.perMinuteLimit, 6, 1, 10),
    incomingTranslationRequestsPerMinute: finiteInteger(block.incomingTranslationRequestsPerMinute, 30, 1, 120),
    sessionTranslationRequestLimit: finiteInteger(block.sessionTranslationRequestLimit, 1000, 1, 100_000),
    sessionTranslationBudgetUnits: finiteInteger(block.sessionTranslationBudgetUnits, 200_000, 100, 100_000_000),
    answers: recordOf(PUBLIC_CHAT_ANSWER_IDS, (id) => plainLine(answers[id], 150)),
  };
}

/**
 * Each default is the sanitizer's fallback for a missing field, so there is no second list to keep
 * in step. This runs while the module loads, so `finiteInteger` must be defined above it.
 */
export const DEFAULT_PUBLIC_CHAT_SETTINGS = deepFreeze(sanitizePublicChatSettings({}));

interface Readiness {
  readonly configured: boolean;
}

export function validatePublicChatConfiguration(
  block: unknown,
  relayCredentials: Readiness,
  translationCredentials: Readiness = { configured: false },
): PublicChatConfiguration {
  const settings = sanitizePublicChatSettings(block);
  const { enabled } = settings;
  const channelConfigured = settings.channel !== '';
  // Gathered only for an enabled chat. A disabled one has no errors and still is not ready, so an
  // empty list alone does not mean that it can start.
  const errors: string[] = [];
  if (enabled && !channelConfigured) errors.push('请填写有效的 TikTok 主播账号');
  if (enabled && !relayCredentials.configured) errors.push('请先加密保存公屏连接凭证');
  if (enabled && !translationCredentials.configured) errors.push('请先加密保存千问 API Key，公屏双向翻译才能工作');
  return {
    enabled,
    ready: enabled && errors.length === 0,
    answerCount: publicChatAnswerCount(settings),
    channelConfigured,
    credentialsConfigured: relayCredentials.configured,
    translationCredentialsConfigured: translationCredentials.configured,
    autoReplyEnabled: settings.autoReplyEnabled,
    errors,
    settings,
  };
}
