/*
 * Sends metric events to a fresh rig and checks the snapshot they leave, or that the last of them
 * is refused. One test sends every sample type once and compares whole sections. Two tables then
 * drive the edge cases: `applied` lists event sequences with the value expected at one path, and
 * `refused` lists sequences whose last event must be turned down. The final test checks the limit
 * of the translation timeline. No state passes from one case to the next, because each builds its
 * own rig.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { SessionMetricEventType } from '../../../shared/session-control/metrics/event-types.ts';
import type { PlainRecord } from '../../../shared/values.ts';
import { metricsRig } from '../testing/metrics-rig.ts';
import { METRIC_TYPES } from '../testing/sample-events.ts';

/**
 * The optional record holds just the fields in which the event differs from the sample of its
 * type, so a row of the tables shows only what matters to its case.
 */
type Sent = readonly [type: SessionMetricEventType, difference?: PlainRecord];

function snapshotAfter(events: readonly Sent[]) {
  const { send, current } = metricsRig();
  // Acceptance is asserted for every event, so a row in `applied` cannot pass because an event was
  // refused. An accepted event may still change nothing: a second first translation with latency 5
  // is taken, yet the 800 of the first one stays.
  for (const [type, difference] of events) assert.equal(send(type, difference), true, `${type} was refused`);
  return current();
}

test('one event of every type reaches its own fields', () => {
  const snapshot = snapshotAfter(METRIC_TYPES.map((type) => [type]));
  // The number of types that the snapshot lists as observed. Whoever adds or removes an event type
  // has to adjust it here too.
  assert.equal(snapshot.evidenceBoundary.observedEventTypes.length, 62);
  // Compares the whole section, so a counter raised by the wrong event fails here even if the
  // expected ones are right. The totals say that 880 ms of audio became 800 ms.
  assert.deepEqual(snapshot.queue, {
    capacityReachedEvents: 2,
    maxPendingItems: 8,
    maxPendingItemsAtCapacity: 7,
    rejectedNewestSentences: 2,
    explicitlyDroppedSentences: 3,
    timeStretchAppliedSentences: 2,
    catchupAppliedSentences: 1,
    strongCatchupAppliedSentences: 1,
    maxActualPlaybackRate: 1.2,
    totalTimeStretchInputAudioMs: 880,
    totalTimeStretchOutputAudioMs: 800,
    totalTimeStretchProcessingMs: 6,
  });
  // Also compared whole. Signals and chunks are counted apart: one drop signal reported 12 lost
  // chunks.
  assert.deepEqual(snapshot.connection, {
    disconnections: 2,
    reconnectAttempts: 1,
    reconnectFailures: 1,
    recoveries: 1,
    reconnectExhausted: 1,
    inputDropSignals: 1,
    reportedDroppedInputChunks: 12,
  });
  // Compares only the fields named here and ignores the others, which suits sections with many
  // fields. Several of those left out, such as the reason counts, have rows of their own in
  // `applied`.
  assert.partialDeepStrictEqual(snapshot, {
    firstText: { latencyMs: 800 },
    firstVoice: { latencyMs: 800, evidenceClass: 'legacy_metric_not_device_observed' },
    firstProviderAudioPacket: { provider: 'volcengine' },
    firstAudioScheduled: { measurementEnd: 'webaudio_scheduled_start', evidenceClass: null },
    playbackTiming: {
      firstTextMissingReason: null,
      firstVisibleToAudioScheduledMs: 25,
      lastEnqueueToPlaybackCompleteMs: 500,
      completedSegments: 2,
      inputAudioMs: 880,
      outputAudioMs: 800,
      maxGapBeforeMs: 30,
    },
    audio: {
      clippingWarnings: 1,
      otherHealthWarnings: 0,
      reportedDiscontinuities: 3,
      maxGapMs: 250,
      maxConsecutiveLoopbackRiskChunks: 12,
      integratedDroppedChunks: 4,
      integratedSentenceDoneEvents: 1,
      inputQualityDegradedEvents: 1,
      inputQualityObservedChunks: 130,
      inputQualityAmbientRatio: 0.64,
      finalPartialChunksPadded: 1,
      noiseFloorDb: -60,
      entryThresholdDb: -50,
      exitThresholdDb: -54,
      providerResponseEvidenceEvents: 8,
      lastProviderErrorCode: 'quota-exceeded',
    },
    preSpeech: { blockedSentences: 2, ruleBlockedSentences: 1, gateFailureBlockedSentences: 1 },
    publicChat: { incomingTranslationRequests: 1, outgoingTranslationRequests: 0, degradedCount: 1 },
    aiConfigurationFingerprint: { speechDetectorPolicyVersion: 'detector-v7' },
  });
});

/**
 * Short names for the event types that the tables use repeatedly. As constants they keep their
 * literal types, which `Sent` requires.
 */
const PENDING = 'provider.first_translation_pending_measurement';
const UNMEASURABLE = 'provider.first_translation_unmeasurable';
const COMPLETED = 'volcengine.queue.playback_segment_completed';
const STRETCHED = 'volcengine.queue.local_time_stretch_completed';
const QUALITY = 'audio.input_quality_changed';
const DROPPED = 'provider.integrated_audio_dropped';
const BLOCKED = 'business_assistant.pre_speech_blocked';
const RESERVED = 'public_chat.translation_budget_reserved';
const FINGERPRINT = 'runtime.ai_configuration_fingerprint';
const FREEZE = 'blind_test.segment_freeze_bound';
const PROGRESS = 'translation.progress_snapshot';
const STOPPED = 'session.renderer_stopped';
const LOST = 'volcengine.queue.sentences_explicitly_dropped';
/**
 * A segment that ends without enough evidence to judge its input. It must not replace a judgement
 * from an earlier segment: after 'good' the level stays 'good', and 'insufficient-evidence' shows
 * only when nothing better came before.
 */
const UNJUDGED = { inputQualityLevel: 'insufficient-evidence', inputQualityObservedChunks: 3 };
/**
 * A later segment in which nothing was captured. Sent after a normal one, it leaves the diagnosis
 * at 'provider-response-observed', which shows that the diagnosis rests on the whole session and
 * not on the last segment.
 */
const NOTHING_CAPTURED = { capturedProviderPcmChunks: 0, sentProviderPcmChunks: 0, providerEventKindCounts: {} };
/**
 * Lies after the time of the sample events. A pending translation at its sample time and a
 * confirmed one at 3000 are 2000 ms apart; with the two times swapped the result is null, not a
 * negative number.
 */
const LATER = { observedAtMonotonicMs: 3000 };
/**
 * Filler that pushes a valid word past the part of a list that is read. Behind 10 unknown words
 * 'signal-fault' is not counted, and behind 50 'medical-efficacy' is not. Unknown quality reasons
 * leave no trace, whereas unknown pre-speech reasons count together once as 'other'.
 */
const unknownWords = (count: number) => Array.from({ length: count }, () => 'unknown');

/** For each field of the snapshot: the events, and the whole value that they leave there. */
const applied: Record<string, [events: Sent[], value: unknown][]> = {
  'firstText.latencyMs': [
    [[['provider.first_translation'], ['provider.first_translation', { latencyMs: 5 }]], 800],
    [[[PENDING], ['provider.first_translation', LATER]], undefined],
    [[['provider.first_translation', { measurementStart: 'first_detected_speech' }]], undefined],
  ],
  'firstProviderAudioPacket.provider': [
    [[['qwen.tts.first_audio_packet']], 'qwen'],
    [[['qwen.tts.first_audio_packet', { actualProviderCall: false }]], undefined],
    [[['media.provider_output_without_confirmed_speech'], ['qwen.tts.first_audio_packet', LATER]], undefined],
    [
      [['media.provider_output_without_confirmed_speech'], ['provider.first_integrated_audio_packet', LATER]],
      'volcengine',
    ],
  ],
  'firstAudioScheduled.latencyMs': [
    [[['provider.first_audio_scheduled', { observedAtMonotonicMs: null }]], 800],
    [
      [
        ['media.provider_output_without_confirmed_speech', { outputKind: 'webaudio_schedule' }],
        ['provider.first_audio_scheduled', LATER],
      ],
      undefined,
    ],
  ],
  'playbackTiming.firstTextMissingReason': [
    [[[PENDING]], 'confirmed-speech-onset-unavailable'],
    [[[PENDING], [UNMEASURABLE]], 'provider-output-preceded-local-speech-evidence'],
  ],
  'playbackTiming.firstVisibleToConfirmedTextMs': [
    [[[PENDING], ['provider.first_confirmed_translation_observed', LATER]], 2000],
    [[[PENDING, LATER], ['provider.first_confirmed_translation_observed']], null],
  ],
  'queue.timeStretchAppliedSentences': [
    [
      [
        [STRETCHED, { actualRate: 1 }],
        [STRETCHED, { mode: 'normal' }],
        [STRETCHED, { outputAudioMs: 440 }],
        [STRETCHED, { applied: false }],
      ],
      0,
    ],
  ],
  'audio.inputQualityChangeEvents': [[[[QUALITY, { level: 'insufficient-evidence' }]], 0]],
  'audio.inputQualityRecoveredEvents': [
    [
      [
        [QUALITY, { level: 'good', previousLevel: 'unsafe' }],
        [QUALITY, { level: 'good', previousLevel: null }],
      ],
      1,
    ],
  ],
  'audio.inputQualityReasonCounts': [
    [
      [
        [QUALITY, { reasons: ['signal-fault', 'signal-fault'] }],
        [STOPPED, { inputQualityReasons: ['signal-fault'] }],
      ],
      { 'signal-fault': 1 },
    ],
    [[[QUALITY, { reasons: [...unknownWords(10), 'signal-fault'] }]], {}],
  ],
  'audio.inputQualityCurrentReasons': [
    [
      [
        [QUALITY, { reasons: ['sustained-clipping', 'signal-fault'] }],
        [QUALITY, { reasons: null }],
      ],
      ['signal-fault', 'sustained-clipping'],
    ],
  ],
  'audio.noiseFloorDb': [
    [[['media.speech_detector_ready'], ['media.speech_detector_ready', { noiseFloorDb: -170 }]], -60],
  ],
  'audio.integratedDroppedChunks': [
    [
      [
        [DROPPED, { chunkCount: null }],
        [DROPPED, { chunkCount: 0 }],
      ],
      1,
    ],
  ],
  'audio.integratedDropReasonCounts': [[[[DROPPED], [DROPPED, { reason: 'constructor' }]], { other: 1, stopping: 1 }]],
  'audio.integratedProviderBytesReceived': [
    [
      [['provider.integrated_audio_received', { chunkBytes: 999_999_999 }], ['provider.integrated_audio_received']],
      1_000_000_000,
    ],
  ],
  'audio.providerErrorEvents': [
    [[['provider.error'], ['provider.error'], [STOPPED, { providerEventKindCounts: { error: 1 } }]], 2],
  ],
  'audio.dataPathDiagnosis': [
    [[[STOPPED, { capturedProviderPcmChunks: null }]], null],
    [[[STOPPED, { capturedProviderPcmChunks: 0, failedProviderPcmSendChunks: 1 }]], 'no-audio-captured'],
    [[[STOPPED, { sentProviderPcmChunks: 0, failedProviderPcmSendChunks: 1 }]], 'provider-send-failed'],
    [[['provider.error'], [STOPPED, { sentProviderPcmChunks: 0 }]], 'provider-ingress-blocked'],
    [[[STOPPED, { providerEventKindCounts: { error: 1 } }]], 'provider-error-observed'],
    [[[STOPPED, { providerEventKindCounts: { session_finished: 1 } }]], 'provider-response-not-observed'],
    [[[STOPPED], [STOPPED, NOTHING_CAPTURED]], 'provider-response-observed'],
  ],
  // A pause ends a segment with its own account, and so does a resume that fails.
  'audio.capturedProviderPcmChunks': [[[[STOPPED], [STOPPED, { capturedProviderPcmChunks: 21 }]], 151]],
  'audio.providerResponseEvidenceEvents': [[[[STOPPED], [STOPPED]], 16]],
  'audio.inputQualityObservedChunks': [
    [[[QUALITY, { observedChunks: 90 }], [STOPPED], [QUALITY, { observedChunks: 40 }], [STOPPED, UNJUDGED]], 133],
  ],
  'audio.inputQualityLevel': [
    [
      [
        [STOPPED, { inputQualityLevel: 'good' }],
        [STOPPED, UNJUDGED],
      ],
      'good',
    ],
    [[[STOPPED, UNJUDGED]], 'insufficient-evidence'],
  ],
  'queue.explicitlyDroppedSentences': [[[[LOST, { totalDropped: 4 }], [STOPPED], [LOST, { totalDropped: 1 }]], 5]],
  'preSpeech.reasonCounts': [
    [
      [[BLOCKED, { reasonCodes: ['medical-efficacy', 'medical-efficacy', 7, 'gate-unavailable'] }]],
      { 'medical-efficacy': 1, other: 1 },
    ],
    [[[BLOCKED, { reasonCodes: [...unknownWords(50), 'medical-efficacy'] }]], { other: 1 }],
    [[['business_assistant.pre_speech_gate_failed']], { 'gate-unavailable': 1 }],
  ],
  'preSpeech.productReferenceStatusCounts': [[[[BLOCKED, { productReferenceStatus: null }]], { other: 1 }]],
  'preSpeech.productReferenceCandidateCount': [
    [
      [3, 7, 10_001, 2.5].map((count) => [BLOCKED, { productReferenceCandidateCount: count }]),
      { observations: 2, total: 10, max: 7 },
    ],
  ],
  'publicChat.translationRequests': [[[[RESERVED], [RESERVED, { requestCount: 5 }]], 7]],
  'publicChat.sessionRequestLimit': [
    [[[RESERVED], [RESERVED, { requestLimit: 800 }], [RESERVED, { requestLimit: -1 }]], 800],
  ],
  'aiConfigurationFingerprint.ttsModel': [[[[FINGERPRINT], [FINGERPRINT, { ttsModel: 'my-token-1' }]], null]],
  'blindTestSegmentFreeze.segmentIndex': [[[[FREEZE], ['microphone.started'], [FREEZE]], 0]],
};
// Makes one test per path, and the first failing case ends it. The rows also fix how values add
// up. The dropped total starts again after a segment ends, so 4 and then 1 give 5. Of the
// candidate counts 3, 7, 10001 and 2.5 only the first two are used, which gives 2 observations, a
// total of 10 and a maximum of 7.
for (const [path, cases] of Object.entries(applied))
  test(`events leave the right ${path}`, () => {
    // A path has exactly two parts, a section and a field; a third part would be ignored.
    const [section = '', field = ''] = path.split('.');
    // The optional access lets a row expect `undefined` for a section that was not filled in,
    // while null stands for a field that is there without a value. The events serve as the
    // message, since many cases share one test name.
    for (const [events, value] of cases)
      assert.deepEqual(Reflect.get(snapshotAfter(events), section)?.[field], value, JSON.stringify(events));
  });

/** The last event of each row is refused. */
const refused: Sent[][] = [
  [['microphone.started', { targetSampleRate: 48_000 }]],
  [['audio.input_preflight_completed', { accepted: 'true' }]],
  [[UNMEASURABLE, { observedAtMonotonicMs: null }]],
  [[PENDING], [UNMEASURABLE, LATER]],
  [['translation.direct_to_tts', { provider: 'other' }]],
  [[COMPLETED, { provider: 'qwen' }]],
  [[COMPLETED, { outputAudioMs: 0.4 }]],
  [[COMPLETED, { scheduledEndAtMonotonicMs: 499 }]],
  [[COMPLETED], [COMPLETED]],
  [[PROGRESS, { outputMode: 'subtitles' }]],
  [[PROGRESS], [PROGRESS]],
  [['microphone.started'], [FREEZE]],
  [[FREEZE], [FREEZE, { segmentIndex: 1 }]],
  [[FREEZE, { note: 'a seventh member' }]],
  [[FREEZE, { effectiveProvider: 'qwen' }]],
  [[FREEZE, { sessionIdSha256: 'c'.repeat(64) }]],
];
// Some rows begin with events that must be accepted, because the refusal depends on them: a
// completed segment is fine once and refused when repeated, and a freeze is refused after the
// microphone has started.
for (const events of refused)
  test(`refuses the last of ${JSON.stringify(events)}`, () => {
    // Uses the rig directly, as `snapshotAfter` would fail at the very refusal that is wanted
    // here.
    const { send } = metricsRig();
    const answers = events.map(([type, difference]) => send(type, difference));
    // `indexOf` finds the first refusal, so this one check also proves that the earlier events
    // were accepted. Two events must answer true and false, which gives index 1. No refusal gives
    // -1, and a refusal of the first gives 0; both fail.
    assert.equal(answers.indexOf(false), events.length - 1);
  });

test('the timeline keeps its last 120 points, and the first anomaly after it has left them', () => {
  // Every point has its own elapsed time, from 0 to 124, because a repeated progress event is
  // refused.
  const points = Array.from({ length: 125 }, (_, index): Sent => {
    // Two anomalies are needed. The one at 1 drops out of the history and the one at 100 stays in
    // it, so an implementation that searched the kept points, or let a later anomaly replace the
    // first, would report 100.
    return [PROGRESS, { elapsedMs: index, reason: index === 1 || index === 100 ? 'anomaly' : 'periodic' }];
  });
  const { history, firstAnomaly } = snapshotAfter(points).translationProgress!;
  assert.equal(history.length, 120);
  // Of 125 points the oldest 5, with times 0 to 4, have gone, so the history begins at 5.
  assert.equal(history[0]?.elapsedMs, 5);
  assert.equal(firstAnomaly?.elapsedMs, 1);
});
