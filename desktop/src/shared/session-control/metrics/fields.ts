// Every counted field of a session, declared once. The new record, its updates, the snapshot, the snapshot's type and
// the restore all follow from these tables.
import {
  candidateCounts,
  counter,
  countMap,
  fixed,
  largest,
  latest,
  latestWords,
  optionalTotal,
  runningTotal,
  sum,
} from './field-kinds.ts';
import {
  allowedString,
  safeBoolean,
  safeCount,
  safeDbfs,
  safeDbRange,
  safeDiagnosticCode,
  safeMilliseconds,
  safePlaybackRate,
  safePositiveCount,
  safeTimestamp,
  safeUnitRatio,
} from './value-rules.ts';
import {
  AUDIO_DATA_PATH_DIAGNOSES,
  INPUT_QUALITY_FINAL_LEVELS,
  INPUT_QUALITY_REASONS,
  INTEGRATED_AUDIO_DROP_REASONS,
  NUMERIC_REASON_CODES,
  PRE_SPEECH_REASON_CODES,
  PRODUCT_REFERENCE_REASONS,
  PRODUCT_REFERENCE_STATUSES,
  PUBLIC_CHAT_BUDGET_REASONS,
} from './vocabulary.ts';

/** The queue of the separate voice. */
export const QUEUE_FIELDS = {
  capacityReachedEvents: counter,
  maxPendingItems: largest(safeCount),
  maxPendingItemsAtCapacity: largest(safeCount),
  rejectedNewestSentences: counter,
  explicitlyDroppedSentences: counter,
  timeStretchAppliedSentences: counter,
  catchupAppliedSentences: counter,
  strongCatchupAppliedSentences: counter,
  maxActualPlaybackRate: largest(safePlaybackRate),
  totalTimeStretchInputAudioMs: sum(safeMilliseconds),
  totalTimeStretchOutputAudioMs: sum(safeMilliseconds),
  totalTimeStretchProcessingMs: sum(safeMilliseconds),
};

/** Losses and recoveries of the translation connection. */
export const CONNECTION_FIELDS = {
  disconnections: counter,
  reconnectAttempts: counter,
  reconnectFailures: counter,
  recoveries: counter,
  reconnectExhausted: counter,
  inputDropSignals: counter,
  reportedDroppedInputChunks: counter,
};

/** From the microphone to the provider, and the provider's voice back. */
export const AUDIO_FIELDS = {
  healthWarningEvents: counter,
  clippingWarnings: counter,
  noisyWarnings: counter,
  otherHealthWarnings: counter,
  continuityWarningEvents: counter,
  reportedDiscontinuities: runningTotal,
  maxGapMs: largest(safeMilliseconds, safeCount),
  loopbackBlockEvents: counter,
  maxConsecutiveLoopbackRiskChunks: largest(safeCount),
  contextReadyEvents: counter,
  contextResumeFailures: counter,

  // The provider's own voice.
  integratedProviderChunksReceived: counter,
  integratedProviderBytesReceived: counter,
  integratedDecodedSamples: counter,
  integratedScheduledChunks: counter,
  integratedScheduledAudioMs: sum(safeMilliseconds),
  integratedNodeEndedEvents: counter,
  integratedNodeCancelledEvents: counter,
  integratedSentenceDoneEvents: counter,
  integratedDroppedChunks: counter,
  integratedDropReasonCounts: countMap(INTEGRATED_AUDIO_DROP_REASONS),

  // The speech detector.
  detectorReadyEvents: counter,
  confirmedSpeechEvents: counter,
  speechBurstStartedEvents: counter,
  speechBurstEndedEvents: counter,
  rejectedCandidateEvents: counter,
  providerOutputWithoutConfirmedSpeechEvents: counter,

  // The quality of the microphone's input.
  inputQualityChangeEvents: counter,
  inputQualityDegradedEvents: counter,
  inputQualityUnsafeEvents: counter,
  inputQualityRecoveredEvents: counter,
  inputQualityLevel: latest((value) => allowedString(value, INPUT_QUALITY_FINAL_LEVELS)),
  inputQualityCurrentReasons: latestWords(INPUT_QUALITY_REASONS),
  inputQualityReasonCounts: countMap(INPUT_QUALITY_REASONS),
  inputQualityObservedChunks: optionalTotal,
  inputQualityExactZeroChunks: optionalTotal,
  inputQualityConsecutiveExactZeroChunks: latest(safeCount),
  inputQualityLongestConsecutiveExactZeroChunks: largest(safeCount),
  inputQualityCandidateRejections: optionalTotal,
  inputQualitySustainedCandidateRejections: optionalTotal,
  inputQualitySignalFaultChunks: optionalTotal,
  inputQualityClippingChunks: optionalTotal,
  inputQualityAmbientRmsChunks: optionalTotal,
  inputQualityExactZeroRatio: latest(safeUnitRatio),
  inputQualityAmbientRatio: latest(safeUnitRatio),
  inputQualityAmbientRmsMedianDb: latest(safeDbfs),
  inputQualityAmbientRmsP95Db: latest(safeDbfs),
  inputQualityLatestNoiseFloorDb: latest(safeDbfs),
  inputQualityNoiseFloorRangeDb: latest(safeDbRange),

  // The end of the input, and the settings of detector and capture.
  inputTailFlushEvents: counter,
  flushedInputChunks: counter,
  finalPartialChunksPadded: counter,
  noiseFloorDb: latest(safeDbfs),
  entryThresholdDb: latest(safeDbfs),
  exitThresholdDb: latest(safeDbfs),
  echoCancellationApplied: latest(safeBoolean),
  noiseSuppressionApplied: latest(safeBoolean),
  autoGainControlApplied: latest(safeBoolean),

  // The upload.
  localPreflightPcmChunks: runningTotal,
  capturedProviderPcmChunks: runningTotal,
  sentProviderPcmChunks: runningTotal,
  sentProviderPcmBytes: runningTotal,
  failedProviderPcmSendChunks: runningTotal,
  sentProviderAudioMs: runningTotal,
  suppressedProviderPcmChunks: runningTotal,

  // The provider's answers. The times and generations come from the witness chain.
  providerResponseEvidenceEvents: counter,
  providerHandshakeResponseEvents: counter,
  providerSessionReadyAt: latest(safeTimestamp),
  providerSessionReadyGeneration: latest(safePositiveCount),
  providerPostIngressResponseEvents: counter,
  firstProviderPostIngressResponseAt: latest(safeTimestamp),
  firstProviderPostIngressResponseGeneration: latest(safeCount),
  translationSocketCloseEvents: counter,
  lastTranslationSocketClosedAt: latest(safeTimestamp),
  lastTranslationSocketClosedGeneration: latest(safeCount),
  translationSocketCloseRequestEvents: counter,
  lastTranslationSocketCloseRequestedAt: latest(safeTimestamp),
  lastTranslationSocketCloseRequestedGeneration: latest(safePositiveCount),
  providerErrorEvents: counter,
  lastProviderErrorCode: latest(safeDiagnosticCode),
  dataPathDiagnosis: latest((value) => allowedString(value, AUDIO_DATA_PATH_DIAGNOSES)),
};

/** Sentences that were held back before they were spoken. */
export const PRE_SPEECH_FIELDS = {
  blockedSentences: counter,
  ruleBlockedSentences: counter,
  gateFailureBlockedSentences: counter,
  reasonCounts: countMap([...PRE_SPEECH_REASON_CODES, 'other', 'gate-unavailable']),
  numericReasonCounts: countMap([...NUMERIC_REASON_CODES, 'other']),
  productReferenceStatusCounts: countMap([...PRODUCT_REFERENCE_STATUSES, 'other']),
  productReferenceReasonCounts: countMap([...PRODUCT_REFERENCE_REASONS, 'other']),
  productReferenceCandidateCount: candidateCounts,
};

/** The public chat's translation budget. */
export const PUBLIC_CHAT_FIELDS = {
  translationRequests: runningTotal,
  incomingTranslationRequests: counter,
  outgoingTranslationRequests: counter,
  sessionRequestLimit: latest(safeCount),
  budgetUnitsUsed: runningTotal,
  budgetUnitsLimit: latest(safeCount),
  degradedCount: counter,
  degradationReasonCounts: countMap(PUBLIC_CHAT_BUDGET_REASONS),
  budgetEvidenceClass: fixed('deterministic-estimate-not-provider-billing'),
};
