// The open sentences in their order, which one receives and which one is heard, and every way in which one ends.
import { BoundedSet } from '../../../src/shared/bounded.ts';
import type { Notify } from '../playback/guarded-callbacks.ts';
import type { DropReason, IntegratedPlayerCallbacks, PlayerSettings, SentenceFault } from './player-options.ts';
import { SentenceAudio } from './sentence-audio.ts';
import type { IntegratedSentencePlan as Plan, PcmChunk } from './sentence-plan.ts';

export interface SubtitleOnlyRequestResult {
  readonly currentProtected: boolean;
  readonly droppedSentences: number;
  readonly droppedChunks: number;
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
  readonly plans = new Set<Plan>();
  readonly retiredTextUnitIds = new BoundedSet<string>(RETIRED_UNIT_LIMIT);
  receivingPlan: Plan | null = null;
  /** The presenting sentence: the one that is heard first, and that is protected when others are dropped. */
  activePlan: Plan | null = null;
  /** Both for good. */
  subtitleOnlyRequested = false;
  stopped = false;
  readonly #options: LineupOptions;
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
      plans: this.plans,
      onChunkEnded: (plan) => this.advance(plan),
      onUnplayable: (plan, chunk) => this.failScheduling(plan, chunk),
    });
  }

  /** Every open sentence but the presenting one. */
  get waitingPlans(): Plan[] {
    return [...this.plans].filter((plan) => plan !== this.activePlan);
  }

  planOfUnit(textUnitId: string): Plan | undefined {
    return [...this.plans].find((plan) => plan.textUnitId === textUnitId);
  }

  reportDrop(reason: DropReason, itemId?: string, chunks: readonly PcmChunk[] = []): void {
    const plan = [...this.plans].find(({ item }) => item.id === itemId);
    const sentence = plan?.reference ?? (itemId !== undefined && { itemId });
    const decodedSamples = chunks.reduce((total, { samples }) => total + samples.length, 0);
    this.notify('onDrop', { reason, ...sentence, chunkCount: chunks.length, decodedSamples });
  }

  pump(): void {
    this.#schedule(() => this.#options.presentation(this));
  }

  /** Everything that may follow when less of a sentence is left to play or to wait for. */
  advance(plan: Plan): void {
    if (plan === this.activePlan) this.#schedule(() => this.audio.drain(plan));
    this.pump();
    this.completeIfReady(plan);
  }

  /** False when the owner could not show the subtitle. */
  present(plan: Plan): boolean {
    this.activePlan = plan;
    return this.notify('onSubtitle', { ...plan.item });
  }

  endPresentation(plan: Plan): void {
    if (plan !== this.activePlan) return;
    this.activePlan = null;
    this.notify('onSubtitle', null);
  }

  /** Gives how many chunks that dropped. Audio on the graph plays on. */
  abort(plan: Plan, reason: DropReason): number {
    const dropped = plan.abort();
    if (dropped.length > 0) this.reportDrop(reason, plan.item.id, dropped);
    return dropped.length;
  }

  /** All are aborted before the first completes, or the next of them would begin to present. */
  abortAll(plans: readonly Plan[], reason: DropReason): number {
    return plans.reduce((dropped, plan) => dropped + this.abort(plan, reason), 0);
  }

  /** Silences a sentence whose audio or text cannot be trusted. It stays in the line until the provider closes it. */
  silence(plan: Plan, fault: SentenceFault): void {
    this.abort(plan, fault);
    this.audio.cancel(plan, fault);
    this.endPresentation(plan);
  }

  failScheduling(plan: Plan, chunk: PcmChunk): void {
    plan.scheduleFailed = plan.audioAborted = true;
    this.reportDrop('webaudio-schedule-failed', plan.item.id, [chunk]);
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
    if (this.stopped) return { currentProtected: false, droppedSentences: 0, droppedChunks: 0 };
    this.subtitleOnlyRequested = true;
    const dropped = this.waitingPlans.filter((plan) => plan.isLive);
    const droppedChunks = this.abortAll(dropped, 'severe-backlog-future-sentence');
    for (const plan of dropped) this.completeIfReady(plan);
    if (!quiet) this.checkSubtitleOnlyReady();
    return { currentProtected: this.activePlan !== null, droppedSentences: dropped.length, droppedChunks };
  }

  checkSubtitleOnlyReady(): void {
    if (this.stopped || !this.subtitleOnlyRequested || this.activePlan || this.#subtitleOnlyReadyNotified) return;
    this.#subtitleOnlyReadyNotified = true;
    this.notify('onSubtitleOnlyReady');
  }

  /** Work that a callback sets off from within is left to the walk that is running: chunks must keep their order. */
  #schedule(work: () => void): void {
    if (this.#scheduling || this.stopped) return;
    this.#scheduling = true;
    work();
    this.#scheduling = false;
  }

  #complete(plan: Plan): void {
    if (plan.completed) return;
    plan.completed = true;
    plan.clearTimers();
    this.plans.delete(plan);
    if (plan === this.receivingPlan) this.receivingPlan = null;
    if (plan.textUnitId) this.retiredTextUnitIds.add(plan.textUnitId);
    this.endPresentation(plan);
    this.notify('onSentenceDone', plan.outcome());
    this.pump();
    this.checkSubtitleOnlyReady();
    this.#options.onCompleted();
  }
}
