// Puts a sentence's packets on the graph: shortens pauses, raises the speed, and schedules them after earlier audio.
import type { Notify } from '../playback/guarded-callbacks.ts';
import { schedulePcm, type ScheduledChunk } from '../playback/pcm-playback.ts';
import { directCatchUpRate, NEARLY_DRY_MS, sequentialCatchUpRate } from './catch-up.ts';
import type { CancelReason, IntegratedPlayerCallbacks, PlayerSettings } from './player-options.ts';
import { pendingAudioMs, type IntegratedSentencePlan as Plan } from './sentence-plan.ts';
import type { PcmChunk } from './sentence-track.ts';

interface SentenceAudioOptions {
  readonly settings: PlayerSettings;
  readonly notify: Notify<IntegratedPlayerCallbacks>;
  readonly plans: ReadonlySet<Plan>;
  /** Also called for a chunk that was cancelled. */
  readonly onChunkEnded: (plan: Plan) => void;
  /** The graph or a compressor refused the chunk: the owner must abort the plan. */
  readonly onUnplayable: (plan: Plan, chunk: PcmChunk) => void;
}

/** Any callback may abort a plan, so each step checks again that its plan is still live. */
export class SentenceAudio {
  readonly #options: SentenceAudioOptions;
  #hasScheduled = false;

  constructor(options: SentenceAudioOptions) {
    this.#options = options;
  }

  /** What is scheduled ahead of the graph's clock, and what waits in plans. */
  get queuedAudioMs(): number {
    return Math.round(this.#msUntil(this.#latestEndAt()) + pendingAudioMs(this.#options.plans));
  }

  playPending(plan: Plan): void {
    const { settings, onUnplayable } = this.#options;
    while (plan.isLive && plan.hasPendingAudio) {
      const chunk = plan.track.dequeue()!;
      try {
        this.#playAtPace(plan, settings.directPresentation ? plan.track.shortenPauses(chunk) : chunk);
      } catch {
        // A compressor refused the sample rate.
        onUnplayable(plan, chunk);
      }
    }
  }

  /** Schedules the waiting chunks, and flushes the compressor when the scheduled audio is about to run out. */
  drain(plan: Plan): void {
    this.playPending(plan);
    if (plan.isClosed || this.#msUntil(plan.track.lastScheduledEndAt) <= NEARLY_DRY_MS) this.#flushCompressor(plan);
  }

  /** Schedules the samples that the two compressors still hold for a closed sentence. */
  playRest(plan: Plan): void {
    const heldPause = plan.track.finishPauses();
    this.#flushCompressor(plan);
    if (heldPause) this.#schedule(plan, heldPause);
  }

  cancel(plan: Plan, reason: CancelReason): void {
    for (const source of plan.track.sources) {
      plan.track.cancelSource(source);
      const remainingMs = Math.round(this.#msUntil(source.endAt));
      const durations = { remainingDurationMs: remainingMs, scheduledDurationMs: remainingMs };
      this.#options.notify('onNodeCancelled', { itemId: plan.id, ...durations, reason });
    }
  }

  #msUntil(graphTime: number | null): number {
    return Math.max(0, (graphTime ?? 0) - this.#options.settings.audioContext.currentTime) * 1000;
  }

  #latestEndAt(): number {
    let latest = -Infinity;
    for (const { track } of this.#options.plans) {
      for (const { endAt } of track.sources) latest = Math.max(latest, endAt);
    }
    return latest;
  }

  #chooseRate(plan: Plan): number {
    const { catchupPlayback, directPresentation, streamingAudio } = this.#options.settings;
    if (!catchupPlayback || !plan.started) return 1;
    if (directPresentation) return directCatchUpRate(this.queuedAudioMs);
    if (!streamingAudio) return 1;
    return sequentialCatchUpRate(this.#msUntil(plan.track.lastScheduledEndAt), plan.track.rate);
  }

  #playAtPace(plan: Plan, chunk: PcmChunk): void {
    if (chunk.samples.length === 0) return;
    const rate = this.#chooseRate(plan);
    if (!plan.track.isCompressingAt(rate, chunk.sampleRate)) this.#flushCompressor(plan);
    if (plan.isLive) this.#schedule(plan, plan.track.compress(chunk, rate));
  }

  #flushCompressor(plan: Plan): void {
    const finished = plan.track.finishCompression();
    if (!finished) return;
    const { output, ...figures } = finished;
    this.#options.notify('onTimeStretch', { ...plan.reference, ...figures });
    this.#schedule(plan, { samples: output, sampleRate: figures.sampleRate });
  }

  #schedule(plan: Plan, chunk: PcmChunk): void {
    if (!plan.isLive || chunk.samples.length === 0) return;
    const { settings, notify, onUnplayable } = this.#options;
    const { audioContext: graph, audioDestination: destination, startLeadSeconds } = settings;
    notify('onBeforeAudioSchedule', chunk.samples, chunk.sampleRate);
    if (!plan.isLive) return;
    // Read the clock after the callback: the time that the callback takes would otherwise shorten the lead.
    const { currentTime } = graph;
    const latestEndAt = this.#latestEndAt();
    const startAt = latestEndAt >= currentTime ? latestEndAt : currentTime + startLeadSeconds;
    const source = schedulePcm({ graph, destination, ...chunk, startAt, onEnded: (ended) => this.#ended(plan, ended) });
    if (source) this.#record(plan, chunk, source, (startAt - currentTime) * 1000);
    else onUnplayable(plan, chunk);
  }

  #record(plan: Plan, { samples, sampleRate }: PcmChunk, source: ScheduledChunk, scheduledDelayMs: number): void {
    const { notify } = this.#options;
    plan.track.addSource(source);
    notify('onAudioScheduled', {
      ...plan.reference,
      scheduledDurationMs: Math.round(source.durationMs),
      scheduledDelayMs: Math.round(scheduledDelayMs),
      sampleRate,
      decodedSamples: samples.length,
    });
    if (this.#hasScheduled) return;
    this.#hasScheduled = true;
    notify('onFirstAudioScheduled', { itemId: plan.id, scheduledDelayMs, startAtContextTime: source.startAt });
  }

  #ended(plan: Plan, source: ScheduledChunk): void {
    const { notify, onChunkEnded } = this.#options;
    if (plan.track.endSource(source)) {
      notify('onNodeEnded', { ...plan.reference, scheduledDurationMs: Math.round(source.durationMs) });
    }
    onChunkEnded(plan);
  }
}
