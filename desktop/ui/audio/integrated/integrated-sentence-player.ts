// Plays the provider's own translated speech sentence by sentence. It drops audio rather than play it under the wrong text.
import type { Timer } from '../../../src/shared/timers.ts';
import { DRAIN_GRACE_MS } from '../playback/pcm-playback.ts';
import { futureQueuedAudioMs } from './backlog.ts';
import { guardPlayerCallbacks } from './callback-guard.ts';
import { presentDirectly } from './direct-presentation.ts';
import { Intake } from './intake.ts';
import {
  Lineup,
  type AcousticRecoveryFlushResult,
  type SubtitleOnlyRequestResult,
  type WithdrawalResult,
} from './lineup.ts';
import {
  completeConfig,
  type IntegratedPlayerCallbacks,
  type IntegratedSentenceItem,
  type IntegratedSentencePlayerConfig,
  type SentenceTextUpdate,
  type StopReason,
  type TextUnit,
} from './player-options.ts';
import { presentInSequence } from './sequential-presentation.ts';
import { updateTexts } from './text-updates.ts';

export type IntegratedPlayerSnapshot = ReturnType<IntegratedSentencePlayer['snapshot']>;

export class IntegratedSentencePlayer {
  readonly #lineup: Lineup;
  readonly #intake: Intake;
  #drain: PromiseWithResolvers<void> | null = null;
  #drainTimer: Timer | null = null;

  constructor(callbacks: IntegratedPlayerCallbacks, config: IntegratedSentencePlayerConfig) {
    this.#lineup = new Lineup({
      settings: completeConfig(config),
      notify: guardPlayerCallbacks(callbacks),
      presentation: config.directPresentation ? presentDirectly : presentInSequence,
      onCompleted: () => this.#settleDrain(),
    });
    this.#intake = new Intake(this.#lineup);
  }

  /** Finish the previous sentence first. Returns false for a refused sentence, which must still be finished. */
  startSentence(item: IntegratedSentenceItem, unit: TextUnit | string = {}): boolean {
    return this.#intake.start(item, typeof unit === 'string' ? { textUnitId: unit } : unit);
  }

  /** Reaches any open sentence of the update's unit, also one that is finished and still playing. */
  updateReceivingSentence(update: SentenceTextUpdate): boolean {
    return updateTexts(this.#lineup, update);
  }

  /** The samples are held, not copied. All packets of a sentence have one sample rate. */
  pushPcm(samples: Int16Array, sampleRate: number): boolean {
    return this.#intake.push({ samples, sampleRate });
  }

  /** Returns true when audio of the sentence was scheduled and the sentence was not aborted. */
  finishSentence(): boolean {
    return this.#intake.finish();
  }

  /** The sentence being heard plays to its end, and no later one is played. This cannot be undone. */
  requestSubtitleOnly(_reason = 'severe-backlog', quiet = false): SubtitleOnlyRequestResult {
    return this.#lineup.requestSubtitleOnly({ quiet });
  }

  /** For a lost connection, on whose successor these sentences come again whole. Even one that is being heard ends. */
  withdrawUnfinished(textUnitIds: readonly string[]): WithdrawalResult {
    this.#intake.reset();
    return this.#lineup.withdraw(textUnitIds);
  }

  /** Only the sentence that is being heard plays on, and new sentences may follow it. */
  flushPendingForAcousticRecovery(): AcousticRecoveryFlushResult {
    this.#intake.reset();
    return this.#lineup.keepOnlyActive();
  }

  /** Ends the player like `stop`, but first plays the audio that has arrived for the sentence being heard. */
  drainCurrentReceivedAudio(): Promise<void> {
    if (this.#drain) return this.#drain.promise;
    this.#drain = Promise.withResolvers();
    this.#intake.close();
    this.#lineup.refuseNewSentences();
    this.flushPendingForAcousticRecovery();
    this.#drainTimer = this.#lineup.settings.timers.setTimer(() => this.stop(), this.queuedAudioMs() + DRAIN_GRACE_MS);
    this.#settleDrain();
    return this.#drain.promise;
  }

  /** Checks every deadline once. Returns true when one had passed. */
  tick(now = this.#lineup.settings.now()): boolean {
    return this.#intake.tick(now);
  }

  /** Returns false when the unit has no open sentence, or its subtitle or audio has already started. */
  rejectSentenceForTranslationSafety(textUnitId: string): boolean {
    return this.#intake.withholding.reject(textUnitId.trim());
  }

  ignoreNextProviderSentenceForTranslationSafety(textUnitId: string): boolean {
    return this.#intake.withholding.withhold(textUnitId.trim());
  }

  /** How far the audience is behind the provider. */
  queuedAudioMs(): number {
    return this.#lineup.audio.queuedAudioMs;
  }

  /** The audio that is not scheduled yet, without that of the current sentence. */
  futureQueuedAudioMs(): number {
    return futureQueuedAudioMs(this.#lineup);
  }

  isNaturallyIdle(): boolean {
    return !this.#lineup.stopped && this.#lineup.plans.size === 0 && !this.#intake.ignoredSentenceOpen;
  }

  snapshot() {
    const lineup = this.#lineup;
    const plans = [...lineup.plans].map((plan) => plan.snapshot());
    return {
      stopped: lineup.stopped,
      subtitleOnlyRequested: lineup.subtitleOnlyRequested,
      ignoredSentenceOpen: this.#intake.ignoredSentenceOpen,
      receivingItemId: lineup.receivingPlan?.id ?? null,
      activeItemId: lineup.activePlan?.id ?? null,
      planCount: plans.length,
      pendingChunkCount: plans.reduce((total, plan) => total + plan.pendingChunkCount, 0),
      scheduledSourceCount: plans.reduce((total, plan) => total + plan.scheduledSourceCount, 0),
      naturallyIdle: this.isNaturallyIdle(),
      plans,
    };
  }

  /** A stopped player cannot be restarted: the owner creates a new one. */
  stop(reason: StopReason = 'session-stop'): void {
    if (this.#lineup.stopped) return;
    this.#intake.close();
    this.#intake.reset();
    this.#lineup.stop(reason);
    this.#settleDrain();
  }

  #settleDrain(): void {
    if (!this.#lineup.stopped && !this.isNaturallyIdle()) return;
    this.#lineup.settings.timers.clearTimer(this.#drainTimer);
    this.#drain?.resolve();
  }
}
