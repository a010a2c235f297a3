// The fixed tuning of every live session. The first three tables go whole into the fingerprint, so their changes show there.
import type { TranslationTuning } from '../../src/shared/membership/membership-types.ts';

export const speechDetectorPolicy = Object.freeze({
  version: 'adaptive-spectrum-v7-temporal-low-voice-recovery',
  frameMs: 100,
  calibrationChunks: 12,
  calibrationWarmupChunks: 5,
  calibrationTimeoutMs: 8000,
  calibrationMaxRangeDb: 10,
  confirmationChunks: 3,
  noiseConfirmationChunks: 3,
  hangoverChunks: 8,
  entryMarginDb: 9,
  exitMarginDb: 5,
  spectralFlatnessNoiseThreshold: 0.42,
  coloredNoiseFlatnessThreshold: 0.09,
  coloredNoiseZeroCrossingThreshold: 0.1,
  coloredNoiseLowFrequencyCeiling: 0.78,
  lowFrequencyNoiseRatio: 0.45,
  windMidBandRatio: 0.38,
  dominantBinNoiseRatio: 0.78,
  inputHighPassHz: 80,
});

/** It describes the upload; nothing branches on it. */
export const audioIngressPolicy = Object.freeze({
  version: 'continuous-bandlimited-v1',
  targetSampleRate: 16000,
  passbandHz: 6720,
  stopbandHz: 8000,
  minimumStopbandAttenuationDb: 60,
  volcengineNonLoopbackTransport: 'continuous-denoised-waveform',
  volcengineLoopbackTransport: 'equal-length-zero-frame',
  qwenTransport: 'generation-bound-two-frame-candidate-preroll',
});

const PREFLIGHT_TIMEOUT_MS = 8000;

export const inputQualityPolicy = Object.freeze({
  version: 'privacy-safe-input-quality-v4-degraded-environment',
  windowChunks: 100,
  minimumChunks: 20,
  preflightChunks: 30,
  preflightTimeoutMs: PREFLIGHT_TIMEOUT_MS,
  normalStableWindowMs: 3000,
  recoveryBudgetMs: speechDetectorPolicy.calibrationTimeoutMs + PREFLIGHT_TIMEOUT_MS + 1000,
  blockDegradedPreflight: false,
  failClosedOnHardwareFaultRuntime: false,
  environmentalUnsafeRuntimeAction: 'degrade-and-continue',
  automaticProviderSwitch: false,
  rawAudioPersisted: false,
});

/** How a session sets up the player of the provider's own voice. */
export const providerVoicePolicy = Object.freeze({
  directPresentation: true,
  catchupPlayback: true,
  startLeadSeconds: 0.025,
  sentenceDoneTimeoutMs: 15_000,
  translationGateTimeoutMs: 3600,
  // The sentences of a two-minute outage come back faster than they play, and one too many turns the voice off.
  maxPendingSentencePlans: 100,
});

export const INTEGRATED_BOUNDARY_TIMEOUT_MS = 15_000;
export const TIMED_FINAL_WAIT_MS = 2000;
export const TIMED_FINAL_WAIT_CAPACITY = 20;
export const TIMED_FINAL_TOMBSTONE_LIMIT = 10_000;
export const SPLIT_TTS_SOURCE_WAIT_MS = 120;
export const SPLIT_TTS_RECOVERY_DELAYS_MS = [1000, 3000, 10_000, 30_000] as const;
export const PROVIDER_RECONNECT_DELAYS_MS = [1000, 2000, 4000, 8000, 15_000, 30_000] as const;

/** Attempts count from 1, and the last delay repeats without limit. */
export function delayForAttempt(delaysMs: readonly number[], attempt: number): number {
  return delaysMs[Math.min(attempt, delaysMs.length) - 1] ?? 0;
}

/** For a session whose start brought no tuning. */
export const DEFAULT_TUNING: Omit<TranslationTuning, 'revision'> = {
  qwenSilenceDurationMs: 800,
  qwenSpeechSegmentation: 'clause',
  qwenMinClauseWords: 4,
  qwenMinClauseChars: 18,
};
