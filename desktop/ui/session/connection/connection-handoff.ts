// The two reasons to replace a working connection in a pause of the speech: new terms, and its age. Both are Qwen's only.
import { errorMessage } from '../../../src/shared/errors.ts';
import { mergeTermPhrases, type PhraseMap } from '../../../src/shared/memory/term-phrases.ts';
import { LIVE_NOTICES } from '../../messages/live-notices.ts';
import { elapsedMs } from '../events/rounding.ts';
import type { Parts } from '../session-parts.ts';
import type { Replacement } from './provider-connector.ts';
import type { AudioClass } from './translation-connection-lifecycle.ts';

const CORRECTION_QUIET_MS = 500;

type Neighbours = Parts<'connector' | 'link' | 'providerVoice' | 'router' | 'stopper'>;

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
    const { ctx, link, stopper } = this.#parts;
    if (ctx.settings.apiSource === 'platform')
      throw new Error('平台接口请先停止并结算，更新词典后重新开播；本场不支持双连接纠错');
    if (ctx.provider !== 'qwen') throw new Error(LIVE_NOTICES.correctionUnsupported);
    if (!link.usable || stopper.begun) throw new Error(LIVE_NOTICES.correctionNotReady);
    if (this.#inProgress) throw new Error(LIVE_NOTICES.correctionUnderWay);
    const handoffCheckpoint = link.lifecycle.createSafeHandoffCheckpoint(ctx.now(), CORRECTION_QUIET_MS);
    if (handoffCheckpoint === null) throw new Error(LIVE_NOTICES.correctionNeedsPause);

    const pairs = mergeTermPhrases(corrections);
    const phrases = mergeTermPhrases(ctx.memoryContext.phrases, pairs);
    await this.#replace({ phrases, handoffReason: 'correction', handoffCheckpoint });
    return { confirmed: true, phraseCount: Object.keys(pairs).length, strategy: 'automatic-session-handoff' };
  }

  /** A platform session has one ticket for one connection, so it never rolls over. */
  rolloverWhenDue(audioClass: AudioClass): void {
    const { ctx, link, providerVoice, router, stopper } = this.#parts;
    const possible = ctx.provider === 'qwen' && ctx.settings.apiSource !== 'platform';
    if (!possible || stopper.begun || this.#inProgress || !link.usable) return;
    // A sentence's voice keeps arriving for seconds after its text is final, and a handoff would cut it off.
    const outputSettled = router.stream.outputSettled && !providerVoice.receiving;
    if (link.lifecycle.shouldRollover(ctx.now(), audioClass, outputSettled)) void this.#rollOver();
  }

  async #rollOver(): Promise<void> {
    const { ctx, link } = this.#parts;
    const { events, now } = ctx;
    const { lifecycle } = link;
    const startedAtMs = now();
    const handoffCheckpoint = lifecycle.createSafeHandoffCheckpoint(startedAtMs);
    if (handoffCheckpoint === null || !lifecycle.beginRollover()) return;
    const previousSessionAgeMs = lifecycle.sessionAge(startedAtMs);
    events.record('provider.translation_rollover_attempt', { previousSessionAgeMs });
    try {
      await this.#replace({ phrases: link.phrases, handoffReason: 'proactive-rollover', handoffCheckpoint });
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

  async #replace(replacement: Replacement): Promise<void> {
    this.#inProgress = true;
    try {
      await this.#parts.connector.replace(replacement);
    } finally {
      this.#inProgress = false;
    }
  }
}
