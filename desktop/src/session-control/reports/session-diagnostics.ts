// The few figures of a session that tell support where its audio stopped.
import { OUTPUT_MODES } from '../../shared/host/settings.ts';
import type { SessionMetricsSnapshot } from '../../shared/session-control/metrics/metrics-snapshot.ts';
import { allowedString, safeCount, safeTimestamp } from '../../shared/session-control/metrics/value-rules.ts';
import {
  AUDIO_DATA_PATH_DIAGNOSES,
  INPUT_QUALITY_FINAL_LEVELS,
  SESSION_PROVIDERS,
} from '../../shared/session-control/metrics/vocabulary.ts';
import { fieldsOf, type Unchecked } from '../../shared/unchecked.ts';
import { isPlainRecord, recordOf } from '../../shared/values.ts';
import { normalizeTranslationProgressHistory } from '../metrics/translation-progress.ts';
import { sessionReferenceOf } from './support-events.ts';

/**
 * Gives the field names only. The values behind them are unverified, so they pass through a check
 * before they are reported.
 */
type Snapshot = NonNullable<Unchecked<SessionMetricsSnapshot>>;

/**
 * Each name is both a field read from the audio metrics and a key of `dataPath` in the report. `as
 * const` keeps them literal, so the compiler can check them against the metrics.
 */
const DATA_PATH_COUNTS = [
  'localPreflightPcmChunks',
  'capturedProviderPcmChunks',
  'sentProviderPcmChunks',
  'sentProviderPcmBytes',
  'failedProviderPcmSendChunks',
  'sentProviderAudioMs',
  'suppressedProviderPcmChunks',
  'providerResponseEvidenceEvents',
  'providerErrorEvents',
] as const;

/** Most are counted at a sale's end, or when it pauses. Until then a zero would read as a dead microphone. */
function dataPathCount(audio: NonNullable<Snapshot['audio']>, name: (typeof DATA_PATH_COUNTS)[number]): number | null {
  const count = safeCount(audio[name]);
  // With a diagnosis present a count of 0 stays 0. Without one, `0 || null` gives null, while 2
  // stays 2. Only the presence of the raw diagnosis matters here, not whether its word is a known
  // one.
  return audio.dataPathDiagnosis ? count : count || null;
}

/**
 * Gives null when there is no usable timeline. Spreading null adds no keys, so the reference, the
 * start time and the timeline appear together or not at all.
 */
function progressOf({ sessionId, startedAt, translationProgress }: Snapshot) {
  const timeline = normalizeTranslationProgressHistory(translationProgress);
  if (!timeline) return null;
  return {
    sessionReference: sessionReferenceOf(sessionId),
    startedAt: safeTimestamp(startedAt),
    translationProgress: timeline,
  };
}

/** Takes a snapshot of the session metrics. */
export function publicSessionDiagnostics(snapshot: Unchecked<SessionMetricsSnapshot>) {
  // A missing session becomes null as a whole, which keeps it apart from a session whose figures
  // are unknown.
  if (!isPlainRecord(snapshot)) return null;
  const audio = fieldsOf(snapshot.audio);
  // `lifecycleComplete` needs a real `true`; a truthy value such as 1 reads as false.
  return {
    provider: allowedString(snapshot.provider, SESSION_PROVIDERS),
    outputMode: allowedString(snapshot.outputMode, OUTPUT_MODES),
    lifecycleComplete: fieldsOf(snapshot.evidenceBoundary).lifecycleComplete === true,
    ...progressOf(snapshot),
    dataPath: {
      ...recordOf(DATA_PATH_COUNTS, (name) => dataPathCount(audio, name)),
      diagnosis: allowedString(audio.dataPathDiagnosis, AUDIO_DATA_PATH_DIAGNOSES),
      responseEvidenceMeaning: 'provider_response_events_observed_not_per_frame_server_acknowledgement',
    },
    inputQuality: {
      level: allowedString(audio.inputQualityLevel, INPUT_QUALITY_FINAL_LEVELS),
      observedChunks: safeCount(audio.inputQualityObservedChunks),
      candidateRejections: safeCount(audio.inputQualityCandidateRejections),
      clippingChunks: safeCount(audio.inputQualityClippingChunks),
    },
  };
}

export type SessionDiagnostics = NonNullable<ReturnType<typeof publicSessionDiagnostics>>;
