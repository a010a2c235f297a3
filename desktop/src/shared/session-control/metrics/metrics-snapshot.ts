// The only form in which the metrics of a session leave the collector. It never holds text, audio, a device or a secret.
import type { OutputMode, PresenterStyleId } from '../../host/settings.ts';
import type { ProviderId } from '../../providers/provider-types.ts';
import type { ValuesOf } from './field-kinds.ts';
import type { AUDIO_FIELDS, CONNECTION_FIELDS, PRE_SPEECH_FIELDS, PUBLIC_CHAT_FIELDS, QUEUE_FIELDS } from './fields.ts';
import type { TranslationProgressTimeline } from './progress-point.ts';
import type { ALL_MEASUREMENT_STARTS, SessionProvider } from './vocabulary.ts';
import type { WitnessRecords } from './witness-records.ts';

/**
 * Without a wider type annotation the constant keeps the literal type 9, which
 * `SessionMetricsSnapshot.schemaVersion` takes over. Raising it therefore makes the type checker
 * refuse snapshots still built with the old number.
 */
export const SESSION_METRICS_SCHEMA_VERSION = 9;

export type MetricsScope = 'current' | 'recent';

/** Marks a development run that is measured for an outside harness. */
export interface SourceWitnessRuntimeTag {
  readonly runId: string;
  /**
   * This literal and the next leave no way to tag a packaged run.
   */
  readonly runtimeMode: 'electron-development';
  readonly appIsPackaged: false;
}

/** The optional members belong to some of the four latencies only. */
export interface LatencyMeasurement {
  /**
   * Never null: a latency that was not measured is a null in place of the whole measurement, so a
   * 0 here is a reading.
   */
  readonly latencyMs: number;
  readonly provider?: SessionProvider | null;
  /**
   * May be null although the latency is known, so check it before comparing two latencies, which
   * may start from different events.
   */
  readonly measurementStart: (typeof ALL_MEASUREMENT_STARTS)[number] | 'tts_sentence_enqueued' | null;
  readonly measurementEnd?: 'provider_audio_packet_received' | 'webaudio_scheduled_start' | null;
  readonly evidenceClass?: string | null;
  readonly actualProviderCall?: boolean;
  readonly observedAt: string | null;
}

/**
 * The snapshot extends this interface, so the four latencies lie at its top level and not in a
 * section of their own.
 */
export interface FirstLatencyMetrics {
  readonly firstText: LatencyMeasurement | null;
  readonly firstVoice: LatencyMeasurement | null;
  readonly firstProviderAudioPacket: LatencyMeasurement | null;
  readonly firstAudioScheduled: LatencyMeasurement | null;
}

export interface FirstOutputObservation {
  readonly provider: SessionProvider;
  /**
   * May be null while the monotonic time below is required, so intervals between observations
   * should rest on the monotonic time.
   */
  readonly observedAt: string | null;
  /** Every monotonic time is a reading of the main page's clock. */
  readonly observedAtMonotonicMs: number;
  readonly sinceFirstVisibleTextMs: number | null;
  readonly providerTtsLatencyMs: number | null;
  readonly scheduledDelayMs: number | null;
  readonly evidenceClass: 'renderer_observation_not_device_observed';
}

export type ObservationSlot = 'visibleText' | 'confirmedText' | 'audioPacket' | 'audioScheduled';
/**
 * The record requires a key for each slot. An output not observed is an explicit null, and a new
 * slot must be supplied wherever such a record is built.
 */
export type FirstOutputObservations = Readonly<Record<ObservationSlot, FirstOutputObservation | null>>;

export interface PlaybackTiming {
  readonly firstTextMissingReason:
    | 'provider-output-preceded-local-speech-evidence'
    | 'confirmed-speech-onset-unavailable'
    | null;
  readonly firstVisibleToConfirmedTextMs: number | null;
  readonly firstVisibleToAudioPacketMs: number | null;
  readonly firstVisibleToAudioScheduledMs: number | null;
  /**
   * This time and the next can be compared with `observedAtMonotonicMs`, which comes from the same
   * clock, but not with the `observedAt` texts.
   */
  readonly lastEnqueuedAtMonotonicMs: number | null;
  readonly lastCompletedAtMonotonicMs: number | null;
  readonly lastEnqueueToPlaybackCompleteMs: number | null;
  readonly completedSegments: number;
  /**
   * The two audio lengths are plain numbers with no null for "nothing played", so a ratio of them
   * has to handle 0.
   */
  readonly inputAudioMs: number;
  readonly outputAudioMs: number;
  readonly maxGapBeforeMs: number | null;
  readonly evidenceClass: 'renderer_observation_not_device_observed';
}

export interface BlindTestSegmentFreeze {
  readonly freezeSha256: string;
  readonly aggregateSha256: string;
  readonly sessionIdSha256: string;
  readonly segmentIndex: number;
  readonly effectiveProvider: ProviderId;
  readonly observedAt: string;
}

/** What the start declared; no proof that any call was made. */
export interface ExternalCallPlan {
  readonly observedAt: string;
  readonly speechProvider: SessionProvider | null;
  readonly speechProviderSelection: 'single' | null;
  readonly outputMode: OutputMode | null;
  readonly publicChatEnabled: boolean | null;
  /**
   * 'none' is a declared absence, while null means that no value is recorded. The nullable
   * booleans here need the same care: `!value` would turn an unknown into a no.
   */
  readonly publicChatTranslationProvider: 'qwen-mt-flash' | 'none' | null;
  readonly publicChatTransportProvider: 'vodivezi' | 'none' | null;
  readonly crossVendorCallsExpected: boolean | null;
  readonly automaticCrossProviderFailover: boolean | null;
}

/** What the metrics keep of the fingerprint that the page sends. The host checks only the form of the digests. */
export interface RecordedFingerprint {
  readonly observedAt: string;
  readonly fingerprintVersion: 'ai-session-config-v1' | 'ai-session-config-v2' | null;
  readonly provider: SessionProvider | null;
  readonly translationModel: string | null;
  readonly ttsModel: string | null;
  readonly officialEndpointHost: string | null;
  readonly ttsOfficialEndpointHost: string | null;
  readonly endpointClass: 'official' | 'advanced-custom' | null;
  /**
   * An advanced endpoint has a member only for its hash, not for its host name.
   */
  readonly advancedEndpointIdentityHash: string | null;
  readonly advancedTtsEndpointIdentityHash: string | null;
  readonly voice: string | null;
  readonly speechRate: number | null;
  readonly presenterStyle: PresenterStyleId | null;
  readonly stylePolicyVersion: string | null;
  readonly speechDetectorPolicyVersion: string | null;
  readonly speechDetectorPolicyHash: string | null;
  readonly audioIngressPolicyVersion: string | null;
  readonly audioIngressPolicyHash: string | null;
  readonly inputQualityPolicyVersion: string | null;
  readonly inputQualityPolicyHash: string | null;
  readonly terminologyHash: string | null;
  readonly productHash: string | null;
  readonly ruleHash: string | null;
  readonly configurationHash: string | null;
  /**
   * The literal type admits no other value, so this flag and the next state a rule for whoever
   * fills the record; they are not the outcome of a check.
   */
  readonly containsPlaintextBusinessContent: false;
  readonly containsCredentials: false;
}

/**
 * A restored session keeps the difference between completed and incomplete under its own names, so
 * a test for 'completed' alone misses 'recovered-completed'.
 */
export type CollectorState = 'active' | 'completed' | 'incomplete' | 'recovered-completed' | 'recovered-incomplete';

/** Says what the nulls and zeros of a snapshot prove, and what they do not. */
export interface EvidenceBoundary {
  readonly source: 'main_process_structured_events' | 'main_process_structured_events_recovered_from_local_checkpoint';
  readonly collectorState: CollectorState;
  readonly lifecycleComplete: boolean;
  readonly observedEventTypes: readonly string[];
  readonly malformedEventsIgnored: number;
  /** Counts every ordinary log record of the session too. */
  readonly unsupportedOrUnmatchedEventsIgnored: number;
  /**
   * The explanations travel as texts inside the snapshot, so a reader who has only the exported
   * data can still interpret its nulls and zeros.
   */
  readonly nullMeaning: string;
  readonly zeroMeaning: string;
  readonly activeDurationMeaning: string;
  readonly externalCallPlanMeaning: string;
  readonly providerResponseEvidenceMeaning: string;
  readonly officialFirstWordMeasurementStart: string;
  /** Only in a restored snapshot. */
  readonly restoredSourceSchemaVersion?: number;
  readonly excludedContent: readonly string[];
}

/**
 * Derived from the table: a field added there appears here without an edit. A `counter` becomes a
 * number, a `largest` a number or null, and a `countMap` a record whose words may be absent.
 */
export type AudioMetrics = ValuesOf<typeof AUDIO_FIELDS>;

export interface SessionMetricsSnapshot extends FirstLatencyMetrics, WitnessRecords {
  readonly schemaVersion: typeof SESSION_METRICS_SCHEMA_VERSION;
  readonly sessionId: string;
  readonly provider: SessionProvider | null;
  readonly outputMode: OutputMode | null;
  readonly sourceWitness?: SourceWitnessRuntimeTag;
  readonly startedAt: string;
  readonly endedAt: string | null;
  readonly durationMs: number | null;
  /** Absent until the first progress point. */
  readonly translationProgress?: TranslationProgressTimeline;
  readonly firstOutputObservations: FirstOutputObservations;
  readonly playbackTiming: PlaybackTiming;
  /**
   * Without reports, counters such as `capacityReachedEvents` are 0 but maxima such as
   * `maxPendingItems` are null, so a maximum of 0 was really reported.
   */
  readonly queue: ValuesOf<typeof QUEUE_FIELDS>;
  readonly connection: ValuesOf<typeof CONNECTION_FIELDS>;
  /**
   * Running totals here survive a pause: with 100 stored at the pause, a report of 30 gives 130,
   * and a late report of 20 leaves 130. An `optionalTotal` follows the latest valid report instead
   * and would give 120.
   */
  readonly audio: AudioMetrics;
  readonly blindTestSegmentFreeze: BlindTestSegmentFreeze | null;
  /**
   * The candidate count is checked as a whole when it is copied or restored. Observations 3, total
   * 5 and max 2 pass, since 5 lies between 2 and 3 × 2; a total of 7 resets all three.
   */
  readonly preSpeech: ValuesOf<typeof PRE_SPEECH_FIELDS>;
  readonly aiConfigurationFingerprint: RecordedFingerprint | null;
  /**
   * `budgetEvidenceClass` is a fixed field: reading ignores the stored value, so a restored
   * snapshot carries the current constant.
   */
  readonly publicChat: ValuesOf<typeof PUBLIC_CHAT_FIELDS>;
  /**
   * Null here means that no plan is recorded at all; a plan that exists can still have null
   * members.
   */
  readonly externalCallPlan: ExternalCallPlan | null;
  readonly evidenceBoundary: EvidenceBoundary;
}
