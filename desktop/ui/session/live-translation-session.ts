// One running stretch of live translation, from a start or a resume to a stop or a pause. It is started only once.
import type { PhraseMap } from '../../src/shared/memory/term-phrases.ts';
import type { StandingFault } from '../messages/live-notices.ts';
import type { ConnectionFacts, RunningSession } from '../state/records/running-session.ts';
import { SLOW_DOWN_FROM_MS } from './audience-lag.ts';
import type { CorrectionResult } from './connection/connection-handoff.ts';
import { createSessionContext, type SessionPlan } from './session-context.ts';
import { createSessionParts, type SessionParts } from './session-parts.ts';
import type { SessionPorts } from './session-ports.ts';
import { standingFault } from './standing-fault.ts';
import { startSession, type StartOutcome } from './start/start-session.ts';

export class LiveTranslationSession implements RunningSession {
  readonly #parts: SessionParts;

  constructor(plan: SessionPlan, ports: SessionPorts) {
    this.#parts = createSessionParts(createSessionContext(plan, ports));
  }

  /** Fails with a text for the seller, or with `START_CANCELLED`. After a failure the owner must call `stop`. */
  start(): Promise<StartOutcome> {
    return startSession(this.#parts);
  }

  /** Finishes, speaks and saves what was said so far. A second call ends that at once. */
  stop(reason = 'user'): Promise<void> {
    return this.#parts.stopper.stop(reason);
  }

  /** A stop that drops whatever is unfinished. */
  pause(reason = 'user_pause'): Promise<void> {
    return this.#parts.stopper.stop(reason, { discard: true });
  }

  finishStopImmediately(): void {
    this.#parts.stopper.finishStopImmediately();
  }

  interruptWalletAudioDrain(): void {
    this.#parts.stopper.interruptWalletAudioDrain();
  }

  flushHistory(): Promise<void> {
    return this.#parts.router.closeHistory();
  }

  /** Moves to a new connection that knows these terms, besides those of the present one. */
  applySessionCorrection(phrases: PhraseMap): Promise<CorrectionResult> {
    return this.#parts.handoff.applySessionCorrection(phrases);
  }

  noteOutputDeviceLost(): void {
    this.#parts.output.surviveDeviceLoss();
  }

  noteNetworkReturned(): void {
    this.#parts.recovery.retrySoon();
  }

  cancelExpectedSubtitleRender(): void {
    this.#parts.progress.cancelExpectedSubtitleRender();
  }

  get draining(): boolean {
    return this.#parts.ending.drain?.active ?? false;
  }

  /** The stop has ended before all that was said was heard, or an outage has just cost some of it. */
  get leftSpeech(): boolean {
    const { ending, upload } = this.#parts;
    return upload.hasLostSpeech || (ending.drain?.leftSpeech ?? false);
  }

  get hasTranslationBeenReady(): boolean {
    return this.#parts.link.everReady;
  }

  get translationRecoveryState(): ConnectionFacts {
    const { hearing, microphone, recovery, upload } = this.#parts;
    return {
      reconnecting: this.#isOutage,
      attempt: recovery.attempt,
      unsentMs: upload.unsentMs,
      heardLateMs: hearing.delay.heardLateMs,
      soundDelayMs: microphone.delayMs,
    };
  }

  get standingFault(): StandingFault | null {
    return standingFault(this.#parts);
  }

  /** The pause after which Qwen ends a sentence, as it confirmed for the open connection. */
  get currentQwenSilenceDurationMs(): number | null {
    const { gate, link } = this.#parts;
    return link.usable && !gate.stopping ? link.qwenSilenceDurationMs : null;
  }

  get hasLostSpeech(): boolean {
    // In the next outage, nobody would hear what is said again.
    return this.#parts.upload.hasLostSpeech && !this.#isOutage;
  }

  get audienceQueuedMs(): number | null {
    const { hearing, providerVoice, separateVoice } = this.#parts;
    const queuedMs = providerVoice.player?.queuedAudioMs() ?? separateVoice.behindMs;
    // With little to play, the audience would seem to have caught up. A seller who speaks on and on is still told to pause.
    const isUnsure = hearing.delay.catchesUp || (queuedMs ?? 0) < SLOW_DOWN_FROM_MS;
    return hearing.delay.isLate && isUnsure ? null : queuedMs;
  }

  get #isOutage(): boolean {
    const { hearing, recovery } = this.#parts;
    return recovery.isOutage || hearing.signOfLife.hangs;
  }
}
