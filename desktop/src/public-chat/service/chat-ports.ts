// What the public chat needs of the host.
import { WebSocket } from 'ws';
import { backgroundTimers } from '../../base/background-timers.ts';
import type { Log } from '../../base/log.ts';
import { withDeadline } from '../../shared/async.ts';
import { markValue } from '../../shared/generation.ts';
import type { PublicChatEvent } from '../../shared/public-chat/public-chat-events.ts';
import type { PublicChatSettings } from '../../shared/public-chat/public-chat-settings.ts';
import { steadyNow, type Timers } from '../../shared/timers.ts';
import type { JsonRequest } from '../json-exchange.ts';
import type { WebSocketClass } from '../relay/socket-class.ts';
import type { PublicChatTranslator } from '../translation/public-chat-translation.ts';
import type { ReplyReviewer } from './reply-review.ts';

const CONSENT_TIMEOUT_MS = 10_000;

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

const noAnswer = () => Object.assign(new Error('暂时无法连接会员服务，请检查网络后重试'), { retryable: true });

/**
 * The two codes are messages on purpose: the main window has the texts for them. After an outage, a request can hang on a
 * dead connection for minutes, hence the deadline.
 */
export async function checkConsent(
  { getScope, requireConsent, timers }: ChatPorts,
  signal?: AbortSignal,
): Promise<void> {
  if (!getScope()) throw new Error('CONSENT_REQUIRED');
  const account = markValue(getScope);
  await withDeadline(requireConsent, { timeoutMs: CONSENT_TIMEOUT_MS, timers, signal, timeoutError: noAnswer });
  if (!account.isCurrent()) throw new Error('MEMBERSHIP_REQUEST_STALE');
}
