// Plays cues strictly one after another, and the chunks of one cue without a gap. It knows nothing of sentences.
import type { AudioGraph, AudioStage } from '../playback/audio-graph.ts';
import type { Notify } from '../playback/guarded-callbacks.ts';
import { schedulePcm, type ScheduledChunk } from '../playback/pcm-playback.ts';
import { toThreeDecimals, type CompressionFigures, type TimeStretchMetric } from './catch-up.ts';
import type { SplitTtsCallbacks } from './player-options.ts';

/** How far ahead of the graph's clock audio starts, in seconds: a cue's first chunk, and one that came too late. */
const FIRST_CHUNK_LEAD = 0.025;
const UNDERFLOW_LEAD = 0.005;

interface SplitPlaybackPlan {
  metric: TimeStretchMetric;
  readonly pendingChunks: Int16Array[];
  readonly sources: Set<ScheduledChunk>;
  responseDone: boolean;
  lastScheduledEndAt: number | null;
}

interface PlaybackLineOptions {
  readonly sampleRate: number;
  readonly now: () => number;
  readonly output: () => { readonly graph: AudioGraph; readonly destination: AudioStage } | null;
  readonly notify: Notify<SplitTtsCallbacks>;
  /** Just before the cue's first chunk is scheduled. */
  readonly onCueStart: (itemId: string) => void;
  readonly onCueEnd: (metric: TimeStretchMetric) => void;
  /** The graph refused the audio: the owner must cancel the plan and end the cue. */
  readonly onCueUnplayable: (itemId: string) => void;
  /** Called last when a chunk has ended, after all other callbacks. */
  readonly onProgress: () => void;
}

/** Any callback may cancel plans, so each step checks again that its plan is still the playing one. */
export class PlaybackLine {
  readonly #options: PlaybackLineOptions;
  /** Keyed by cue id, in playing order. */
  readonly #plans = new Map<string, SplitPlaybackPlan>();
  #playing: SplitPlaybackPlan | null = null;
  #previousEndAt: number | null = null;
  #hasScheduled = false;

  constructor(options: PlaybackLineOptions) {
    this.#options = options;
  }

  get isEmpty(): boolean {
    return this.#plans.size === 0;
  }

  get scheduledSourceCount(): number {
    return this.#playing?.sources.size ?? 0;
  }

  get pendingChunkCount(): number {
    return this.#pendingChunks().length;
  }

  /** What is scheduled ahead of the graph's clock, and what waits in plans. */
  get queuedAudioMs(): number {
    const { output, sampleRate } = this.#options;
    const scheduled = Math.max(0, (this.#playing?.lastScheduledEndAt ?? 0) - (output()?.graph.currentTime ?? 0));
    const waiting = this.#pendingChunks().reduce((samples, chunk) => samples + chunk.length, 0) / sampleRate;
    return Math.round((scheduled + waiting) * 1000);
  }

  has(itemId: string): boolean {
    return this.#plans.has(itemId);
  }

  /** Makes a cue's plan, with its first audio. */
  open(metric: TimeStretchMetric, chunk: Int16Array): void {
    const plan = { metric, pendingChunks: [chunk], responseDone: false, lastScheduledEndAt: null };
    this.#plans.set(metric.itemId, { ...plan, sources: new Set() });
    this.startNext();
  }

  append(itemId: string, chunk: Int16Array): void {
    const plan = this.#plans.get(itemId);
    if (!plan) return;
    plan.pendingChunks.push(chunk);
    this.#schedulePending(plan);
  }

  /** The cue gets no more audio. `figures` is absent when its synthesis was cut off. */
  close(itemId: string, figures?: CompressionFigures): void {
    const plan = this.#plans.get(itemId);
    if (!plan) return;
    plan.responseDone = true;
    plan.metric = { ...plan.metric, ...figures };
    if (figures) this.#options.notify('onTimeStretchLifecycle', 'transformed', plan.metric);
    this.#completeIfPlayed(plan);
  }

  cancel(itemId: string): void {
    const plan = this.#plans.get(itemId);
    if (!plan) return;
    this.#remove(plan);
    for (const source of plan.sources) source.stop();
    this.#reportSourceCount();
    this.#options.notify('onTimeStretchLifecycle', 'cancelled', plan.metric);
  }

  cancelAll(): void {
    for (const itemId of this.#plans.keys()) this.cancel(itemId);
  }

  /** After a `cancel` of the cue that was being heard. */
  startNext(): void {
    const [next] = this.#plans.values();
    if (this.#playing || !next) return;
    this.#playing = next;
    this.#options.onCueStart(next.metric.itemId);
    this.#schedulePending(next);
  }

  #pendingChunks(): Int16Array[] {
    return [...this.#plans.values()].flatMap((plan) => plan.pendingChunks);
  }

  #remove(plan: SplitPlaybackPlan): void {
    this.#plans.delete(plan.metric.itemId);
    if (plan === this.#playing) this.#playing = null;
  }

  #schedulePending(plan: SplitPlaybackPlan): void {
    const { notify, sampleRate } = this.#options;
    while (plan === this.#playing && plan.pendingChunks.length > 0) {
      const samples = plan.pendingChunks.shift()!;
      notify('onAudioChunk', samples, sampleRate);
      if (plan === this.#playing) this.#schedule(plan, samples);
    }
  }

  #schedule(plan: SplitPlaybackPlan, samples: Int16Array): void {
    const { sampleRate, notify } = this.#options;
    const output = this.#options.output();
    if (!output) return this.#skipUnplayable(plan);
    const { currentTime } = output.graph;
    const previousEnd = plan.lastScheduledEndAt;
    const ranDry = previousEnd !== null && previousEnd < currentTime;
    const startAt = ranDry ? currentTime + UNDERFLOW_LEAD : (previousEnd ?? currentTime + FIRST_CHUNK_LEAD);
    const onEnded = (ended: ScheduledChunk) => this.#chunkEnded(plan, ended);
    const chunk = schedulePcm({ ...output, samples, sampleRate, startAt, onEnded });
    if (!chunk) return this.#skipUnplayable(plan);
    this.#record(plan, chunk, currentTime);
    if (previousEnd === null) notify('onTimeStretchLifecycle', 'scheduled', plan.metric);
    if (!ranDry) return;
    const underflowMs = toThreeDecimals((currentTime - previousEnd) * 1000);
    notify('onPlaybackUnderflow', { itemId: plan.metric.itemId, underflowMs });
  }

  #record(plan: SplitPlaybackPlan, chunk: ScheduledChunk, currentTime: number): void {
    const { now, notify } = this.#options;
    const scheduledDelayMs = (chunk.startAt - currentTime) * 1000;
    const startsAtMs = now() + scheduledDelayMs;
    if (plan.lastScheduledEndAt === null) {
      const previousEnd = this.#previousEndAt;
      const gap = previousEnd !== null && { gapBeforeMs: Math.max(0, chunk.startAt - previousEnd) * 1000 };
      plan.metric = { ...plan.metric, scheduledStartAtMonotonicMs: startsAtMs, ...gap };
    }
    plan.metric = { ...plan.metric, scheduledEndAtMonotonicMs: startsAtMs + chunk.durationMs };
    plan.lastScheduledEndAt = chunk.endAt;
    plan.sources.add(chunk);
    this.#reportSourceCount();
    notify('onAudioScheduled', { scheduledDelayMs, scheduledDurationMs: chunk.durationMs });
    if (this.#hasScheduled) return;
    this.#hasScheduled = true;
    notify('onFirstWebAudioScheduled', { scheduledDelayMs, startAtContextTime: chunk.startAt });
  }

  #skipUnplayable(plan: SplitPlaybackPlan): void {
    this.#options.onCueUnplayable(plan.metric.itemId);
    this.#options.notify('onError', '独立发声的声音输出尚未准备完成');
    this.startNext();
  }

  #chunkEnded(plan: SplitPlaybackPlan, chunk: ScheduledChunk): void {
    if (plan !== this.#playing) return;
    plan.sources.delete(chunk);
    this.#reportSourceCount();
    this.#options.notify('onNodeEnded');
    this.#completeIfPlayed(plan);
    this.#options.onProgress();
  }

  #completeIfPlayed(plan: SplitPlaybackPlan): void {
    if (plan !== this.#playing || !plan.responseDone || plan.sources.size + plan.pendingChunks.length > 0) return;
    const { notify, onCueEnd } = this.#options;
    this.#remove(plan);
    this.#previousEndAt = plan.lastScheduledEndAt;
    onCueEnd(plan.metric);
    notify('onTimeStretchLifecycle', 'completed', plan.metric);
    if (plan.metric.applied) notify('onTimeStretchApplied', plan.metric);
    this.startNext();
  }

  #reportSourceCount(): void {
    this.#options.notify('onPlaybackSourceCount', this.scheduledSourceCount);
  }
}
