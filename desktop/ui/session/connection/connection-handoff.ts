// The two reasons to replace a working connection in a pause of the speech: new terms, and its age. Both are Qwen's only.
import { errorMessage } from '../../../src/shared/errors.ts';
import { mergeTermPhrases, type PhraseMap } from '../../../src/shared/memory/term-phrases.ts';
import type { AudioClass } from '../../audio/upload/audio-queue.ts';
import { SESSION_REFUSALS } from '../../messages/session-refusals.ts';
import { elapsedMs } from '../events/rounding.ts';
import { NOTICES_WITHIN_MS } from '../hearing/assumptions.ts';
import type { ProviderHearing } from '../hearing/provider-hearing.ts';
import type { ProviderVoice } from '../output/voices/provider-voice.ts';
import type { MessageRouter } from '../sentences/message-router.ts';
import { START_CANCELLED, type SessionContext } from '../session-context.ts';
import type { SessionEnding } from '../stop/session-ending.ts';
import type { ProviderConnector, Replacement } from './provider-connector.ts';
import type { ProviderLink } from './provider-link.ts';

const CORRECTION_QUIET_MS = 500;
/** A provider that has been silent for this long is not going to send what it still owes. */
const ANSWER_WAIT_MS = 15_000;

interface Neighbours {
  readonly ctx: SessionContext;
  readonly connector: ProviderConnector;
  readonly ending: SessionEnding;
  readonly hearing: ProviderHearing;
  readonly link: ProviderLink;
  readonly providerVoice: ProviderVoice;
  readonly router: MessageRouter;
}

export interface CorrectionResult {
  readonly confirmed: true;
  readonly phraseCount: number;
  readonly strategy: 'automatic-session-handoff';
}

export class ConnectionHandoff {
  readonly #parts: Neighbours;
  #inProgress = false;

  constructor(parts: Neighbours) {
    this.#parts = parts;
  }

  get inProgress(): boolean {
    return this.#inProgress;
  }

  async applySessionCorrection(corrections: PhraseMap): Promise<CorrectionResult> {
    const { ctx, link } = this.#parts;
    if (ctx.settings.apiSource === 'platform')
      throw new Error('平台接口请先停止并结算，更新词典后重新开播；本场不支持双连接纠错');
    if (ctx.provider !== 'qwen') throw new Error(SESSION_REFUSALS.correctionUnsupported);
    if (!this.#canReplace) throw new Error(SESSION_REFUSALS.correctionNotReady);
    if (this.#inProgress) throw new Error(SESSION_REFUSALS.correctionUnderWay);
    const isStillSafe = this.#findPause(CORRECTION_QUIET_MS);
    if (!isStillSafe) throw new Error(SESSION_REFUSALS.correctionNeedsPause);

    const pairs = mergeTermPhrases(corrections);
    const phrases = mergeTermPhrases(link.phrases, pairs);
    await this.#replace({ phrases, handoffReason: 'correction' }, isStillSafe).catch((cause: unknown) => {
      if (errorMessage(cause) !== START_CANCELLED) throw cause;
      // New speech, a fault or a pause has cancelled the handshake, and that code tells the seller nothing.
      throw new Error(this.#canReplace ? SESSION_REFUSALS.correctionNeedsPause : SESSION_REFUSALS.correctionNotReady, {
        cause,
      });
    });
    return { confirmed: true, phraseCount: Object.keys(pairs).length, strategy: 'automatic-session-handoff' };
  }

  /** A platform session has one ticket for one connection, so it never rolls over. */
  rolloverWhenDue(audioClass: AudioClass): void {
    const { ctx, hearing, link, router } = this.#parts;
    const { lifecycle } = link;
    const { outputSettled } = router.stream;
    const possible = ctx.provider === 'qwen' && ctx.settings.apiSource !== 'platform';
    if (!possible || this.#inProgress || !hearing.takesAudio || !this.#canReplace) return;
    const isDue =
      lifecycle.shouldRollover(ctx.now(), audioClass, outputSettled) ||
      (lifecycle.rolloverDue(ctx.now()) && outputSettled && this.#providerHearsPause);
    const isStillSafe = isDue && this.#findPause();
    if (isStillSafe) hearing.replaceOrAsk(() => void this.#rollOver(isStillSafe));
  }

  get #canReplace(): boolean {
    return this.#parts.link.usable && !this.#parts.ending.begun;
  }

  /** A handoff drops what is not uploaded whole or not answered. What has arrived is still shown and played. */
  get #sentenceUnderWay(): boolean {
    const { hearing, link, providerVoice, router } = this.#parts;
    const answerDue = link.lifecycle.speech.translationDue || router.stream.voiceDue;
    return (
      hearing.mayHoldUnheardSpeech || (answerDue && router.sinceLastEventMs < ANSWER_WAIT_MS) || providerVoice.receiving
    );
  }

  /** No speech is noticed or owed. Our detector takes music and the talk of helpers for speech without end. */
  get #providerHearsPause(): boolean {
    const { ctx, link, router } = this.#parts;
    const { lifecycle } = link;
    const listenedMs = lifecycle.sessionAge(ctx.now()) ?? 0;
    return !lifecycle.speech.translationDue && Math.min(listenedMs, router.sinceLastEventMs) >= NOTICES_WITHIN_MS;
  }

  /** Returns null when the seller may be speaking, else the test whether the pause still lasts. */
  #findPause(quietMs?: number): (() => boolean) | null {
    const { ctx, link } = this.#parts;
    const { lifecycle } = link;
    const checkpoint = lifecycle.createSafeHandoffCheckpoint(ctx.now(), quietMs);
    const isPause = () =>
      (checkpoint !== null && lifecycle.isSafeHandoffCheckpointCurrent(checkpoint)) || this.#providerHearsPause;
    const isSafe = () => isPause() && !this.#sentenceUnderWay;
    return isSafe() ? isSafe : null;
  }

  async #rollOver(isStillSafe: () => boolean): Promise<void> {
    const { ctx, link } = this.#parts;
    const { events, now } = ctx;
    const { lifecycle } = link;
    const startedAtMs = now();
    if (!lifecycle.beginRollover()) return;
    const previousSessionAgeMs = lifecycle.sessionAge(startedAtMs);
    events.record('provider.translation_rollover_attempt', { previousSessionAgeMs });
    try {
      await this.#replace({ phrases: link.phrases, handoffReason: 'proactive-rollover' }, isStillSafe);
      lifecycle.completeRollover(now());
      const handoffLatencyMs = elapsedMs(startedAtMs, now());
      events.record('provider.translation_rollover_completed', { previousSessionAgeMs, handoffLatencyMs });
    } catch (error) {
      lifecycle.failRollover(now());
      events.record('provider.translation_rollover_failed', {
        previousSessionAgeMs,
        errorDetailLength: errorMessage(error).length,
        oldSessionPreserved: link.isOpen,
      });
    }
  }

  async #replace(replacement: Replacement, isStillSafe: () => boolean): Promise<void> {
    this.#inProgress = true;
    try {
      await this.#parts.connector.replace(replacement, isStillSafe);
    } finally {
      this.#inProgress = false;
    }
  }
}
