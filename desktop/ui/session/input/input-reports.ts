// The figures of the microphone's monitors, as the runtime events carry them.
import { safeBoolean } from '../../../src/shared/session-control/metrics/value-rules.ts';
import type { InputQualitySnapshot } from '../../audio/microphone/input-quality.ts';
import type { SpeechDecision } from '../../audio/speech-activity/speech-activity-detector.ts';
import { roundTo } from '../events/rounding.ts';
import { speechDetectorPolicy as policy } from '../session-policy.ts';

/** What the device says it does to the signal; null where it does not say. */
export const appliedProcessing = (settings: MediaTrackSettings) => ({
  echoCancellationApplied: safeBoolean(settings.echoCancellation),
  noiseSuppressionApplied: safeBoolean(settings.noiseSuppression),
  autoGainControlApplied: safeBoolean(settings.autoGainControl),
});

/**
 * Picks the fields by name instead of spreading the snapshot, so a field added to it reaches no
 * event until it is listed here. Counts pass unchanged, while ratios are rounded with 3 and
 * decibel figures with 1.
 */
export function qualityFigures(quality: InputQualitySnapshot) {
  // The divisor is at least 1, so a snapshot without observed chunks gives a ratio of 0 and not
  // NaN. With 3 exact-zero chunks among 7 observed, it is 0.429.
  return {
    reasons: quality.reasons,
    observedChunks: quality.observedChunks,
    exactZeroChunks: quality.exactZeroChunks,
    exactZeroRatio: roundTo(quality.exactZeroChunks / Math.max(1, quality.observedChunks), 3),
    consecutiveExactZeroChunks: quality.consecutiveExactZeroChunks,
    longestConsecutiveExactZeroChunks: quality.longestConsecutiveExactZeroChunks,
    candidateRejections: quality.candidateRejections,
    sustainedCandidateRejections: quality.sustainedCandidateRejections,
    signalFaultChunks: quality.signalFaultChunks,
    clippingChunks: quality.clippingChunks,
    ambientRatio: roundTo(quality.ambientRatio, 3),
    ambientRmsChunks: quality.ambientRmsChunks,
    ambientRmsMedianDb: roundTo(quality.ambientRmsMedianDb, 1),
    ambientRmsP95Db: roundTo(quality.ambientRmsP95Db, 1),
    noiseFloorRangeDb: roundTo(quality.noiseFloorRangeDb, 1),
    latestNoiseFloorDb: roundTo(quality.latestNoiseFloorDb, 1),
  };
}

/**
 * Shared by the calibration and rejection figures below and by the confirmed-speech events of
 * `InputAnalysis`, so a key changed here changes in all of them. `enterThresholdDb` leaves as
 * `entryThresholdDb`.
 */
export function thresholdFigures({ noiseFloorDb, enterThresholdDb, exitThresholdDb }: SpeechDecision) {
  return { noiseFloorDb, entryThresholdDb: enterThresholdDb, exitThresholdDb };
}

/**
 * `InputAnalysis` asks for this when a decision has `justCalibrated` set, and spreads more keys
 * after it: a key of the same name there would win.
 */
export function calibrationFigures(decision: SpeechDecision) {
  // `calibrationMs` is the planned length from the policy, not a measured time: 20 chunks of 100
  // ms would give 2000. The observed and effective chunks come from the decision and tell how it
  // really went.
  return {
    detectorPolicyVersion: policy.version,
    calibrationMs: policy.calibrationChunks * policy.frameMs,
    ...thresholdFigures(decision),
    calibrationObservedChunks: decision.calibrationObservedChunks,
    calibrationEffectiveChunks: decision.calibrationEffectiveChunks,
    calibrationDigitalSilenceChunks: decision.calibrationDigitalSilenceChunks,
    calibrationWarmupChunks: policy.calibrationWarmupChunks,
    calibrationTimeoutMs: policy.calibrationTimeoutMs,
    calibrationRangeDb: decision.calibrationRangeDb,
    calibrationWindowStable: decision.calibrationWindowStable,
    inputHighPassHz: policy.inputHighPassHz,
  };
}

/**
 * Describes the detector's own decision, so a candidate rejected in a headphone leak is reported
 * too, although the quality check is told of none.
 */
export function rejectionFigures(decision: SpeechDecision) {
  // The level is rounded but the thresholds are not: -45.04 dB is reported as -45 and seems to lie
  // above a threshold of -45.02.
  return {
    reason: decision.reason,
    noiseKind: decision.noiseKind,
    rejectedCandidateChunks: decision.rejectedCandidateChunks,
    rmsDb: roundTo(decision.rmsDb, 1),
    ...thresholdFigures(decision),
    spectralFlatness: roundTo(decision.spectralFlatness, 3),
    lowBandFlatness: roundTo(decision.lowBandFlatness, 3),
    lowFrequencyRatio: roundTo(decision.lowFrequencyRatio, 3),
    midBandRatio: roundTo(decision.midBandRatio, 3),
    dominantBinRatio: roundTo(decision.dominantBinRatio, 3),
    dominantHz: roundTo(decision.dominantHz, 1),
    zeroCrossingRate: roundTo(decision.zeroCrossingRate, 3),
    periodicityCorrelation: roundTo(decision.periodicityCorrelation, 3),
    periodicityProminence: roundTo(decision.periodicityProminence, 3),
    periodicityHz: roundTo(decision.periodicityHz, 1),
  };
}
