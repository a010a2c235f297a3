// The tuning of the speech detector, with its defaults and the bounds within which it still makes sense.
import { clamp } from '../../../src/shared/values.ts';

/**
 * The type of the options is derived from this object, and `resolveDetectorOptions` must return
 * every key of it, so a new entry here does not compile until it has a line there.
 */
const DEFAULTS = {
  calibrationChunks: 12,
  calibrationWarmupChunks: 0,
  calibrationMaxRangeDb: 10,
  confirmationChunks: 3,
  hangoverChunks: 8,
  entryMarginDb: 9,
  exitMarginDb: 5,
  minimumEntryThresholdDb: -50,
  minimumExitThresholdDb: -54,
  noiseFloorSmoothing: 0.08,
  noiseConfirmationChunks: 3,
  spectralFlatnessNoiseThreshold: 0.42,
  coloredNoiseFlatnessThreshold: 0.09,
  coloredNoiseZeroCrossingThreshold: 0.1,
  coloredNoiseLowFrequencyCeiling: 0.78,
  lowFrequencyNoiseRatio: 0.45,
  windMidBandRatio: 0.38,
  dominantBinNoiseRatio: 0.78,
};

export type SpeechDetectorOptions = Readonly<typeof DEFAULTS>;

export function resolveDetectorOptions(options: Partial<SpeechDetectorOptions>): SpeechDetectorOptions {
  const given = { ...DEFAULTS, ...options };
  // Whole numbers matter: calibration compares the window's length with `calibrationChunks` by
  // `===`, so an unrounded 11.6 would never count as steady.
  const count = (value: number, least: number) => Math.max(least, Math.round(value));
  // Worked out ahead because it caps the exit margin: an entry margin of 4 pulls the default exit
  // margin of 5 down to 3. The least value of 1 keeps that cap from falling below 0.
  const entryMarginDb = Math.max(1, given.entryMarginDb);
  // This is also the ceiling of the coloured threshold. Both start at 0.05, so that range can't
  // turn upside down.
  const spectralFlatnessNoiseThreshold = clamp(given.spectralFlatnessNoiseThreshold, 0.05, 0.95);
  // Exit stays at least 1 dB below entry in the minimum thresholds too: a minimum entry of -58
  // moves the default exit of -54 to -59.
  return {
    calibrationChunks: count(given.calibrationChunks, 1),
    calibrationWarmupChunks: count(given.calibrationWarmupChunks, 0),
    calibrationMaxRangeDb: Math.max(1, given.calibrationMaxRangeDb),
    confirmationChunks: count(given.confirmationChunks, 1),
    hangoverChunks: count(given.hangoverChunks, 0),
    entryMarginDb,
    exitMarginDb: clamp(given.exitMarginDb, 0, entryMarginDb - 1),
    minimumEntryThresholdDb: given.minimumEntryThresholdDb,
    minimumExitThresholdDb: Math.min(given.minimumExitThresholdDb, given.minimumEntryThresholdDb - 1),
    noiseFloorSmoothing: clamp(given.noiseFloorSmoothing, 0.001, 1),
    noiseConfirmationChunks: count(given.noiseConfirmationChunks, 2),
    spectralFlatnessNoiseThreshold,
    coloredNoiseFlatnessThreshold: clamp(given.coloredNoiseFlatnessThreshold, 0.05, spectralFlatnessNoiseThreshold),
    coloredNoiseZeroCrossingThreshold: clamp(given.coloredNoiseZeroCrossingThreshold, 0.02, 0.8),
    coloredNoiseLowFrequencyCeiling: clamp(given.coloredNoiseLowFrequencyCeiling, 0.2, 0.95),
    lowFrequencyNoiseRatio: clamp(given.lowFrequencyNoiseRatio, 0.1, 0.99),
    windMidBandRatio: clamp(given.windMidBandRatio, 0.05, 0.6),
    dominantBinNoiseRatio: clamp(given.dominantBinNoiseRatio, 0.1, 0.99),
  };
}
