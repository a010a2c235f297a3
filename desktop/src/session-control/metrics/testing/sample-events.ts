// One valid detail for each metric event type, as a Volcengine voice session would send it.
import { sha256Digest } from '../../../base/digest.ts';
import type { SessionMetricEventType } from '../../../shared/session-control/metrics/event-types.ts';
import { STAGES } from '../../../shared/session-control/metrics/progress-point.ts';
import {
  CLOSE_REQUEST_FLAGS,
  INGRESS_FLAGS,
  STOP_REQUEST_FLAGS,
} from '../../../shared/session-control/metrics/witness-records.ts';
import { recordOf, type PlainRecord } from '../../../shared/values.ts';

/**
 * metricsRig starts its session under this id. The blind-test sample hashes the id inside double
 * quotes, so its digest follows a change made here but differs from that of the bare id. No sample
 * carries a sessionId of its own, which is why belongsTo accepts them for whichever session is
 * live.
 */
export const SESSION_ID = 'desktop-1790000000000-1';

/**
 * Builds a complete progress point in which only the elapsed time varies. The segment starts at 0,
 * so an elapsedMs of 0 or more keeps the start from lying after the point, which the normalizer
 * refuses. Tests spread their differences over the result. One of them expects
 * normalizeTranslationProgress to return exactly these members, so a member added here that the
 * normalizer does not know would make that test fail.
 */
export const progressPoint = (elapsedMs: number) => ({
  ...recordOf(
    ['segmentStartElapsedMs', 'audioContextTimeMs', 'pendingItems', 'pendingChunks', 'scheduledSources'],
    () => 0,
  ),
  ...recordOf(['stopping', 'paused', 'reconnecting', 'splitTts', 'activePlayback', 'subtitleOnly'], () => false),
  elapsedMs,
  schemaVersion: 1,
  reason: 'periodic',
  phase: 'idle',
  generation: 1,
  running: true,
  outputMode: 'voice',
  socketState: 'open',
  audioContextState: 'running',
  stages: recordOf(STAGES, () => ({ count: 0, lastAtMs: null })),
  automaticAction: 'none',
  evidenceClass: 'local_boundaries_not_device_observed',
  rawTextPersisted: false,
  rawAudioPersisted: false,
});

/**
 * The same provider that metricsRig gives its session by default. A rig started with another
 * provider still sends these samples with this one, unless the difference passed to send replaces
 * it.
 */
const provider = 'volcengine';
/**
 * Each entry of WITNESS_LINKS is this object or spreads it, so the links agree on provider and
 * generation. Change the generation here and they move together; override it in a single event and
 * that link names a different connection.
 */
const connection = { provider, connectionGeneration: 1 };
/**
 * The base of latency, packet and segment, so a new time here moves them all, apart from the Qwen
 * segment, which sets its own 1500.
 */
const moment = { provider, observedAtMonotonicMs: 1000 };
/**
 * With the moment at 1000, a latency of 800 puts the first confirmed speech at 200 on the same
 * monotonic clock.
 */
const latency = { ...moment, latencyMs: 800, measurementStart: 'first_confirmed_speech' };
/**
 * Serves three first-packet events, two for split speech and one for integrated audio, so all
 * three report the same 800 ms.
 */
const packet = { ...latency, actualProviderCall: true };
/**
 * The two counts differ, 7 pending against a maximum of 8, so a test can tell which one reached a
 * metric.
 */
const capacity = { maxPendingItems: 8, pendingItems: 7, rejectedNewestSentence: true };
/**
 * The numbers agree with each other: the schedule runs from 500 to 900, which is the 400 ms of
 * outputAudioMs, and the moment at 1000 lies 100 ms after the scheduled end. Change one of the
 * times and the others must follow, or the sample describes a segment that could not have played
 * so.
 */
const segment = {
  ...moment,
  synthesisComplete: true,
  scheduledStartAtMonotonicMs: 500,
  scheduledEndAtMonotonicMs: 900,
  inputAudioMs: 440,
  outputAudioMs: 400,
  gapBeforeMs: 30,
};
/**
 * The lengths follow from the rate: 440 ms of input played at 1.1 takes 400 ms, the same pair that
 * segment holds. The Qwen sample overrides only mode and actualRate, so the lengths and the
 * requested rate carry over to it.
 */
const stretch = {
  applied: true,
  sentenceBoundary: true,
  pitchPreserving: true,
  mode: 'catchup',
  requestedRate: 1.1,
  actualRate: 1.1,
  inputAudioMs: 440,
  outputAudioMs: 400,
  processingDurationMs: 3,
};
/**
 * Shared by both public chat samples: 40 of 900 units are used, and the reserved one adds 7
 * requests against the limit of 1000. Both stand far below their limits, so the degraded sample
 * states its cause in its own reason member.
 */
const budget = { requestLimit: 1000, budgetUnitsUsed: 40, budgetUnitsLimit: 900 };

/** The links of one connection, in their order. */
export const WITNESS_LINKS = {
  'direct.volcengine.actual_dial_observed': {
    ...connection,
    purpose: 'translation',
    endpointClass: 'advanced-custom',
    officialEndpointHost: null,
    actualDialObserved: true,
  },
  'provider.session_ready': connection,
  'provider.ingress_while_output_gate_closed_observed': {
    ...connection,
    ...recordOf(INGRESS_FLAGS, () => false),
    providerOutputGateOpen: false,
    observedAfterProviderReady: true,
    capturedProviderPcmChunks: 10,
    sentProviderPcmChunks: 10,
    sentProviderPcmBytes: 32_000,
    suppressedProviderPcmChunks: 0,
    failedProviderPcmSendChunks: 0,
  },
  'provider.post_ingress_input_response_observed': {
    ...connection,
    observedAfterIngressBoundary: true,
    responseKind: 'source_partial',
  },
  'session.renderer_stop_requested': {
    ...connection,
    ...recordOf(STOP_REQUEST_FLAGS, () => false),
    requestedAtMonotonicMs: 2000,
    localStopRequested: true,
  },
  'provider.translation_socket_close_requested': {
    ...connection,
    ...recordOf(CLOSE_REQUEST_FLAGS, () => false),
    requestedAtMonotonicMs: 2010,
    localCloseRequested: true,
    remoteCloseObserved: false,
  },
  'provider.translation_socket_closed': connection,
} satisfies Partial<Record<SessionMetricEventType, PlainRecord>>;

/** A new session accepts them all, in this order. */
export const SAMPLE_EVENTS: Readonly<Record<SessionMetricEventType, PlainRecord>> = {
  'runtime.external_call_plan': { speechProvider: provider, outputMode: 'voice', publicChatEnabled: false },
  'runtime.ai_configuration_fingerprint': {
    provider,
    ttsModel: 'seed-tts-2.0',
    speechDetectorPolicy: { version: 'detector-v7' },
    ruleHash: `sha256:${'a'.repeat(64)}`,
  },
  'blind_test.segment_freeze_bound': {
    freezeSha256: 'a'.repeat(64),
    aggregateSha256: 'b'.repeat(64),
    sessionIdSha256: sha256Digest(`"${SESSION_ID}"`),
    segmentIndex: 0,
    effectiveProvider: provider,
    observedAt: '2026-12-01T08:00:00.000Z',
  },
  'microphone.started': { sampleRate: 48_000, targetSampleRate: 16_000 },
  'audio.input_preflight_completed': { accepted: true },
  'audio.input_health_warning': { classification: 'clipping' },
  'audio.input_discontinuity': { discontinuities: 3, maxGapMs: 250 },
  'audio.input_quality_changed': {
    level: 'degraded',
    previousLevel: 'good',
    reasons: ['sustained-clipping'],
    observedChunks: 100,
    ambientRatio: 0.64,
    latestNoiseFloorDb: -62.4,
  },
  'audio.input_tail_flushed': { flushedChunks: 2, finalPartialChunkPadded: true },
  'audio.loopback_blocked': { consecutiveRiskChunks: 12 },
  'audio.context_ready': {},
  'audio.context_resume_failed': {},
  'media.speech_detector_ready': { noiseFloorDb: -60, autoGainControlApplied: false },
  'media.first_speech_confirmed': { entryThresholdDb: -50 },
  'media.speech_candidate_rejected': { exitThresholdDb: -54 },
  'media.speech_burst_started': {},
  'media.speech_burst_ended': {},
  'media.provider_output_without_confirmed_speech': { ...moment, outputKind: 'split_tts_audio_packet' },
  'translation.progress_snapshot': progressPoint(5000),
  'provider.first_translation_pending_measurement': moment,
  'provider.first_translation_unmeasurable': { ...moment, reason: 'provider-output-preceded-local-speech-evidence' },
  'provider.first_translation': latency,
  'provider.first_confirmed_translation_observed': moment,
  'provider.first_voice': latency,
  'volcengine.tts.first_audio_packet': packet,
  'qwen.tts.first_audio_packet': packet,
  'provider.first_integrated_audio_packet': packet,
  'provider.first_audio_scheduled': { ...latency, scheduledDelayMs: 25, measurementEnd: 'webaudio_scheduled_start' },
  'translation.direct_to_tts': moment,
  'volcengine.queue.playback_segment_completed': segment,
  'qwen.queue.playback_segment_completed': { ...segment, provider: 'qwen', observedAtMonotonicMs: 1500 },
  'volcengine.queue.capacity_reached': capacity,
  'qwen.queue.capacity_reached': capacity,
  'volcengine.queue.sentences_explicitly_dropped': { totalDropped: 2 },
  'qwen.queue.sentences_explicitly_dropped': { newlyDropped: 1 },
  'volcengine.queue.local_time_stretch_completed': stretch,
  'qwen.queue.local_time_stretch_completed': { ...stretch, mode: 'strong', actualRate: 1.2 },
  'provider.integrated_audio_received': { chunkBytes: 9600, decodedSamples: 4800 },
  'provider.integrated_audio_scheduled': { scheduledDurationMs: 200 },
  'provider.integrated_audio_node_ended': {},
  'provider.integrated_audio_node_cancelled': {},
  'provider.integrated_audio_sentence_done': {
    providerBoundaryObserved: true,
    responseDone: true,
    playable: true,
    naturalPlaybackCompleted: true,
  },
  'provider.integrated_audio_dropped': { chunkCount: 4, reason: 'stopping' },
  'provider.error': { providerErrorCode: 'quota-exceeded' },
  'provider.translation_reconnect_attempt': {},
  'provider.translation_reconnect_failed': {},
  'audio.input_dropped_during_disconnect': {},
  'provider.translation_recovered': { droppedInputChunks: 12 },
  'provider.translation_reconnect_exhausted': {},
  'business_assistant.pre_speech_blocked': {
    reasonCodes: ['numbers-mismatch'],
    numericReasonCodes: ['units-mismatch'],
    productReferenceStatus: 'resolved',
    productReferenceReason: 'explicit-product-id',
    productReferenceCandidateCount: 3,
  },
  'business_assistant.pre_speech_gate_failed': {},
  'public_chat.translation_budget_reserved': { ...budget, requestCount: 7, direction: 'incoming' },
  'public_chat.translation_budget_degraded': { ...budget, reason: 'session-budget-limit' },
  ...WITNESS_LINKS,
  'session.renderer_stopped': {
    capturedProviderPcmChunks: 130,
    sentProviderPcmChunks: 130,
    providerEventKindCounts: { source_final: 4, translation_final: 4, session_finished: 1 },
    inputQualityObservedChunks: 130,
  },
};

/**
 * Object.keys keeps the order in which the samples are written, with the witness links in their
 * place just before the renderer's final report, so a loop over this list sends them in an order
 * that a new session accepts. The Record type demands a sample for each event type, which keeps
 * the list complete: a new type without a sample fails the type check. The start and stop of the
 * runtime are not in it, since the collector handles those itself. The cast is needed because
 * Object.keys is typed as string[].
 */
export const METRIC_TYPES = Object.keys(SAMPLE_EVENTS) as SessionMetricEventType[];
