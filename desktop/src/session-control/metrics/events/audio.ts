// Events about the microphone, the speech detector and the provider's own voice, and the page's final account.
import { knownWords } from '../../../shared/session-control/metrics/field-kinds.ts';
import type { AUDIO_FIELDS } from '../../../shared/session-control/metrics/fields.ts';
import type { AudioMetrics } from '../../../shared/session-control/metrics/metrics-snapshot.ts';
import { addCounter, safeCount, safePositiveCount } from '../../../shared/session-control/metrics/value-rules.ts';
import {
  INPUT_QUALITY_LEVELS,
  INPUT_QUALITY_REASONS,
  INTEGRATED_AUDIO_DROP_REASONS,
  PROVIDER_RESPONSE_EVIDENCE_KINDS,
  type AudioDataPathDiagnosis,
} from '../../../shared/session-control/metrics/vocabulary.ts';
import { asRecord, isOneOf, recordOf, type PlainRecord } from '../../../shared/values.ts';
import { states } from '../exact-shapes.ts';
import type { Reports } from '../tally.ts';
import { always, countIf, wordOrOther, type EventRules } from './event-rule.ts';

/**
 * Taking the keys from the snapshot type makes a misspelt field name in the tables below a compile
 * error.
 */
type AudioField = keyof AudioMetrics;

/** Each field with its key in a change of quality. The final account uses the field's own name. */
const INPUT_QUALITY_KEYS = Object.entries({
  inputQualityObservedChunks: 'observedChunks',
  inputQualityExactZeroChunks: 'exactZeroChunks',
  inputQualityExactZeroRatio: 'exactZeroRatio',
  inputQualityConsecutiveExactZeroChunks: 'consecutiveExactZeroChunks',
  inputQualityLongestConsecutiveExactZeroChunks: 'longestConsecutiveExactZeroChunks',
  inputQualityCandidateRejections: 'candidateRejections',
  inputQualitySustainedCandidateRejections: 'sustainedCandidateRejections',
  inputQualitySignalFaultChunks: 'signalFaultChunks',
  inputQualityClippingChunks: 'clippingChunks',
  inputQualityAmbientRatio: 'ambientRatio',
  inputQualityAmbientRmsChunks: 'ambientRmsChunks',
  inputQualityAmbientRmsMedianDb: 'ambientRmsMedianDb',
  inputQualityAmbientRmsP95Db: 'ambientRmsP95Db',
  inputQualityNoiseFloorRangeDb: 'noiseFloorRangeDb',
  inputQualityLatestNoiseFloorDb: 'latestNoiseFloorDb',
} satisfies Partial<Record<AudioField, string>>);

/**
 * The final account copies these under their own names. The captured, sent and failed chunk counts
 * among them also decide the data path diagnosis, so they must be reported before it is made.
 */
const DATA_PATH_COUNTS: readonly AudioField[] = [
  'localPreflightPcmChunks',
  'capturedProviderPcmChunks',
  'sentProviderPcmChunks',
  'sentProviderPcmBytes',
  'failedProviderPcmSendChunks',
  'sentProviderAudioMs',
  'suppressedProviderPcmChunks',
];

/**
 * These accompany the ready, confirmed and rejected events of the detector. The two speech burst
 * events are only counted and carry no settings.
 */
const DETECTOR_SETTINGS: readonly AudioField[] = [
  'noiseFloorDb',
  'entryThresholdDb',
  'exitThresholdDb',
  'echoCancellationApplied',
  'noiseSuppressionApplied',
  'autoGainControlApplied',
];

/**
 * A finished sentence is counted only if its event states all four. Otherwise the event is still
 * accepted, with an increment of 0.
 */
const SENTENCE_PLAYED_TO_ITS_END = {
  providerBoundaryObserved: true,
  responseDone: true,
  playable: true,
  naturalPlaybackCompleted: true,
};

/**
 * Turns a function from detail to fields into a rule on the audio tally. Such a rule never
 * refuses, so its event type is marked as observed even when the detail holds no usable value.
 */
const reporting = (reports: (detail: PlainRecord) => Reports<typeof AUDIO_FIELDS>) =>
  always(({ audio }, detail) => audio.report(reports(detail)));

/**
 * Ignores the detail: counting('contextReadyEvents') reports { contextReadyEvents: 1 } for each
 * event.
 */
const counting = (field: AudioField) => reporting(() => ({ [field]: 1 }));

/**
 * Copies raw values without checking them here. A key that the detail lacks is passed on as
 * undefined.
 */
const sameNamed = (fields: readonly AudioField[], detail: PlainRecord) => recordOf(fields, (field) => detail[field]);

/**
 * A ready event, for example, reports the six settings as the detail gives them, together with
 * detectorReadyEvents: 1.
 */
const detectorEvent = (field: AudioField) =>
  reporting((detail) => ({ ...sameNamed(DETECTOR_SETTINGS, detail), [field]: 1 }));

/**
 * The detail uses the short keys of INPUT_QUALITY_KEYS here, so its observedChunks is reported as
 * inputQualityObservedChunks.
 */
const inputQualityChanged = always(({ audio }, detail) => {
  const { level, previousLevel, reasons } = detail;
  // An unknown level leaves every figure alone, the change counter included, but the event itself
  // still counts as observed.
  if (!isOneOf(level, INPUT_QUALITY_LEVELS)) return;
  // A recovery needs both ends of the change. From 'degraded' to 'good' reports one change and one
  // recovery, while a first 'good' without a previous level reports one change and no recovery.
  audio.report({
    inputQualityChangeEvents: 1,
    inputQualityDegradedEvents: countIf(level === 'degraded'),
    inputQualityUnsafeEvents: countIf(level === 'unsafe'),
    inputQualityRecoveredEvents: countIf(level === 'good' && isOneOf(previousLevel, ['degraded', 'unsafe'])),
    inputQualityLevel: level,
    inputQualityCurrentReasons: reasons,
    inputQualityReasonCounts: knownWords(reasons, INPUT_QUALITY_REASONS),
    ...Object.fromEntries(INPUT_QUALITY_KEYS.map(([field, key]) => [field, detail[key]])),
  });
});

/**
 * Adds up the counts of the known evidence kinds only. Other keys, such as error, do not enter the
 * sum, and a missing or unusable count adds 0 instead of spoiling the total.
 */
function providerResponseEvidenceEvents(countsByKind: PlainRecord): number {
  return PROVIDER_RESPONSE_EVIDENCE_KINDS.reduce(
    (total, kind) => addCounter(total, safeCount(countsByKind[kind]) ?? 0),
    0,
  );
}

/** Names the first station between microphone and provider at which something went wrong. */
function diagnoseProviderDataPath(audio: AudioMetrics): AudioDataPathDiagnosis {
  // The order of the tests is the order of the path, and the first match wins. Nothing captured
  // also means nothing sent, so this test has to come before the one for blocked ingress.
  if (audio.capturedProviderPcmChunks === 0) return 'no-audio-captured';
  // With 10 chunks captured, 2 failed and none sent, the answer is 'provider-send-failed'. Were
  // the next test made first, the failed sends would be hidden behind 'provider-ingress-blocked'.
  if (audio.failedProviderPcmSendChunks > 0) return 'provider-send-failed';
  if (audio.sentProviderPcmChunks === 0) return 'provider-ingress-blocked';
  // An error outranks evidence of a response: five responses and one error still give
  // 'provider-error-observed'.
  if (audio.providerErrorEvents > 0) return 'provider-error-observed';
  return audio.providerResponseEvidenceEvents === 0 ? 'provider-response-not-observed' : 'provider-response-observed';
}

/** What a segment that was too short to be judged still adds to those before it. */
const isCountedField = ([field]: readonly [string, string]) => /(?:Chunks|Rejections)$/.test(field);

/** The figures of one segment: a pause ends it, and a resume begins the next. */
const finalAccount = always(({ audio, queue }, detail) => {
  // A segment without enough evidence must not overwrite an earlier verdict. If 'good' is already
  // stored, a short last segment leaves the level and its reasons as they are. If no level is
  // stored yet, even 'insufficient-evidence' is taken.
  const judged = detail.inputQualityLevel !== 'insufficient-evidence' || audio.copy().inputQualityLevel === null;
  // For an unjudged segment inputQualityClippingChunks passes the filter, while ratios and decibel
  // values are left out because they would describe too little audio.
  const qualityKeys = judged ? INPUT_QUALITY_KEYS : INPUT_QUALITY_KEYS.filter(isCountedField);
  audio.report({
    ...sameNamed(DATA_PATH_COUNTS, detail),
    ...(judged && {
      inputQualityLevel: detail.inputQualityLevel,
      inputQualityCurrentReasons: detail.inputQualityReasons,
    }),
    ...Object.fromEntries(qualityKeys.map(([field]) => [field, detail[field]])),
  });
  const countsByKind = asRecord(detail.providerEventKindCounts);
  // Live events have already counted response evidence and errors one by one. The totals of the
  // page cover the same events, so they go through raiseTo, because reporting them would count
  // them twice.
  audio.raiseTo('providerResponseEvidenceEvents', providerResponseEvidenceEvents(countsByKind));
  audio.raiseTo('providerErrorEvents', countsByKind.error);
  // The diagnosis reads the tally and not the detail, so it must follow the reports and raises
  // above. Without a usable captured count no new diagnosis is reported, since a missing figure is
  // not the same as no audio.
  if (safeCount(detail.capturedProviderPcmChunks) !== null)
    audio.report({ dataPathDiagnosis: diagnoseProviderDataPath(audio.copy()) });
  // Closing comes last, so that all the figures above still belong to the segment that ends. The
  // queue's tally is closed at the same moment, although this event reports nothing to it.
  audio.endSegment();
  queue.endSegment();
});

/**
 * Only the first two rules can refuse. That matters for 'microphone.started': a blind test segment
 * can no longer be bound once this type is observed, and a start with another target sample rate
 * than 16,000 is refused and does not mark it.
 */
export const audioRules = {
  // These two change no field. They count by joining the observed event types.
  'microphone.started': (_session, detail) =>
    safePositiveCount(detail.sampleRate) !== null && detail.targetSampleRate === 16_000,
  'audio.input_preflight_completed': (_session, detail) => detail.accepted === true,

  'audio.input_health_warning': reporting(({ classification }) => ({
    healthWarningEvents: 1,
    clippingWarnings: countIf(classification === 'clipping'),
    noisyWarnings: countIf(classification === 'noisy'),
    otherHealthWarnings: countIf(classification !== 'clipping' && classification !== 'noisy'),
  })),
  'audio.input_discontinuity': reporting((detail) => ({
    continuityWarningEvents: 1,
    reportedDiscontinuities: detail.discontinuities,
    maxGapMs: detail.maxGapMs,
  })),
  'audio.input_quality_changed': inputQualityChanged,
  'audio.input_tail_flushed': reporting((detail) => ({
    inputTailFlushEvents: 1,
    flushedInputChunks: detail.flushedChunks,
    finalPartialChunksPadded: countIf(detail.finalPartialChunkPadded === true),
  })),
  'audio.loopback_blocked': reporting((detail) => ({
    loopbackBlockEvents: 1,
    maxConsecutiveLoopbackRiskChunks: detail.consecutiveRiskChunks,
  })),
  'audio.context_ready': counting('contextReadyEvents'),
  'audio.context_resume_failed': counting('contextResumeFailures'),

  'media.speech_detector_ready': detectorEvent('detectorReadyEvents'),
  'media.first_speech_confirmed': detectorEvent('confirmedSpeechEvents'),
  'media.speech_candidate_rejected': detectorEvent('rejectedCandidateEvents'),
  'media.speech_burst_started': counting('speechBurstStartedEvents'),
  'media.speech_burst_ended': counting('speechBurstEndedEvents'),

  'provider.integrated_audio_received': reporting((detail) => ({
    integratedProviderChunksReceived: 1,
    integratedProviderBytesReceived: detail.chunkBytes,
    integratedDecodedSamples: detail.decodedSamples,
  })),
  'provider.integrated_audio_scheduled': reporting((detail) => ({
    integratedScheduledChunks: 1,
    integratedScheduledAudioMs: detail.scheduledDurationMs,
  })),
  'provider.integrated_audio_node_ended': counting('integratedNodeEndedEvents'),
  'provider.integrated_audio_node_cancelled': counting('integratedNodeCancelledEvents'),
  'provider.integrated_audio_sentence_done': reporting((detail) => ({
    integratedSentenceDoneEvents: countIf(states(detail, SENTENCE_PLAYED_TO_ITS_END)),
  })),
  'provider.integrated_audio_dropped': reporting((detail) => ({
    integratedDroppedChunks: safeCount(detail.chunkCount) ?? 1,
    integratedDropReasonCounts: [wordOrOther(detail.reason, INTEGRATED_AUDIO_DROP_REASONS)],
  })),

  'provider.error': reporting((detail) => ({
    providerErrorEvents: 1,
    lastProviderErrorCode: detail.providerErrorCode,
  })),
  'session.renderer_stopped': finalAccount,
} satisfies EventRules;
