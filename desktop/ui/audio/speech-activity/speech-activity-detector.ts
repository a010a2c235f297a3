// Classifies every 100 ms chunk of the microphone as speech, noise or silence. It holds none back.
import { Calibration } from './calibration.ts';
import { resolveDetectorOptions, type SpeechDetectorOptions } from './detector-options.ts';
import { classifyNoiseFrame, type NoiseFrame, type NoiseKind } from './noise-frames.ts';
import type { SpectralFeatures } from './spectral-features.ts';
import { SpeechJudge, type SpeechVerdict } from './speech-judge.ts';

/**
 * The spectral figures describe the chunk itself, while the thresholds, floor and speech fields
 * describe the detector after that chunk has been taken in.
 */
export interface SpeechDecision
  extends Omit<SpectralFeatures, 'residualDb'>, Readonly<ReturnType<Calibration['progress']>> {
  readonly reason: SpeechVerdict['reason'] | 'calibrating' | 'calibrated';
  readonly rmsDb: number;
  readonly noiseFloorDb: number;
  readonly enterThresholdDb: number;
  readonly exitThresholdDb: number;
  /**
   * Already true on the chunk that completes calibration, although that chunk was observed and not
   * judged.
   */
  readonly calibrated: boolean;
  readonly justCalibrated: boolean;
  readonly speechActive: boolean;
  /**
   * Back to 0 on the chunk that confirms or rejects a candidate, because the judge clears it
   * first. With confirmationChunks at 3, three clear chunks of speech give 1, 2, 0, and the third
   * has speechActive set.
   */
  readonly candidateChunks: number;
  readonly candidateRejected: boolean;
  readonly rejectedCandidateChunks: number;
  readonly zeroCrossingRate: number;
  /**
   * Can be 'none' for a chunk first classed as noise, when the judge finds that it has moved like
   * a voice.
   */
  readonly noiseKind: NoiseKind;
  /** While speech is active: the time of its first chunk, before it was confirmed. */
  readonly confirmedSpeechAt: number | null;
}

/**
 * Widens the judge's verdict by the two calibration reasons, so that both phases go through
 * #decision.
 */
type Outcome = Omit<SpeechVerdict, 'reason'> & Pick<SpeechDecision, 'reason' | 'noiseKind'>;

export class SpeechActivityDetector {
  readonly #options: SpeechDetectorOptions;
  #calibration: Calibration;
  #judge: SpeechJudge;

  constructor(options: Partial<SpeechDetectorOptions> = {}) {
    this.#options = resolveDetectorOptions(options);
    this.#calibration = new Calibration(this.#options);
    this.#judge = new SpeechJudge(this.#options);
  }

  /**
   * Call it once per chunk and in order, since hangover and confirmation are counted in chunks.
   * The time is checked before any state changes: it dates the start of speech and limits the age
   * of voicing evidence.
   */
  decide(chunk: Int16Array, nowMs = Date.now()): SpeechDecision {
    if (!Number.isFinite(nowMs)) throw new Error('Speech activity time must be finite');
    const frame = classifyNoiseFrame(chunk, this.#options);
    return this.#decision(
      frame,
      this.#calibration.calibrated ? this.#judge.judge(frame, nowMs) : this.#calibrate(frame),
    );
  }

  /**
   * Both parts are replaced together, so the next chunk calibrates again under the same options.
   * Speech in progress ends without a closing decision.
   */
  reset(): void {
    this.#calibration = new Calibration(this.#options);
    this.#judge = new SpeechJudge(this.#options);
  }

  #calibrate(frame: NoiseFrame): Outcome {
    this.#calibration.observe(frame);
    // Copied after the observation, so that the judge meets its first chunk with the floor that
    // calibration ended on.
    this.#judge.ambience.noiseFloorDb = this.#calibration.noiseFloorDb;
    return { reason: this.#calibration.calibrated ? 'calibrated' : 'calibrating', noiseKind: frame.kind };
  }

  #decision(frame: NoiseFrame, outcome: Outcome): SpeechDecision {
    // Read after the outcome was computed, so these values include the effect of the current
    // chunk.
    const { ambience, candidateChunks, speechStartedAt } = this.#judge;
    return {
      reason: outcome.reason,
      rmsDb: frame.rmsDb,
      noiseFloorDb: ambience.noiseFloorDb,
      enterThresholdDb: ambience.enterThresholdDb,
      exitThresholdDb: ambience.exitThresholdDb,
      calibrated: outcome.reason !== 'calibrating',
      justCalibrated: outcome.reason === 'calibrated',
      ...this.#calibration.progress(),
      speechActive: speechStartedAt !== null,
      candidateChunks,
      candidateRejected: outcome.candidateRejected ?? false,
      rejectedCandidateChunks: outcome.rejectedCandidateChunks ?? 0,
      spectralFlatness: frame.spectralFlatness,
      lowBandFlatness: frame.lowBandFlatness,
      lowFrequencyRatio: frame.lowFrequencyRatio,
      midBandRatio: frame.midBandRatio,
      dominantBinRatio: frame.dominantBinRatio,
      dominantHz: frame.dominantHz,
      zeroCrossingRate: frame.zeroCrossingRate,
      periodicityCorrelation: frame.periodicityCorrelation,
      periodicityProminence: frame.periodicityProminence,
      periodicityHz: frame.periodicityHz,
      noiseKind: outcome.noiseKind,
      confirmedSpeechAt: speechStartedAt,
    };
  }
}
