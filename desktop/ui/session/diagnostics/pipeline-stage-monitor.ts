// Counts what passes each stage from the microphone to the overlay, and names the stage that has fallen 15 seconds behind.
import {
  STAGES,
  type ProgressPhase,
  type ProgressStage,
  type StageProgress,
  type TranslationProgressSnapshot,
} from '../../../src/shared/session-control/metrics/progress-point.ts';
import { recordOf } from '../../../src/shared/values.ts';

export type PipelineState = Pick<
  TranslationProgressSnapshot,
  | 'generation'
  | 'outputMode'
  | 'running'
  | 'stopping'
  | 'paused'
  | 'reconnecting'
  | 'splitTts'
  | 'socketState'
  | 'audioContextState'
  | 'audioContextTimeMs'
  | 'pendingItems'
  | 'pendingChunks'
  | 'scheduledSources'
  | 'activePlayback'
  | 'subtitleOnly'
>;

/**
 * A sample repeats the state it was given and adds the counts; the start of the segment is not
 * known here.
 */
export type PipelineSample = Omit<TranslationProgressSnapshot, 'segmentStartElapsedMs'>;

/** Since when each next step has been expected; for "playbackEnd", the moment at which it is expected. */
type Expectations = { [Step in 'output' | 'audio' | 'schedule' | 'playbackEnd' | 'subtitle' | 'render']?: number };

/** One alone may be an odd one. */
const SILENT_SENTENCES = 2;

/**
 * The ending of the name decides, so a new phase for a fault must end in the same way to be
 * reported as one.
 */
const isAnomaly = (phase: ProgressPhase) => phase.endsWith('-not-observed');

function isSuppressed({ running, stopping, paused, reconnecting, outputMode, socketState, generation }: PipelineState) {
  return (
    !running ||
    stopping ||
    paused ||
    reconnecting ||
    outputMode === 'original' ||
    socketState !== 'open' ||
    generation <= 0
  );
}

/**
 * A change from one anomaly to another is a new anomaly. Leaving one for "suppressed" is no
 * recovery, since a pause proves nothing about the flow.
 */
function reasonOf(previous: ProgressPhase, phase: ProgressPhase): PipelineSample['reason'] {
  if (isAnomaly(phase)) return phase === previous ? 'periodic' : 'anomaly';
  return isAnomaly(previous) && phase !== 'suppressed' ? 'recovery' : 'periodic';
}

/**
 * `observe` counts a stage, ends the wait for it and begins the wait for the next; `sample`
 * compares the open waits with the threshold. Sampling also changes state, as it remembers the
 * phase and drops waits that no longer apply.
 */
export class PipelineStageMonitor {
  readonly #startedAtMs: number;
  readonly #thresholdMs: number;
  readonly #stages = recordOf(STAGES, (): StageProgress => ({ count: 0, lastAtMs: null }));
  #expected: Expectations = {};
  #expectedRenderId = 0;
  #confirmedRenderId = 0;
  #previousPhase: ProgressPhase = 'idle';
  /** Translated since the last sound of the voice. */
  #silentSentences = 0;
  #lastTranslatedId = '';
  #voiceMissing = false;

  constructor(startedAtMs: number, thresholdMs = 15_000) {
    this.#startedAtMs = startedAtMs;
    this.#thresholdMs = thresholdMs;
  }

  /** The provider sends text without its voice, so the audience hears nothing. */
  get voiceMissing(): boolean {
    return this.#voiceMissing;
  }

  /**
   * Only a repetition directly after the first is recognised, as a single id is remembered.
   */
  observeTranslated(unitId: string): void {
    // Its text may be confirmed twice.
    if (unitId !== this.#lastTranslatedId) this.#silentSentences++;
    this.#lastTranslatedId = unitId;
  }

  countOf(stage: ProgressStage): number {
    return this.#stages[stage].count;
  }

  observe(stage: ProgressStage, nowMs: number, count = 1): void {
    if (count < 1) return;
    this.#stages[stage] = { count: this.#stages[stage].count + Math.floor(count), lastAtMs: this.#elapsed(nowMs) };
    const expected = this.#expected;
    // `??=` keeps the oldest open wait. Later speech must not restart the clock, or a provider
    // that never answers would never be overdue.
    if (stage === 'uploadedSpeech') expected.output ??= nowMs;
    if (stage === 'translation') {
      const audioAtMs = this.#stages.providerAudio.lastAtMs ?? -1;
      // The voice may come before its text. Speech at 1000, sound at 3000 and text at 4000 open no
      // wait for sound, as it has already come since the speech.
      if (expected.output !== undefined && audioAtMs < this.#elapsed(expected.output)) expected.audio ??= nowMs;
      expected.output = undefined;
      expected.subtitle ??= nowMs;
    }
    if (stage === 'providerAudio') {
      expected.audio = undefined;
      // Any sound of the provider ends the fault at once, without waiting for the next sample.
      this.#silentSentences = 0;
      this.#voiceMissing = false;
      expected.schedule ??= nowMs;
    }
    if (stage === 'scheduled') {
      expected.schedule = undefined;
      expected.subtitle ??= nowMs;
    }
    if (stage === 'subtitle') expected.subtitle = undefined;
  }

  expectPlaybackEnd(nowMs: number, durationMs: number): void {
    // Further pieces can only move the expected end later. A piece of 2 seconds noted at 10,000
    // gives 12,000, so the end is overdue from 27,000 on with the default threshold.
    this.#expected.playbackEnd = Math.max(this.#expected.playbackEnd ?? 0, nowMs + durationMs);
  }

  /**
   * A request older than the newest is ignored. If nothing is to be drawn, the wait is dropped,
   * whatever the id.
   */
  expectSubtitleRender(nowMs: number, requestId: number, expected: boolean): void {
    if (expected && requestId < this.#expectedRenderId) return;
    if (expected) this.#expectedRenderId = requestId;
    // The confirmation may have come before this call; then there is nothing left to wait for.
    if (expected && requestId > this.#confirmedRenderId) this.#expected.render ??= nowMs;
    else this.#expected.render = undefined;
  }

  confirmSubtitleRender(nowMs: number, requestId: number): void {
    if (requestId <= this.#confirmedRenderId) return;
    this.#confirmedRenderId = requestId;
    this.observe('subtitleRendered', nowMs);
    // Confirming an older request counts as a rendering but leaves the wait for the newer one
    // open.
    if (requestId >= this.#expectedRenderId) this.#expected.render = undefined;
  }

  /**
   * Counts, the silent sentences and `voiceMissing` survive; only the waits are forgotten.
   */
  resetPending(): void {
    this.#expected = {};
  }

  sample(nowMs: number, state: PipelineState): PipelineSample {
    if (state.scheduledSources === 0) this.#expected.playbackEnd = undefined;
    // Without this, the time of a pause or reconnection would count as delay, and the first sample
    // afterwards would report an anomaly.
    if (isSuppressed(state)) this.resetPending();
    const phase = isSuppressed(state) ? 'suppressed' : this.#phaseAt(nowMs, state);
    const isSilent = phase === 'provider-audio-not-observed' && this.#silentSentences >= SILENT_SENTENCES;
    // A separate voice tells of its own faults.
    if (isSilent && !state.splitTts) this.#voiceMissing = true;
    // The previous phase must be read before the next line replaces it.
    const reason = reasonOf(this.#previousPhase, phase);
    this.#previousPhase = phase;
    return {
      schemaVersion: 1,
      reason,
      phase,
      elapsedMs: this.#elapsed(nowMs),
      ...state,
      stages: { ...this.#stages },
      automaticAction: 'none',
      evidenceClass: 'local_boundaries_not_device_observed',
      rawTextPersisted: false,
      rawAudioPersisted: false,
    };
  }

  #phaseAt(nowMs: number, state: PipelineState): ProgressPhase {
    // A step that nobody waits for gives a difference of 0 and so is not overdue.
    const overdue = (step: keyof Expectations) => nowMs - (this.#expected[step] ?? nowMs) >= this.#thresholdMs;
    const voiced = state.outputMode === 'voice' && !state.subtitleOnly;
    // A separate voice that is still playing and has chunks waiting is behind with its own queue,
    // so missing sound is not blamed on the provider.
    const splitBusy = state.splitTts && state.scheduledSources > 0 && state.pendingChunks > 0;
    // The order follows the road of a sentence: a stuck stage holds up those after it, so the
    // earliest one must be named.
    if (overdue('output')) return 'provider-output-not-observed';
    if (voiced && !splitBusy && overdue('audio')) return 'provider-audio-not-observed';
    if (voiced && !splitBusy && overdue('schedule')) return 'playback-scheduling-not-observed';
    if (voiced && overdue('playbackEnd')) return 'natural-playback-end-not-observed';
    if ((state.outputMode === 'subtitles' || state.activePlayback) && overdue('subtitle'))
      return 'subtitle-request-not-observed';
    if (overdue('render')) return 'subtitle-render-not-observed';
    return this.#expected.output !== undefined || this.#stages.translation.count > 0 ? 'flowing' : 'idle';
  }

  /**
   * Times before the start become 0, so no negative figure reaches a snapshot.
   */
  #elapsed(atMs: number): number {
    return Math.max(0, Math.floor(atMs - this.#startedAtMs));
  }
}
