// Builds the snapshot of a session: a plain copy that shares nothing with the record.
import {
  SESSION_METRICS_SCHEMA_VERSION,
  type SessionMetricsSnapshot,
} from '../../shared/session-control/metrics/metrics-snapshot.ts';
import { OFFICIAL_FIRST_WORD_MEASUREMENT_START } from '../../shared/session-control/metrics/vocabulary.ts';
import { safeFirstOutputObservations, safePlaybackTiming } from './observations.ts';
import type { SessionMetricsRecord } from './record.ts';
import { normalizeTranslationProgressHistory } from './translation-progress.ts';

/**
 * publicSnapshot spreads these strings into evidenceBoundary, so they travel with the numbers they
 * qualify. They come after the ignored counters there, so a key added here under a counter's name
 * would replace that counter.
 */
export const EVIDENCE_MEANINGS = {
  nullMeaning: 'metric_not_observed_in_structured_events',
  zeroMeaning: 'no_matching_structured_event_observed_not_proof_of_absence',
  activeDurationMeaning: 'duration_is_null_until_runtime_stop_is_observed',
  externalCallPlanMeaning: 'declared_plan_not_proof_that_external_calls_occurred',
  providerResponseEvidenceMeaning: 'provider_response_events_observed_not_per_frame_server_acknowledgement',
  officialFirstWordMeasurementStart: OFFICIAL_FIRST_WORD_MEASUREMENT_START,
};

/**
 * Frozen because each snapshot holds this one array itself, not a copy: a change made through one
 * snapshot would show in the others.
 */
export const EXCLUDED_CONTENT = Object.freeze([
  'source_or_translation_text',
  'raw_or_recorded_audio',
  'credentials_or_secrets',
  'device_identifiers',
]);

/**
 * Copies one level only, so a nested object would stay shared with the live record. Null and
 * undefined both become null, which keeps the key in the snapshot when nothing was observed.
 */
const copyOf = <Flat extends object>(value: Flat | null | undefined) => (value ? { ...value } : null);

/**
 * The caller supplies collectorState, while lifecycleComplete follows from endedAt. The collector
 * passes 'incomplete' for a recent session without an end, such as one that a second start
 * displaced.
 */
export function publicSnapshot(
  record: SessionMetricsRecord,
  collectorState: 'active' | 'completed' | 'incomplete',
): SessionMetricsSnapshot {
  const { sessionId, provider, outputMode, sourceWitness, startedAt, endedAt, firstLatencies, witness } = record;
  // With no usable history this is null, and the key is then left out of the snapshot instead of
  // being set to null.
  const translationProgress = normalizeTranslationProgressHistory(record.translationProgress);
  const firstText = copyOf(firstLatencies.firstText);
  // Worked out before the result is built because playbackTiming needs the same cleaned
  // observations, together with firstText.
  const firstOutputObservations = safeFirstOutputObservations(record.firstOutputObservations);
  // A start at 08:00:00.000 and an end at 08:00:02.500 give a durationMs of 2500. The collector
  // leaves endedAt null when a stop is dated before the start, so such a session has no duration
  // instead of a negative one. Event types are sorted because a Set keeps the order of arrival.
  return {
    schemaVersion: SESSION_METRICS_SCHEMA_VERSION,
    sessionId,
    provider,
    outputMode,
    ...(sourceWitness && { sourceWitness }),
    startedAt,
    endedAt,
    durationMs: endedAt === null ? null : Date.parse(endedAt) - Date.parse(startedAt),
    ...(translationProgress && { translationProgress }),
    firstText,
    firstVoice: copyOf(firstLatencies.firstVoice),
    firstProviderAudioPacket: copyOf(firstLatencies.firstProviderAudioPacket),
    firstAudioScheduled: copyOf(firstLatencies.firstAudioScheduled),
    firstOutputObservations,
    playbackTiming: safePlaybackTiming(record.playback.copy(), firstOutputObservations, firstText),
    queue: record.queue.copy(),
    connection: record.connection.copy(),
    audio: { ...record.audio.copy(), ...witness.audioFields() },
    ...witness.records(),
    blindTestSegmentFreeze: copyOf(record.blindTestSegmentFreeze),
    preSpeech: record.preSpeech.copy(),
    aiConfigurationFingerprint: copyOf(record.aiConfigurationFingerprint),
    publicChat: record.publicChat.copy(),
    externalCallPlan: copyOf(record.externalCallPlan),
    evidenceBoundary: {
      source: 'main_process_structured_events',
      collectorState,
      lifecycleComplete: endedAt !== null,
      observedEventTypes: [...record.observedEventTypes].sort(),
      ...record.ignored.copy(),
      ...EVIDENCE_MEANINGS,
      excludedContent: EXCLUDED_CONTENT,
    },
  };
}
