// The blind test: before a session's microphone opens, the host freezes everything that can shape the session.
import type { Settings } from '../host/settings.ts';
import type { MemorySessionContext } from '../memory/session-memory-types.ts';
import type { ProviderId } from '../providers/provider-types.ts';

/** What the start of a session fixes for its freeze. */
export interface BlindTestRuntimeContext {
  readonly settingsSnapshot: Settings;
  readonly preflightProviderCallObserved: boolean;
  readonly priorSegmentBlindSampleMayHaveBeenObserved: boolean;
  readonly publicChatStartDispatchedBeforeFreeze: boolean;
}

export interface BlindTestFreezeRequest {
  readonly sessionId: string;
  readonly sessionMemory: Partial<MemorySessionContext>;
}

export interface BlindTestFreezeResult {
  readonly enabled: true;
  readonly verified: true;
  readonly segmentIndex: number;
  readonly effectiveProvider: ProviderId;
  /** Of the text of `freeze.json`. */
  readonly sha256: string;
  readonly aggregateSha256: string;
  readonly sessionIdSha256: string;
  /** The answer comes from an earlier request of the same session. */
  readonly duplicate?: true;
}
