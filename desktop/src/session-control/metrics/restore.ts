// Turns a stored snapshot of any known version, damaged or not, into one that can be trusted as far as a live one.
import { OUTPUT_MODES } from '../../shared/host/settings.ts';
import { readFields } from '../../shared/session-control/metrics/field-kinds.ts';
import {
  AUDIO_FIELDS,
  CONNECTION_FIELDS,
  PRE_SPEECH_FIELDS,
  PUBLIC_CHAT_FIELDS,
  QUEUE_FIELDS,
} from '../../shared/session-control/metrics/fields.ts';
import {
  SESSION_METRICS_SCHEMA_VERSION,
  type FirstLatencyMetrics,
  type LatencyMeasurement,
  type SessionMetricsSnapshot,
} from '../../shared/session-control/metrics/metrics-snapshot.ts';
import {
  allowedString,
  safeIdentifier,
  safeMilliseconds,
  safeTimestamp,
} from '../../shared/session-control/metrics/value-rules.ts';
import {
  ALL_MEASUREMENT_STARTS,
  OFFICIAL_FIRST_WORD_MEASUREMENT_START,
  SESSION_PROVIDERS,
} from '../../shared/session-control/metrics/vocabulary.ts';
import { asRecord, isCount, isPlainRecord, type PlainRecord } from '../../shared/values.ts';
import { externalCallPlan, normalizeBlindTestSegmentFreeze, readFingerprint } from './declared-facts.ts';
import { canonicalEventType } from './events/apply-event.ts';
import { safeFirstOutputObservations, safePlaybackTiming } from './observations.ts';
import { IGNORED_EVENT_FIELDS } from './record.ts';
import { EVIDENCE_MEANINGS, EXCLUDED_CONTENT } from './snapshot.ts';
import { normalizeSourceWitnessRuntimeTag } from './source-witness.ts';
import { normalizeTranslationProgressHistory } from './translation-progress.ts';
import { restoreWitnessRecords } from './witness/restore-witness.ts';

/** Earlier versions measured latencies from other moments too. */
const OFFICIAL_LATENCY_SCHEMA_VERSION = 5;
/** The first version with blind-test freezes, and with a dial that is tied to its chain. */
const BOUND_EVIDENCE_SCHEMA_VERSION = 9;
/**
 * Counts entries before duplicates are removed, so 200 equal types use up the limit.
 */
const MAX_OBSERVED_TYPES = 200;

/**
 * Also narrows the value to a number, so that the caller can compare versions directly. Newer
 * versions are refused, not read in part.
 */
export function isSupportedSessionMetricsSchemaVersion(value: unknown): value is number {
  return isCount(value) && value >= 1 && value <= SESSION_METRICS_SCHEMA_VERSION;
}

interface LatencyOptions {
  /** Without it, a latency that is not measured from the official start is refused. */
  readonly allowLegacyStarts: boolean;
  /**
   * With it, the result has a measurementEnd that is either this value or null. A different stored
   * end does not refuse the latency.
   */
  readonly measurementEnd?: NonNullable<LatencyMeasurement['measurementEnd']>;
  /** The latency of a provider's packet names the provider, and says whether it was really called. */
  readonly ofProvider?: boolean;
}

/**
 * Returns null without a usable latency, and also when the start is not official and legacy starts
 * are not allowed. Everything else that fails becomes null inside the measurement.
 */
function safeLatencyMeasurement(value: unknown, options: LatencyOptions): LatencyMeasurement | null {
  const { allowLegacyStarts, measurementEnd, ofProvider } = options;
  const stored = asRecord(value);
  const latencyMs = safeMilliseconds(stored.latencyMs);
  // An unknown start becomes null, which is never official. Such a latency survives only where
  // legacy starts are allowed, and then without a start.
  const measurementStart = allowedString(stored.measurementStart, [...ALL_MEASUREMENT_STARTS, 'tts_sentence_enqueued']);
  // Only the boolean true counts; 1 or 'true' in the file reads as no real call.
  const actualProviderCall = stored.actualProviderCall === true;
  // For a provider's packet the official start is not enough, it must also come from a real call.
  // The other latencies leave `ofProvider` out, so their start alone decides.
  const official = measurementStart === OFFICIAL_FIRST_WORD_MEASUREMENT_START && (actualProviderCall || !ofProvider);
  if (latencyMs === null || !(official || allowLegacyStarts)) return null;
  // Spreading undefined adds nothing, so the members for a provider or an end are absent where
  // they do not apply. A strict comparison with a live snapshot depends on that.
  return {
    latencyMs,
    measurementStart,
    ...(ofProvider && { provider: allowedString(stored.provider, SESSION_PROVIDERS) }),
    ...(measurementEnd && { measurementEnd: allowedString(stored.measurementEnd, [measurementEnd]) }),
    evidenceClass: typeof stored.evidenceClass === 'string' ? stored.evidenceClass.slice(0, 80) : null,
    ...(ofProvider && { actualProviderCall }),
    observedAt: safeTimestamp(stored.observedAt),
  };
}

/**
 * The first voice takes legacy starts in every version. For the other three the stored version
 * decides: 4 still allows them, 5 does not.
 */
function restoreLatencies(stored: PlainRecord, version: number): FirstLatencyMetrics {
  const allowLegacyStarts = version < OFFICIAL_LATENCY_SCHEMA_VERSION;
  return {
    firstText: safeLatencyMeasurement(stored.firstText, { allowLegacyStarts }),
    firstVoice: safeLatencyMeasurement(stored.firstVoice, { allowLegacyStarts: true }),
    firstProviderAudioPacket: safeLatencyMeasurement(stored.firstProviderAudioPacket, {
      allowLegacyStarts,
      measurementEnd: 'provider_audio_packet_received',
      ofProvider: true,
    }),
    firstAudioScheduled: safeLatencyMeasurement(stored.firstAudioScheduled, {
      allowLegacyStarts,
      measurementEnd: 'webaudio_scheduled_start',
    }),
  };
}

/**
 * The empty array makes flatMap drop an entry that has no canonical type. The limit then applies
 * to the recognised types in stored order, before the set merges duplicates.
 */
function restoreObservedTypes(stored: unknown): ReadonlySet<string> {
  const types = Array.isArray(stored) ? stored.flatMap((entry) => canonicalEventType(entry) || []) : [];
  return new Set(types.slice(0, MAX_OBSERVED_TYPES));
}

/** Returns null only when the value names no version, session or start. Every other field is repaired or left empty. */
export function normalizePersistedSnapshot(value: unknown): SessionMetricsSnapshot | null {
  const stored = asRecord(value);
  const version = stored.schemaVersion;
  const sessionId = safeIdentifier(stored.sessionId);
  const startedAt = safeTimestamp(stored.startedAt);
  // These three have no sensible substitute. All later code relies on the version being a
  // supported number and on the start being valid, as the start also dates undated facts.
  if (!isSupportedSessionMetricsSchemaVersion(version) || !sessionId || !startedAt) return null;

  const provider = allowedString(stored.provider, SESSION_PROVIDERS);
  const sourceWitness = normalizeSourceWitnessRuntimeTag(stored.sourceWitness);
  // The end alone decides whether the session counts as completed. Without it the duration is null
  // and the state is incomplete, whatever the file says about them.
  const endedAt = safeTimestamp(stored.endedAt);
  const translationProgress = normalizeTranslationProgressHistory(stored.translationProgress);
  // The latencies and the observations are cleaned first because the playback timing is computed
  // from them. If a legacy first text is refused here, the timing can still give a reason why it
  // is missing.
  const latencies = restoreLatencies(stored, version);
  const firstOutputObservations = safeFirstOutputObservations(stored.firstOutputObservations);
  // The witness records are checked against this cleaned audio and not the stored one, so a figure
  // that was refused cannot support a chain.
  const audio = readFields(AUDIO_FIELDS, stored.audio);
  // Decides more than what is listed in the result: a freeze is kept only if its event is among
  // these types, and the witness records are restored with them too.
  const observedTypes = restoreObservedTypes(asRecord(stored.evidenceBoundary).observedEventTypes);
  // Version 8 and older lose their freeze, but their base chain is not checked. From version 9 on,
  // a freeze can be kept and the chain has to agree.
  const bindsEvidence = version >= BOUND_EVIDENCE_SCHEMA_VERSION;
  // Uses a reader only on a plain record. A fact without a valid time of its own is dated to the
  // start of the session.
  const declared = <Fact>(fact: unknown, read: (fields: PlainRecord, observedAt: string) => Fact) =>
    isPlainRecord(fact) ? read(fact, safeTimestamp(fact.observedAt) ?? startedAt) : null;

  // Names each member and never spreads the stored object, so an unknown member cannot slip
  // through. The result carries the current schema version, and the stored one lives on in
  // restoredSourceSchemaVersion.
  return {
    schemaVersion: SESSION_METRICS_SCHEMA_VERSION,
    sessionId,
    provider,
    outputMode: allowedString(stored.outputMode, OUTPUT_MODES),
    ...(sourceWitness && { sourceWitness }),
    startedAt,
    endedAt,
    durationMs: endedAt === null ? null : safeMilliseconds(stored.durationMs),
    ...(translationProgress && { translationProgress }),
    ...latencies,
    firstOutputObservations,
    playbackTiming: safePlaybackTiming(stored.playbackTiming, firstOutputObservations, latencies.firstText),
    queue: readFields(QUEUE_FIELDS, stored.queue),
    connection: readFields(CONNECTION_FIELDS, stored.connection),
    audio,
    ...restoreWitnessRecords(stored, { provider, audio, observedTypes, checksBaseChain: bindsEvidence }),
    blindTestSegmentFreeze:
      bindsEvidence && observedTypes.has('blind_test.segment_freeze_bound')
        ? normalizeBlindTestSegmentFreeze(stored.blindTestSegmentFreeze, { sessionId, provider })
        : null,
    preSpeech: readFields(PRE_SPEECH_FIELDS, stored.preSpeech),
    aiConfigurationFingerprint: declared(stored.aiConfigurationFingerprint, readFingerprint),
    publicChat: readFields(PUBLIC_CHAT_FIELDS, stored.publicChat),
    externalCallPlan: declared(stored.externalCallPlan, externalCallPlan),
    evidenceBoundary: {
      source: 'main_process_structured_events_recovered_from_local_checkpoint',
      collectorState: endedAt ? 'recovered-completed' : 'recovered-incomplete',
      lifecycleComplete: endedAt !== null,
      observedEventTypes: [...observedTypes].sort(),
      ...readFields(IGNORED_EVENT_FIELDS, stored.evidenceBoundary),
      ...EVIDENCE_MEANINGS,
      restoredSourceSchemaVersion: version,
      excludedContent: EXCLUDED_CONTENT,
    },
  };
}
