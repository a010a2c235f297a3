// What the public chat needs of the host.
import { WebSocket } from 'ws';
import { backgroundTimers } from '../../base/background-timers.ts';
import type { Log } from '../../base/log.ts';
import { markValue } from '../../shared/generation.ts';
import type { PublicChatEvent } from '../../shared/public-chat/public-chat-events.ts';
import type { PublicChatSettings } from '../../shared/public-chat/public-chat-settings.ts';
import { steadyNow, type Timers } from '../../shared/timers.ts';
import type { JsonRequest } from '../json-exchange.ts';
import type { WebSocketClass } from '../relay/socket-class.ts';
import type { PublicChatTranslator } from '../translation/public-chat-translation.ts';
import type { ReplyReviewer } from './reply-review.ts';

type ReadStatus = () => Promise<{ readonly configured: boolean }>;

interface RequiredPorts {
  /** Rejects unless the member's separate consent to the relay is active. */
  readonly requireConsent: () => Promise<unknown>;
  /** Empty while signed out. */
  readonly getScope: () => string;
  readonly getSettings: () => PublicChatSettings;
  readonly getTargetLanguage: () => string;
  /** Null when none are stored. */
  readonly getCredentials: () => Promise<unknown>;
  readonly translator: PublicChatTranslator;
  /** Without one, every manual reply needs the seller's confirmation. */
  readonly reviewReply?: ReplyReviewer;
}

export interface ChatPorts extends RequiredPorts {
  readonly getCredentialStatus: ReadStatus;
  readonly getTranslationCredentialStatus: ReadStatus;
  readonly logger: Log;
  readonly onEvent: (event: PublicChatEvent) => void;
  readonly now: () => number;
  readonly timers: Timers;
  readonly WebSocketImpl: WebSocketClass;
  readonly fetch: JsonRequest['fetch'];
}

export type PublicChatOptions = RequiredPorts & Partial<ChatPorts>;

export const withDefaults = (options: PublicChatOptions): ChatPorts => ({
  getCredentialStatus: async () => ({ configured: Boolean(await options.getCredentials()) }),
  getTranslationCredentialStatus: async () => ({ configured: true }),
  logger() {},
  onEvent() {},
  now: steadyNow,
  timers: backgroundTimers,
  WebSocketImpl: WebSocket,
  fetch,
  ...options,
});

/** The two codes are messages on purpose: the main window has the texts for them. */
export async function checkConsent({ getScope, requireConsent }: ChatPorts): Promise<void> {
  if (!getScope()) throw new Error('CONSENT_REQUIRED');
  const account = markValue(getScope);
  await requireConsent();
  if (!account.isCurrent()) throw new Error('MEMBERSHIP_REQUEST_STALE');
}
