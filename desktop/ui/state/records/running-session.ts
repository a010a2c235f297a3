// The live session object, as the workbench and the shell see it. Its class lies in a higher folder.
import type { StandingFault } from '../../messages/live-notices.ts';

export interface ConnectionFacts {
  readonly reconnecting: boolean;
  readonly attempt: number;
  /** How much of the microphone's sound the line has yet to take. It keeps two minutes, and the rest is lost. */
  readonly unsentMs: number;
  /** How late the provider hears the rest, because of a slow line or because it is busy; 0 for a few seconds. */
  readonly heardLateMs: number;
  /** How late the microphone's sound has come to the page in the last seconds. */
  readonly soundDelayMs: number;
}

export interface RunningSession {
  /** Its stop is waiting for the last sentences. */
  readonly draining: boolean;
  readonly hasTranslationBeenReady: boolean;
  readonly translationRecoveryState: ConnectionFacts;
  readonly standingFault: StandingFault | null;
  /** The pause length that the provider confirmed; null without a usable connection. */
  readonly currentQwenSilenceDurationMs: number | null;
  /** An outage was too long for all that was said in it. True for a minute after it. */
  readonly hasLostSpeech: boolean;
  /** How far the voice is behind: what is translated and not heard yet. Null while that cannot be told. */
  readonly audienceQueuedMs: number | null;
  noteOutputDeviceLost(): void;
  /** Another service can be reached again. */
  noteNetworkReturned(): void;
  cancelExpectedSubtitleRender(): void;
  finishStopImmediately(): void;
  interruptWalletAudioDrain(): void;
}
