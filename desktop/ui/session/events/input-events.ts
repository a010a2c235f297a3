// The events of the microphone: its opening, its quality, and the speech heard in it.
import { ofProvider, plain } from './event-row.ts';

/**
 * Describes the events of microphone input as a table of typed rows, from the opened device
 * through signal quality and speech detection to the last chunks at the end. The interfaces hold
 * detector fields that several events share: the ready event and both speech confirmations report
 * the same thresholds, so a confirmation can be read against the values the detector began with. A
 * field added to the shared settings becomes required in each of these events. The rows are only
 * data, and measuring and sending are left to the code that uses them.
 */
interface DetectorSettings {
  noiseFloorDb: number;
  entryThresholdDb: number;
  exitThresholdDb: number;
  echoCancellationApplied: boolean | null;
  noiseSuppressionApplied: boolean | null;
  autoGainControlApplied: boolean | null;
}

/**
 * Used by the first confirmation and by the later ones, so both must supply the same fields. The
 * settings are repeated in each event, which makes it readable without the earlier ready event.
 */
interface ConfirmedSpeech extends DetectorSettings {
  connectionGeneration: number;
  detectorPolicyVersion: string;
  confirmationChunks: number;
  /**
   * Tells how far the start of the speech was moved back. With 300, speech confirmed at 5000 ms is
   * taken to have begun at 4700 ms.
   */
  backdatedByMs: number;
}

/**
 * Shared by both confirmation rows, so that the first speech and later speech can't drift apart in
 * what they state. Changing a value here changes both events.
 */
const CONFIRMED_SPEECH = { rawAudioPersisted: false, providerOutputControlledByLocalVad: false };

export const INPUT_EVENTS = {
  'audio.input_background_retry_requested': plain<{ reasonCode: string }>({
    sessionAction: 'continue',
    providerGenerationInvalidated: false,
    rawAudioPersisted: false,
  }),
  'audio.input_device_reacquired': ofProvider<{ inputGeneration: number; attempts: number }>({
    signalRecovered: false,
    sessionAction: 'continue',
    userRestartRequired: false,
    rawAudioPersisted: false,
  }),
  'audio.input_discontinuity': plain<{ discontinuities: number; maxGapMs: number; capturedAudioMs: number }>({
    rawAudioPersisted: false,
  }),
  'audio.input_health_warning': plain<{ classification: string; rmsDb: number; peak: number; clippingRatio: number }>({
    rawAudioPersisted: false,
  }),
  'audio.input_preflight_completed': plain({
    accepted: true,
    observedAccepted: false,
    reason: 'background-observation',
    blockingGateRemoved: true,
    rawAudioPersisted: false,
  }),
  'audio.input_quality_changed': plain<{
    /**
     * Null leaves room for a change that has no earlier level, such as the first one.
     */
    previousLevel: string | null;
    level: string;
    /**
     * A list can only be given by the sender, since the fixed part of a row holds single values
     * and no arrays.
     */
    reasons: readonly string[];
    observedChunks: number;
    exactZeroChunks: number;
    /**
     * The ratio travels with its counts because it says little by itself: 0.5 can come from 1
     * chunk in 2 or from 500 in 1000.
     */
    exactZeroRatio: number;
    /**
     * The current run and the longest run are two fields. A current run of 0 does not rule out a
     * long gap earlier.
     */
    consecutiveExactZeroChunks: number;
    longestConsecutiveExactZeroChunks: number;
    candidateRejections: number;
    sustainedCandidateRejections: number;
    signalFaultChunks: number;
    clippingChunks: number;
    ambientRatio: number;
    ambientRmsChunks: number;
    ambientRmsMedianDb: number;
    ambientRmsP95Db: number;
    noiseFloorRangeDb: number;
    latestNoiseFloorDb: number;
    /**
     * Part of the detail, not a constant, so the policy in force is recorded with the quality
     * change it applied to.
     */
    failClosedOnHardwareFaultRuntime: boolean;
    environmentalUnsafeRuntimeAction: string;
  }>({ automaticProviderSwitch: false, rawAudioPersisted: false }),
  'audio.input_recovery_failed': ofProvider<{ attempt: number; maxAttempts: number; nextRetryDelayMs: number | null }>({
    sessionAction: 'continue',
    rawErrorPersisted: false,
  }),
  'audio.input_signal_recovered': ofProvider<{ inputGeneration: number }>({
    sessionAction: 'continue',
    rawAudioPersisted: false,
  }),
  'audio.input_tail_chunk_dropped': ofProvider({
    reason: 'sealed-tail-send-failed',
    rawAudioPersisted: false,
    rawErrorPersisted: false,
  }),
  'audio.input_tail_flush_failed': ofProvider({
    failureClass: 'sealed-tail-snapshot-failed',
    rawAudioPersisted: false,
    rawErrorPersisted: false,
  }),
  'audio.input_tail_flushed': ofProvider<{
    /**
     * Flushed, processed and failed chunks are separate counts. Don't derive one from the others
     * unless the sender's counting bears it out.
     */
    flushedChunks: number;
    processedChunks: number;
    drainFailedChunks: number;
    /**
     * Marks a last chunk that was filled up to full size, so its length is not all recorded sound.
     */
    finalPartialChunkPadded: boolean;
    /**
     * Names the input that was sealed, which by the time of sending need not be the current one.
     */
    sealedInputGeneration: number;
  }>({ inputAlreadyClosed: true, rawAudioPersisted: false }),
  'audio.loopback_blocked': plain<{ consecutiveRiskChunks: number; similarity: number }>({
    audioForwarded: 'zero-filled-continuity-frame',
    providerTimelinePreserved: true,
    rawAudioPersisted: false,
  }),
  'media.first_speech_confirmed': ofProvider<ConfirmedSpeech>(CONFIRMED_SPEECH),
  'media.speech_burst_ended': ofProvider<{ detectorPolicyVersion: string; reason: string }>({
    rawAudioPersisted: false,
  }),
  'media.speech_burst_started': ofProvider<{ detectorPolicyVersion: string; backdatedByMs: number | null }>({
    rawAudioPersisted: false,
  }),
  'media.speech_candidate_rejected': ofProvider<{
    /**
     * The measurements below go with each rejection, so that a threshold can be judged from the
     * numbers and not just from the reason.
     */
    reason: string;
    noiseKind: string;
    rejectedCandidateChunks: number;
    rmsDb: number;
    noiseFloorDb: number;
    entryThresholdDb: number;
    exitThresholdDb: number;
    spectralFlatness: number;
    lowBandFlatness: number;
    lowFrequencyRatio: number;
    midBandRatio: number;
    dominantBinRatio: number;
    dominantHz: number;
    zeroCrossingRate: number;
    periodicityCorrelation: number;
    periodicityProminence: number;
    periodicityHz: number;
  }>({ rawAudioPersisted: false }),
  'media.speech_confirmed': ofProvider<ConfirmedSpeech>(CONFIRMED_SPEECH),
  'media.speech_detector_ready': ofProvider<
    DetectorSettings & {
      /**
       * Added to the shared detector settings by intersection, so a sender has to fill in both
       * groups.
       */
      detectorPolicyVersion: string;
      calibrationMs: number;
      captureConstraintProfile: string;
      calibrationObservedChunks: number;
      calibrationEffectiveChunks: number;
      calibrationDigitalSilenceChunks: number;
      calibrationWarmupChunks: number;
      calibrationTimeoutMs: number;
      calibrationRangeDb: number;
      /**
       * Stands beside the chunk counts because a calibration can also end without a stable window,
       * and the thresholds then deserve less weight.
       */
      calibrationWindowStable: boolean;
      inputHighPassHz: number;
    }
  >({ autoGainControlRequested: false, rawAudioPersisted: false }),
  'microphone.started': plain<{
    /**
     * Only says whether a device was selected. Its label is not part of the event.
     */
    selectedDevice: boolean;
    sampleRate: number;
    /**
     * May differ from sampleRate. The target is fixed at 16000 below, so a context at 48000 is
     * reduced by 3 to 1.
     */
    audioContextSampleRate: number;
    resamplerPolicyVersion: string;
    /**
     * Audio at 16000 samples a second can hold frequencies up to 8000 Hz. Higher ones must be
     * filtered out before the rate is reduced, or they fold back into the speech band.
     */
    resamplerPassbandHz: number;
    resamplerStopbandHz: number;
    resamplerFilterTaps: number;
    channelCount: number | null;
    /**
     * Reports what was applied, with null for unknown. A browser may not follow the requested
     * constraints, so the request and the result are kept apart.
     */
    echoCancellationApplied: boolean | null;
    noiseSuppressionApplied: boolean | null;
    autoGainControlApplied: boolean | null;
    captureConstraintProfile: string;
    inputHighPassHz: number;
    routedToLiveMix: boolean;
  }>({ targetSampleRate: 16000, autoGainControlRequested: false, rawAudioPersisted: false }),
  'microphone.track_ended': plain({
    inputGenerationCurrent: true,
    action: 'background-retry',
    sessionAction: 'continue',
    rawAudioPersisted: false,
  }),
  'microphone.track_muted': plain({
    inputGenerationCurrent: true,
    action: 'background-retry',
    sessionAction: 'continue',
    rawAudioPersisted: false,
  }),
  'provider.replacement_handoff_cancelled_for_local_candidate': ofProvider<{
    connectionGeneration: number;
    /**
     * How much local speech had gathered when the handoff was called off.
     */
    candidateChunks: number;
    oldSessionPreserved: boolean;
  }>({ rawAudioPersisted: false, rawProviderMessagePersisted: false }),
};
