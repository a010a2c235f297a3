// The public chat's state and counters, and the result of its check before a stream.

export type ChatConnectionState = 'stopped' | 'connecting' | 'waiting' | 'reconnecting' | 'connected' | 'error';

export type SendRefusal = 'global-cooldown' | 'viewer-cooldown' | 'minute-limit';
export type TranslationRefusal = 'incoming-minute-limit' | 'session-request-limit' | 'session-budget-limit';

export interface PublicChatTranslationUsage {
  readonly evidenceClass: 'deterministic-estimate-not-provider-billing';
  readonly requestBaseUnits: number;
  readonly incomingRequestsInCurrentMinute: number;
  readonly incomingRequestsPerMinuteLimit: number;
  readonly sessionRequestCount: number;
  readonly sessionRequestLimit: number;
  readonly incomingRequestCount: number;
  readonly outgoingRequestCount: number;
  readonly budgetUnitsUsed: number;
  readonly budgetUnitsLimit: number;
  readonly degradedCount: number;
  readonly degradationReasonCounts: Readonly<Partial<Record<TranslationRefusal, number>>>;
}

export const PUBLIC_CHAT_COUNTERS = [
  'receivedCount',
  'droppedCount',
  'translatedCount',
  'translationFailedCount',
  'matchedCount',
  'sentCount',
  'manualSentCount',
  'automaticSentCount',
  'failedCount',
  'throttledCount',
  'reconnectCount',
] as const;
export type PublicChatCounter = (typeof PUBLIC_CHAT_COUNTERS)[number];

/** Keeps the chat from working until the seller mends it: a missing account or key, or a key that was refused. */
export interface ChatProblem {
  readonly text: string;
  /** Where it is mended: in the chat's own settings, or with the key that translates for it. */
  readonly area: 'public-chat' | 'chat-translation';
}

/** A new key would not help. After a top-up, the next comment is translated again. */
export const CHAT_UNPAID = '千问接口欠费、额度用完或没有实名认证。请充值或认证，并在千问的控制台关掉“免费额度用完即停”';

/** The counters and times of a finished run stay until the next start. A time is ISO text, or empty. */
export interface PublicChatStatus extends Readonly<Record<PublicChatCounter, number>> {
  readonly enabled: boolean;
  readonly running: boolean;
  /** Concerns only the automatic replies. */
  readonly paused: boolean;
  readonly provider: 'vodivezi';
  readonly channelConfigured: boolean;
  readonly connectionState: ChatConnectionState;
  /** The relay has confirmed the room on the current socket. */
  readonly actualProviderConnection: boolean;
  readonly lastConnectedAt: string;
  readonly lastMessageAt: string;
  readonly lastSentAt: string;
  readonly lastError: string;
  readonly problem: ChatProblem | null;
  readonly storedMessageCount: number;
  readonly preparedPreviewCount: number;
  readonly translationUsage: PublicChatTranslationUsage;
}

export interface PreflightCheck {
  readonly status: 'pass' | 'failed' | 'unknown' | 'not_run';
  readonly message: string;
}

export interface TestTranslationCheck extends PreflightCheck {
  readonly actualProviderCall?: true;
  readonly latencyMs?: number;
}

export interface PublicChatPreflightChecks {
  readonly configuration: PreflightCheck;
  readonly translation: PreflightCheck & {
    readonly incoming?: TestTranslationCheck;
    readonly outgoing?: TestTranslationCheck;
  };
  readonly transport: PreflightCheck;
  readonly replyPermission: PreflightCheck;
  readonly delivery: PreflightCheck;
}

export interface PublicChatPreflightResult {
  readonly ok: boolean;
  /** The check enters no room, so it never proves either of these two. */
  readonly ready: false;
  readonly actualProviderConnection: false;
  readonly latencyMs: number;
  readonly checks: PublicChatPreflightChecks;
  readonly status: PublicChatStatus;
}
