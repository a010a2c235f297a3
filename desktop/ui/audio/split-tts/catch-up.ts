// Decides how fast a cue is played, once before its synthesis, and measures the result.
import { validateLocalPlaybackRate, type CompressionResult } from '../playback/time-compression.ts';

export interface LocalTimeStretch {
  readonly enabled?: boolean;
  readonly preservePitch?: boolean;
  /**
   * Compared with the estimated total work once the pace is known, and with the queued audio alone
   * before that.
   */
  readonly catchupQueuedAudioMs?: number;
  readonly catchupOldestPendingAgeMs?: number;
  readonly catchupRate?: number;
  readonly strongCatchupQueuedAudioMs?: number;
  readonly strongCatchupOldestPendingAgeMs?: number;
  readonly strongCatchupRate?: number;
  /** These two mark a severe backlog, also while catch-up is off. */
  readonly subtitleOnlyQueuedAudioMs?: number;
  readonly oldestPendingSevereMs?: number;
}

export interface Backlog {
  readonly queuedAudioMs: number;
  readonly oldestPendingAgeMs: number;
}

export interface CueBacklog extends Backlog {
  readonly itemId: string;
  /**
   * Counts only the cue being decided on; it is added to `waitingCharacters` for the estimate.
   */
  readonly ownCharacters: number;
  /** The characters of all other cues that are still to be synthesized. */
  readonly waitingCharacters: number;
  /** The measured pace of each of the most recent cues. */
  readonly msPerCharacter: readonly number[];
}

interface RateChoice extends Backlog {
  readonly itemId: string;
  readonly mode: 'normal' | 'catchup' | 'strong';
  readonly requestedRate: number;
  /** Both absent until the voice's pace is known. */
  readonly estimatedPendingAudioMs?: number;
  readonly estimatedTotalWorkMs?: number;
  readonly sentenceBoundary: true;
  readonly pitchPreserving: true;
}

/**
 * The decision is made before synthesis, so there are no samples to count yet and the figures are
 * fixed at 0.
 */
export interface PlaybackBoundaryDecision extends RateChoice {
  readonly inputSamples: 0;
  readonly outputSamples: 0;
  readonly processingDurationMs: 0;
}

export interface CompressionFigures {
  readonly applied: boolean;
  readonly actualRate: number;
  readonly inputAudioMs: number;
  readonly outputAudioMs: number;
  readonly processingDurationMs: number;
  readonly synthesisComplete: boolean;
}

export interface TimeStretchMetric extends RateChoice, CompressionFigures {
  readonly scheduledStartAtMonotonicMs?: number;
  readonly scheduledEndAtMonotonicMs?: number;
  /** The time since the previous cue ended. */
  readonly gapBeforeMs?: number;
}

/**
 * With fewer measures `estimateWork` gives no estimate, and queued audio and age alone decide.
 */
const MIN_PACE_MEASURES = 3;

export const toThreeDecimals = (value: number) => Math.round(value * 1000) / 1000;

/**
 * Reaching either limit is enough. The queued audio is taken as it is, without the estimate for
 * text that is still to be synthesized.
 */
export function isSevereBacklog(backlog: Backlog, settings: LocalTimeStretch): boolean {
  const { subtitleOnlyQueuedAudioMs = 5000, oldestPendingSevereMs = 5000 } = settings;
  return backlog.queuedAudioMs >= subtitleOnlyQueuedAudioMs || backlog.oldestPendingAgeMs >= oldestPendingSevereMs;
}

/** Throws when the rate of the chosen mode is not a valid one. */
export function chooseBoundaryDecision(backlog: CueBacklog, settings: LocalTimeStretch): PlaybackBoundaryDecision {
  const { itemId, queuedAudioMs, oldestPendingAgeMs } = backlog;
  const estimate = estimateWork(backlog);
  // A long cue with nothing before or behind it is no backlog.
  const standsAlone = queuedAudioMs === 0 && backlog.waitingCharacters === 0;
  // Standing alone only sets the work to 0: the estimate is still reported, and a cue that has
  // waited long enough is sped up all the same.
  const workMs = standsAlone ? 0 : (estimate?.estimatedTotalWorkMs ?? queuedAudioMs);
  return {
    itemId,
    ...chooseRate(workMs, oldestPendingAgeMs, settings),
    queuedAudioMs,
    ...estimate,
    oldestPendingAgeMs,
    sentenceBoundary: true,
    pitchPreserving: true,
    inputSamples: 0,
    outputSamples: 0,
    processingDurationMs: 0,
  };
}

function estimateWork({ msPerCharacter, ownCharacters, waitingCharacters, queuedAudioMs }: CueBacklog) {
  if (msPerCharacter.length < MIN_PACE_MEASURES) return undefined;
  // `toSorted` leaves the caller's array alone. For an even count the upper of the two middle
  // values is taken: [70, 50, 90, 60] gives 70. A single very slow cue therefore hardly shifts the
  // pace.
  const median = msPerCharacter.toSorted((a, b) => a - b)[Math.floor(msPerCharacter.length / 2)]!;
  // For example, 20 own and 40 waiting characters at 55 ms make 3300 ms; with 500 ms of queued
  // audio the total work is 3800 ms.
  const estimatedPendingAudioMs = Math.round((ownCharacters + waitingCharacters) * median);
  return { estimatedPendingAudioMs, estimatedTotalWorkMs: queuedAudioMs + estimatedPendingAudioMs };
}

function chooseRate(workMs: number, ageMs: number, settings: LocalTimeStretch) {
  const { strongCatchupQueuedAudioMs = Infinity, strongCatchupOldestPendingAgeMs = 4000 } = settings;
  // Without settings for queued audio, no amount of work triggers a faster mode, but the age
  // limits still apply.
  const { catchupQueuedAudioMs = Infinity, catchupOldestPendingAgeMs = 2500 } = settings;
  if (settings.enabled && settings.preservePitch) {
    // The strong limits are tested first, because a backlog that reaches them usually reaches the
    // lower ones too. Work or age alone is enough.
    if (workMs >= strongCatchupQueuedAudioMs || ageMs >= strongCatchupOldestPendingAgeMs) {
      // Only the rate of the chosen mode is checked, so a bad value stays unnoticed until its mode
      // is needed. A missing rate becomes NaN here.
      return { mode: 'strong', requestedRate: validateLocalPlaybackRate(Number(settings.strongCatchupRate)) } as const;
    }
    if (workMs >= catchupQueuedAudioMs || ageMs >= catchupOldestPendingAgeMs) {
      return { mode: 'catchup', requestedRate: validateLocalPlaybackRate(Number(settings.catchupRate)) } as const;
    }
  }
  return { mode: 'normal', requestedRate: 1 } as const;
}

/**
 * Gives the metric of a cue whose audio is not complete. The sample counts are removed because a
 * metric states lengths in milliseconds; the processing time of 0 comes along with the rest of the
 * decision.
 */
export function initialMetric(decision: PlaybackBoundaryDecision): TimeStretchMetric {
  const { inputSamples: _input, outputSamples: _output, ...choice } = decision;
  return { ...choice, applied: false, actualRate: 1, inputAudioMs: 0, outputAudioMs: 0, synthesisComplete: false };
}

/**
 * The rate is computed from the samples, so it can differ slightly from the requested one. For
 * 48000 samples in and 44444 out at 24000 Hz, it is 1.08, and the lengths are 2000 and 1852 ms.
 */
export function compressionFigures(result: CompressionResult, sampleRate: number): CompressionFigures {
  const { inputSamples, outputSamples } = result;
  return {
    applied: outputSamples < inputSamples,
    actualRate: toThreeDecimals(inputSamples / outputSamples),
    inputAudioMs: Math.round((inputSamples * 1000) / sampleRate),
    outputAudioMs: Math.round((outputSamples * 1000) / sampleRate),
    processingDurationMs: toThreeDecimals(result.processingDurationMs),
    synthesisComplete: true,
  };
}
