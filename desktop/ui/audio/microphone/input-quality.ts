// Rates the microphone's input during a session and decides how the session reacts. It never stops the session.
import type { InputQualityReason } from '../../../src/shared/session-control/metrics/vocabulary.ts';
import { clamp } from '../../../src/shared/values.ts';
import type { SpeechDecision } from '../speech-activity/speech-activity-detector.ts';
import {
  classifyInputChunk,
  FAINTEST_NOISE_DB,
  percentileDb,
  rangeOf,
  SILENCE_DB,
  type ChunkHealth,
} from './chunk-health.ts';

/** Warns for as long as one unhealthy classification has lasted several chunks in a row. */
export class SustainedHealthMonitor {
  /**
   * Length of the run of one classification from which `push` warns; with the default of 5, the
   * fifth chunk in a row is the first to bring a warning.
   */
  readonly #sustainedChunks: number;
  #previous: ChunkHealth['classification'] = 'healthy';
  #consecutive = 0;

  constructor(sustainedChunks = 5) {
    this.#sustainedChunks = sustainedChunks;
  }

  push(chunk: Int16Array): { health: ChunkHealth; warning: Exclude<ChunkHealth['classification'], 'healthy'> | null } {
    const health = classifyInputChunk(chunk);
    const { classification } = health;
    // A change from one unhealthy classification to another starts again at 1, so clipping and
    // noise in turn never add up to a warning.
    this.#consecutive = classification === this.#previous ? this.#consecutive + 1 : 1;
    this.#previous = classification;
    const sustained = classification !== 'healthy' && this.#consecutive >= this.#sustainedChunks;
    return { health, warning: sustained ? classification : null };
  }

  reset(): void {
    this.#previous = 'healthy';
    this.#consecutive = 0;
  }
}

const TOLD_AFTER_CHUNKS = 100;
const TOLD_AGAIN_AFTER_CHUNKS = 3000;

/**
 * Finds the moments to tell the seller of clipping or noise: once there were ten seconds of it, and every five minutes while it
 * lasts. The packing tape of a carton or a shout is no reason to turn down a good microphone.
 */
export class LastingTrouble {
  readonly #trouble: 'clipping' | 'noisy';
  #chunks = 0;
  /**
   * Starts at the full pause, so the first notice waits only for the trouble itself and not for
   * five minutes to pass.
   */
  #chunksSinceTold = TOLD_AGAIN_AFTER_CHUNKS;

  constructor(trouble: 'clipping' | 'noisy') {
    this.#trouble = trouble;
  }

  /** Returns true when the seller has to be told. */
  push({ classification, rmsDb }: ChunkHealth): boolean {
    const isHeard = classification === this.#trouble;
    // Words hide the noise of a fan, and a voice that is too loud clips in none of its pauses: such a break takes back little.
    // But where it is quiet, there is no noise.
    const isAbsent = this.#trouble === 'noisy' && rmsDb <= FAINTEST_NOISE_DB;
    // A leaky count: 80 noisy chunks and 40 with speech in between make 80 - 10 = 70, so 30 more
    // noisy ones fill it. For noise, a quiet chunk takes back a whole step. The upper bound keeps
    // a long trouble from piling up: once it is over, at most 400 chunks empty the count.
    this.#chunks = clamp(this.#chunks + (isHeard ? 1 : isAbsent ? -1 : -0.25), 0, TOLD_AFTER_CHUNKS);
    this.#chunksSinceTold++;
    // The pause is counted in all chunks, troubled or not. Trouble that comes back after more than
    // 3000 chunks is therefore told as soon as the count is full again.
    if (this.#chunks < TOLD_AFTER_CHUNKS || this.#chunksSinceTold < TOLD_AGAIN_AFTER_CHUNKS) return false;
    this.#chunksSinceTold = 0;
    return true;
  }
}

const EXACT_ZERO_FAULT_CHUNKS = 30;
const ZERO_RUN_INTERMITTENT_CHUNKS = 20;
const ZERO_RATIO_MINIMUM_CHUNKS = 20;
const ZERO_RATIO_THRESHOLD = 0.8;
const DOMINANT_NOISE_MINIMUM_CHUNKS = 30;
const DOMINANT_NOISE_AMBIENT_RATIO = 0.65;
const DOMINANT_NOISE_MEDIAN_DB = -36;

/**
 * Reduces one chunk to the flags and levels that the window counts, so the samples need not be
 * kept.
 */
function qualityEntry(decision: SpeechDecision, health: ChunkHealth) {
  const { calibrated, noiseFloorDb, reason } = decision;
  // A candidate that is still undecided or was rejected counts as voice too; otherwise its
  // loudness would raise the ambient level and its clipping would be blamed on the device.
  const voiced = decision.speechActive || reason === 'candidate' || reason === 'transient_rejected';
  // Null marks a level that says nothing, such as one before calibration. `measureWindow` leaves
  // nulls out, so they neither widen the range of the floor nor shift the median.
  return {
    noiseFloorDb: calibrated && noiseFloorDb > SILENCE_DB + 1 ? noiseFloorDb : null,
    exactZero: health.peak === 0,
    ambientRmsDb: calibrated && !voiced ? health.rmsDb : null,
    candidateRejected: decision.candidateRejected,
    sustainedCandidateRejected: decision.candidateRejected && decision.rejectedCandidateChunks >= 2,
    signalFault: decision.noiseKind === 'signal_fault',
    // A loud voice clips too, and that is no fault of the device.
    clipping: health.classification === 'clipping' && !voiced,
    ambient: reason === 'ambient_noise',
  };
}

type QualityEntry = ReturnType<typeof qualityEntry>;

/**
 * Expects the entries from oldest to newest: the current run of zeros and the latest noise floor
 * are both read from the end.
 */
function measureWindow(entries: readonly QualityEntry[], windowChunks: number) {
  // Counts truthy values, which suits the boolean fields only: a level of 0 dB would be missed.
  const count = (field: keyof QualityEntry) => entries.filter((entry) => entry[field]).length;
  const known = (field: 'noiseFloorDb' | 'ambientRmsDb') =>
    entries.map((entry) => entry[field]).filter((db) => db !== null);
  const floors = known('noiseFloorDb');
  const ambientLevels = known('ambientRmsDb');
  let zeroRun = 0;
  let longestZeroRun = 0;
  // After the loop, `zeroRun` holds the run that reaches up to the newest chunk. Three zero
  // chunks, one with sound and one more zero give a current run of 1 and a longest of 3.
  for (const { exactZero } of entries) {
    zeroRun = exactZero ? zeroRun + 1 : 0;
    longestZeroRun = Math.max(longestZeroRun, zeroRun);
  }
  const measures = {
    observedChunks: entries.length,
    windowChunks,
    exactZeroChunks: count('exactZero'),
    consecutiveExactZeroChunks: zeroRun,
    longestConsecutiveExactZeroChunks: longestZeroRun,
    candidateRejections: count('candidateRejected'),
    sustainedCandidateRejections: count('sustainedCandidateRejected'),
    signalFaultChunks: count('signalFault'),
    clippingChunks: count('clipping'),
    ambientRatio: count('ambient') / Math.max(1, entries.length),
    ambientRmsChunks: ambientLevels.length,
    ambientRmsMedianDb: percentileDb(ambientLevels, 0.5),
    ambientRmsP95Db: percentileDb(ambientLevels, 0.95),
    noiseFloorRangeDb: rangeOf(floors),
    latestNoiseFloorDb: floors.at(-1) ?? SILENCE_DB,
  };
  return { measures, floorChunks: floors.length };
}

type WindowMeasures = Readonly<ReturnType<typeof measureWindow>['measures']>;

function findings(window: WindowMeasures, ready: boolean): Record<InputQualityReason, boolean> {
  // A limit longer than the window could never be reached, so it shrinks to the window: with 10
  // chunks, the limit of 30 becomes 10.
  const reaches = (chunks: number, limit: number) => chunks >= Math.min(limit, window.windowChunks);
  // Looks at the current run only, so the first chunk with sound ends this finding, while the
  // longest run may still count as intermittent silence.
  const dead = reaches(window.consecutiveExactZeroChunks, EXACT_ZERO_FAULT_CHUNKS);
  // The minimum comes first, which also keeps an empty window from dividing by zero. From then on,
  // 16 zero chunks of 20 are just enough.
  const mostlyZero =
    reaches(window.observedChunks, ZERO_RATIO_MINIMUM_CHUNKS) &&
    window.exactZeroChunks / window.observedChunks >= ZERO_RATIO_THRESHOLD;
  // The order of these keys is the order in which a snapshot lists its reasons. Only the two
  // findings that rest on calibrated speech detection wait for `ready`.
  return {
    'signal-fault': window.signalFaultChunks >= 2 || dead,
    'intermittent-digital-silence':
      !dead && (mostlyZero || reaches(window.longestConsecutiveExactZeroChunks, ZERO_RUN_INTERMITTENT_CHUNKS)),
    'sustained-clipping': window.clippingChunks >= 5,
    'unstable-noise-floor': ready && window.noiseFloorRangeDb >= 10,
    'repeated-speech-rejection': ready && window.sustainedCandidateRejections >= 3,
    'dominant-background-noise':
      window.observedChunks >= DOMINANT_NOISE_MINIMUM_CHUNKS &&
      window.ambientRatio >= DOMINANT_NOISE_AMBIENT_RATIO &&
      window.ambientRmsMedianDb > DOMINANT_NOISE_MEDIAN_DB,
  };
}

export interface InputQualitySnapshot extends WindowMeasures {
  /** Enough chunks were heard to judge the room; faults of the device are judged from the first chunk on. */
  readonly ready: boolean;
  readonly level: 'good' | 'degraded' | 'unsafe';
  readonly reasons: readonly InputQualityReason[];
}

/**
 * Keeps the latest chunks in a sliding window and measures it anew for each snapshot, so no
 * running totals can get out of step with the entries.
 */
export class InputQualityMonitor {
  readonly #windowChunks: number;
  readonly #minimumChunks: number;
  #entries: QualityEntry[] = [];

  constructor(windowChunks = 100, minimumChunks = 20) {
    if (!Number.isInteger(windowChunks) || windowChunks < 10)
      throw new Error('Input quality window must be at least ten chunks');
    if (!Number.isInteger(minimumChunks) || minimumChunks < 1 || minimumChunks > windowChunks)
      throw new Error('Input quality minimum must fit inside its window');
    this.#windowChunks = windowChunks;
    this.#minimumChunks = minimumChunks;
  }

  push(decision: SpeechDecision, health: ChunkHealth): InputQualitySnapshot {
    // `push` returns the new length, so at most one entry is over the limit and dropping the
    // oldest restores the window.
    if (this.#entries.push(qualityEntry(decision, health)) > this.#windowChunks) this.#entries.shift();
    return this.snapshot();
  }

  snapshot(): InputQualitySnapshot {
    const { measures, floorChunks } = measureWindow(this.#entries, this.#windowChunks);
    // With the defaults, 20 chunks must be there and 10 of them must have a known noise floor, so
    // a detector that is still calibrating delays this.
    const ready = measures.observedChunks >= this.#minimumChunks && floorChunks >= Math.floor(this.#minimumChunks / 2);
    const found = findings(measures, ready);
    const reasons = (Object.keys(found) as InputQualityReason[]).filter((reason) => found[reason]);
    // Rejections alone only degrade the input. Three of them with a floor range of 12 dB stay
    // degraded; with 15 dB, or with eight rejections, the level becomes unsafe.
    const speechIsLost =
      found['repeated-speech-rejection'] &&
      (measures.noiseFloorRangeDb >= 15 || measures.sustainedCandidateRejections >= 8);
    const unsafe = found['signal-fault'] || found['sustained-clipping'] || speechIsLost;
    return { ready, level: unsafe ? 'unsafe' : reasons.length > 0 ? 'degraded' : 'good', reasons, ...measures };
  }

  reset(): void {
    this.#entries = [];
  }
}

export interface InputContinuityDecision {
  readonly action: 'normal' | 'degraded';
  readonly continuitySignal: 'continue' | 'degraded' | 'background-retry';
  readonly hardFault: boolean;
  readonly reasonCode: 'acceptable' | 'environmental-instability' | 'sustained-clipping' | 'signal-fault';
}

/**
 * Apart from a signal fault, unsafe and degraded input get the same answer; only the reason code
 * can differ.
 */
export function decideInputContinuity({ level, reasons }: InputQualitySnapshot): InputContinuityDecision {
  // Comes first because a fault outranks whatever else was found: together with clipping, it is
  // still reported as the fault and asks for the retry.
  if (reasons.includes('signal-fault'))
    return { action: 'degraded', continuitySignal: 'background-retry', hardFault: true, reasonCode: 'signal-fault' };
  if (level === 'good')
    return { action: 'normal', continuitySignal: 'continue', hardFault: false, reasonCode: 'acceptable' };
  const reasonCode = reasons.includes('sustained-clipping') ? 'sustained-clipping' : 'environmental-instability';
  return { action: 'degraded', continuitySignal: 'degraded', hardFault: false, reasonCode };
}
