// The public chat's block of the settings, and the verdict on whether the chat can start with it.
import { plainString } from '../text.ts';
import { fieldsOf, type Unchecked } from '../unchecked.ts';

/** The kinds of question for which the seller can keep an answer. */
export const PUBLIC_CHAT_ANSWER_IDS = [
  'product',
  'model',
  'color',
  'order',
  'shipping',
  'size',
  'material',
  'function',
  'use',
  'packaging',
  'stock',
  'price',
  'origin',
] as const;
export type PublicChatAnswerId = (typeof PUBLIC_CHAT_ANSWER_IDS)[number];

export interface PublicChatSettings {
  readonly enabled: boolean;
  readonly autoReplyEnabled: boolean;
  readonly provider: 'vodivezi';
  /** The TikTok account, without its "@". */
  readonly channel: string;
  readonly cooldownSeconds: number;
  readonly viewerCooldownSeconds: number;
  readonly perMinuteLimit: number;
  readonly incomingTranslationRequestsPerMinute: number;
  readonly sessionTranslationRequestLimit: number;
  readonly sessionTranslationBudgetUnits: number;
  readonly answers: Readonly<Record<PublicChatAnswerId, string>>;
}

/** How many answers are filled in. The block need not be sanitized. */
export function publicChatAnswerCount(block: Unchecked<PublicChatSettings>): number {
  const answers = fieldsOf(fieldsOf(block).answers);
  return PUBLIC_CHAT_ANSWER_IDS.filter((id) => plainString(answers[id])).length;
}

export interface PublicChatConfiguration {
  readonly enabled: boolean;
  readonly ready: boolean;
  readonly answerCount: number;
  readonly channelConfigured: boolean;
  readonly credentialsConfigured: boolean;
  readonly translationCredentialsConfigured: boolean;
  readonly autoReplyEnabled: boolean;
  readonly errors: readonly string[];
  readonly settings: PublicChatSettings;
}
