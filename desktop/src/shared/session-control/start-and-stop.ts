// What the main window sends to start a live session, and what it gets back from a start and a stop.
import type { BootstrapReply } from '../bridge/bootstrap.ts';
import type { ConnectionMode, MemoryScope, OutputMode, Settings } from '../host/settings.ts';
import type { PlatformConnectionView, PlatformSettlement } from '../membership/membership-platform-types.ts';
import type { TranslationTuning } from '../membership/membership-types.ts';
import type { CorrectionReview } from '../memory/session-memory-types.ts';
import type { ProviderId } from '../providers/provider-types.ts';
import type { EndedRuntimeSession, RuntimeSessionRecord } from './runtime-session.ts';

/** How long the page goes on with what was said before a stop. The host ends only a page that takes longer. */
export const LAST_WORDS_LIMIT_MS = 120_000;

/** Why a standby session may take over from the primary provider. */
export const FAILOVER_REASON_CODES = ['runtime_primary_reconnect_exhausted', 'runtime_primary_rapid_close'] as const;

export interface RuntimeStartMetadata {
  readonly apiSource?: Settings['apiSource'];
  /** The quote that the seller confirmed for this platform start. */
  readonly hostedQuoteId?: string | null;
  /** True is refused. */
  readonly rehearsal?: boolean;
  readonly connectionMode?: ConnectionMode;
  readonly provider?: ProviderId;
  readonly voiceProvider?: ProviderId | null;
  /** The saved connections that the page believes to be selected. */
  readonly apiConnectionId?: string | null;
  readonly voiceApiConnectionId?: string | null;
  /** This field and the next three belong to a standby takeover. */
  readonly fallbackUsed?: boolean;
  readonly failoverReasonCode?: (typeof FAILOVER_REASON_CODES)[number] | null;
  readonly previousSessionId?: string;
  readonly failoverConfirmationToken?: string;
  /** This field and the next are read only during a blind test. */
  readonly preflightProviderCallObserved?: boolean;
  readonly priorSegmentBlindSampleMayHaveBeenObserved?: boolean;
  readonly sourceLanguage?: string;
  readonly targetLanguage?: string;
  readonly outputMode?: OutputMode;
  readonly proxyBaseUrl?: string;
  readonly presenterStyle?: string;
  readonly memoryScope?: MemoryScope;
}

export interface RuntimeStartResult extends RuntimeSessionRecord {
  /** False: the session runs, but its sentences are not saved. */
  readonly historyAvailable: boolean;
  readonly translationTuning: TranslationTuning | null;
  /** The disclosure that a separate voice speaks first. */
  readonly aiOpeningText: string | null;
  readonly publicChat: BootstrapReply['publicChatStatus'];
  /** Only for a platform session. */
  readonly hosted?: PlatformConnectionView;
}

/** The record's fields are missing when there was only a platform session to stop. */
export interface RuntimeStopResult extends Partial<EndedRuntimeSession> {
  readonly hostedStopState: PlatformSettlement['state'] | null;
  readonly hostedStopSessionId: string | null;
  /** Null when no session has ended, or its memory failed. */
  readonly correctionReview: CorrectionReview | null;
}

export type SourceWitnessStopReply =
  | { readonly accepted: true; readonly exitScheduled: true; readonly duplicate: boolean }
  | {
      readonly accepted: false;
      readonly exitScheduled: false;
      readonly reasonCode: 'not-source-witness' | 'runtime-still-active' | 'stop-not-durable';
    };
