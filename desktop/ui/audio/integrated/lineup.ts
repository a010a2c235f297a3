// Owns the open sentences: their order, which one receives packets, which one is heard, and how each one ends.
import { BoundedSet } from '../../../src/shared/bounded.ts';
import type { Notify } from '../playback/guarded-callbacks.ts';
import type {
  DropReason,
  IntegratedPlayerCallbacks,
  PlayerSettings,
  SentenceFault,
  StopReason,
} from './player-options.ts';
import { SentenceAudio } from './sentence-audio.ts';
import type { IntegratedSentencePlan as Plan } from './sentence-plan.ts';
import type { PcmChunk } from './sentence-track.ts';

export interface WithdrawalResult {
  readonly droppedSentences: number;
  readonly droppedChunks: number;
}

export interface SubtitleOnlyRequestResult extends WithdrawalResult {
  readonly currentProtected: boolean;
}

export interface AcousticRecoveryFlushResult extends SubtitleOnlyRequestResult {
  readonly protectedItemId: string | null;
  readonly acceptingSpeech: boolean;
}

interface LineupOptions {
  readonly settings: PlayerSettings;
  readonly notify: Notify<IntegratedPlayerCallbacks>;
  /** Decides which sentence presents, and schedules whatever may play now. */
  readonly presentation: (lineup: Lineup) => void;
  readonly onCompleted: () => void;
}

const RETIRED_UNIT_LIMIT = 64;

export class Lineup {
  readonly settings: PlayerSettings;
  readonly notify: Notify<IntegratedPlayerCallbacks>;
  readonly audio: SentenceAudio;
  readonly #plans = new Set<Plan>();
  readonly #retiredTextUnitIds = new BoundedSet<string>(RETIRED_UNIT_LIMIT);
  readonly #options: LineupOptions;
  #receivingPlan: Plan | null = null;
  #activePlan: Plan | null = null;
  #subtitleOnlyRequested = false;
  #stopped = false;
  #subtitleOnlyReadyNotified = false;
  #scheduling = false;

  constructor(options: LineupOptions) {
    const { settings, notify } = options;
    this.#options = options;
    this.settings = settings;
    this.notify = notify;
    this.audio = new SentenceAudio({
      settings,
      notify,
      plans: this.#plans,
      onChunkEnded: (plan) => this.advance(plan),
      onUnplayable: (plan, chunk) => this.failScheduling(plan, chunk),
    });
  }

  get plans(): ReadonlySet<Plan> {
    return this.#plans;
  }

  /** The sentence that the provider's packets belong to. */
  get receivingPlan(): Plan | null {
    return this.#receivingPlan;
  }

  /** The sentence that is heard first, and that is kept when others are dropped. */
  get activePlan(): Plan | null {
    return this.#activePlan;
  }

  get subtitleOnlyRequested(): boolean {
    return this.#subtitleOnlyRequested;
  }

  get stopped(): boolean {
    return this.#stopped;
  }

  planOfUnit(textUnitId: string): Plan | undefined {
    return [...this.#plans].find((plan) => plan.text.unitId === textUnitId);
  }

  /** Whether the unit's sentence was completed recently. */
  isRetiredUnit(textUnitId: string): boolean {
    return this.#retiredTextUnitIds.has(textUnitId);
  }

  /** Appends a sentence, which receives the provider's packets from now on. */
  startReceiving(plan: Plan): void {
    this.#plans.add(plan);
    this.#receivingPlan = plan;
  }

  endReceiving(): void {
    this.#receivingPlan = null;
  }

  reportDrop(reason: DropReason, itemId?: string, chunks: readonly PcmChunk[] = []): void {
    const plan = [...this.#plans].find(({ id }) => id === itemId);
    const sentence = plan?.reference ?? (itemId !== undefined && { itemId });
    const decodedSamples = chunks.reduce((total, { samples }) => total + samples.length, 0);
    this.notify('onDrop', { reason, ...sentence, chunkCount: chunks.length, decodedSamples });
  }

  pump(): void {
    this.#schedule(() => this.#options.presentation(this));
  }

  /** Moves playback on after a chunk of the sentence has ended, or after the sentence was closed or aborted. */
  advance(plan: Plan): void {
    if (plan === this.#activePlan) this.#schedule(() => this.audio.drain(plan));
    this.pump();
    this.completeIfReady(plan);
  }

  /** Returns false when the owner could not show the subtitle. */
  present(plan: Plan): boolean {
    this.#activePlan = plan;
    return this.notify('onSubtitle', { ...plan.text.item });
  }

  endPresentation(plan: Plan): void {
    if (plan !== this.#activePlan) return;
    this.#activePlan = null;
    this.notify('onSubtitle', null);
  }

  /** Returns the number of dropped chunks. Audio that is already on the graph keeps playing. */
  abort(plan: Plan, reason: DropReason): number {
    const dropped = plan.abort();
    if (dropped.length > 0) this.reportDrop(reason, plan.id, dropped);
    return dropped.length;
  }

  /** Silences a sentence whose audio or text cannot be trusted. It stays in the line until the provider closes it. */
  silence(plan: Plan, fault: SentenceFault): void {
    this.abort(plan, fault);
    this.audio.cancel(plan, fault);
    this.endPresentation(plan);
  }

  failScheduling(plan: Plan, chunk: PcmChunk): void {
    plan.markScheduleFailed();
    this.reportDrop('webaudio-schedule-failed', plan.id, [chunk]);
    this.silence(plan, 'webaudio-schedule-failed');
    this.notify('onError', '厂商一体式声音无法安全安排，已停止后续译音，避免字幕与声音错句');
    this.requestSubtitleOnly();
  }

  /** Ends a sentence that the provider will never close. */
  terminate(plan: Plan, fault: SentenceFault): void {
    this.abort(plan, 'severe-backlog-future-sentence');
    this.audio.cancel(plan, fault);
    this.#complete(plan);
  }

  completeIfReady(plan: Plan): void {
    if (plan.isPlayedOut) this.#complete(plan);
  }

  requestSubtitleOnly({ quiet = false } = {}): SubtitleOnlyRequestResult {
    if (this.#stopped) return { currentProtected: false, droppedSentences: 0, droppedChunks: 0 };
    this.#subtitleOnlyRequested = true;
    const dropped = this.#waitingPlans().filter((plan) => plan.isLive);
    const droppedChunks = this.#abortAll(dropped, 'severe-backlog-future-sentence');
    for (const plan of dropped) this.completeIfReady(plan);
    if (!quiet) this.checkSubtitleOnlyReady();
    return { currentProtected: this.#activePlan !== null, droppedSentences: dropped.length, droppedChunks };
  }

  checkSubtitleOnlyReady(): void {
    if (this.#stopped || !this.#subtitleOnlyRequested || this.#activePlan || this.#subtitleOnlyReadyNotified) return;
    this.#subtitleOnlyReadyNotified = true;
    this.notify('onSubtitleOnlyReady');
  }

  /** Unlike `requestSubtitleOnly`, this drops nothing yet and reports nothing. */
  refuseNewSentences(): void {
    this.#subtitleOnlyRequested = true;
  }

  /** Closes every sentence and drops all but the active one, which plays the audio that has arrived. */
  keepOnlyActive(): AcousticRecoveryFlushResult {
    const active = this.#activePlan;
    active?.seal();
    const dropped = this.#silenceAll(this.#waitingPlans());
    if (active) this.advance(active);
    return {
      ...dropped,
      currentProtected: active !== null,
      protectedItemId: active?.id ?? null,
      acceptingSpeech: !this.#stopped && !this.#subtitleOnlyRequested,
    };
  }

  /** Ends the sentences of these units, whatever they still have on the graph. All others play on. */
  withdraw(textUnitIds: readonly string[]): WithdrawalResult {
    return this.#silenceAll([...this.#plans].filter(({ text }) => text.unitId && textUnitIds.includes(text.unitId)));
  }

  /** Silences and removes every sentence. Nothing is scheduled afterwards. */
  stop(reason: StopReason): void {
    this.#stopped = true;
    for (const plan of this.#plans) {
      plan.complete();
      this.abort(plan, `${reason}-buffered-audio`);
      this.audio.cancel(plan, reason);
    }
    this.#plans.clear();
    this.#activePlan = null;
    this.notify('onSubtitle', null);
  }

  #silenceAll(plans: readonly Plan[]): WithdrawalResult {
    for (const plan of plans) plan.seal();
    const droppedChunks = this.#abortAll(plans, 'acoustic-recovery-future-sentence');
    for (const plan of plans) this.audio.cancel(plan, 'acoustic-input-recovery');
    for (const plan of plans) this.completeIfReady(plan);
    return { droppedSentences: plans.length, droppedChunks };
  }

  #waitingPlans(): Plan[] {
    return [...this.#plans].filter((plan) => plan !== this.#activePlan);
  }

  /** Aborts all before any is completed: completing one would let the next of them start to play. */
  #abortAll(plans: readonly Plan[], reason: DropReason): number {
    return plans.reduce((dropped, plan) => dropped + this.abort(plan, reason), 0);
  }

  /** Skips a nested call from a callback, so that chunks keep their order. The outer call does that work. */
  #schedule(work: () => void): void {
    if (this.#scheduling || this.#stopped) return;
    this.#scheduling = true;
    work();
    this.#scheduling = false;
  }

  #complete(plan: Plan): void {
    if (plan.flags.completed) return;
    plan.complete();
    this.#plans.delete(plan);
    if (plan === this.#receivingPlan) this.#receivingPlan = null;
    if (plan.text.unitId) this.#retiredTextUnitIds.add(plan.text.unitId);
    this.endPresentation(plan);
    this.notify('onSentenceDone', plan.outcome());
    this.pump();
    this.checkSubtitleOnlyReady();
    this.#options.onCompleted();
  }
}
