// The metrics of one session while they grow. Only the collector holds a record, and its size is bounded.
import type { OutputMode } from '../../shared/host/settings.ts';
import { counter } from '../../shared/session-control/metrics/field-kinds.ts';
import {
  AUDIO_FIELDS,
  CONNECTION_FIELDS,
  PRE_SPEECH_FIELDS,
  PUBLIC_CHAT_FIELDS,
  QUEUE_FIELDS,
} from '../../shared/session-control/metrics/fields.ts';
import type {
  BlindTestSegmentFreeze,
  ExternalCallPlan,
  FirstLatencyMetrics,
  FirstOutputObservation,
  LatencyMeasurement,
  ObservationSlot,
  RecordedFingerprint,
  SourceWitnessRuntimeTag,
} from '../../shared/session-control/metrics/metrics-snapshot.ts';
import type { TranslationProgressTimeline } from '../../shared/session-control/metrics/progress-point.ts';
import type { SessionProvider } from '../../shared/session-control/metrics/vocabulary.ts';
import { PLAYBACK_FIELDS } from './observations.ts';
import { Tally } from './tally.ts';
import { WitnessChain } from './witness/witness-chain.ts';

/**
 * Malformed means that the record itself could not be read; the other counter takes well-formed
 * events that are unknown or belong elsewhere. A restored snapshot reads both through this same
 * table.
 */
export const IGNORED_EVENT_FIELDS = { malformedEventsIgnored: counter, unsupportedOrUnmatchedEventsIgnored: counter };

/**
 * Settled when the session starts and read-only from then on.
 */
export interface SessionMetadata {
  readonly sessionId: string;
  readonly provider: SessionProvider | null;
  readonly outputMode: OutputMode | null;
  readonly sourceWitness: SourceWitnessRuntimeTag | null;
  readonly startedAt: string;
}

/**
 * Read-only members hold one container for the whole session, which changes inside. The members
 * without `readonly` are replaced by assignment.
 */
export interface SessionMetricsRecord extends SessionMetadata {
  /** Null until the stop, and after a stop that was dated before the start. */
  endedAt: string | null;
  /**
   * A set, so a type that arrives a thousand times takes one entry.
   */
  readonly observedEventTypes: Set<string>;
  readonly ignored: Tally<typeof IGNORED_EVENT_FIELDS>;

  /** Each entry of these two is set once. */
  readonly firstLatencies: Partial<Record<keyof FirstLatencyMetrics, LatencyMeasurement>>;
  readonly firstOutputObservations: Partial<Record<ObservationSlot, FirstOutputObservation | null>>;
  translationProgress: TranslationProgressTimeline;

  /**
   * Each tally takes its members and the way to combine their values from its field table. A new
   * figure is therefore added to the table and not here. Restoring reads the five tables after
   * this one with readFields, while playback goes through safePlaybackTiming.
   */
  readonly playback: Tally<typeof PLAYBACK_FIELDS>;
  readonly queue: Tally<typeof QUEUE_FIELDS>;
  readonly connection: Tally<typeof CONNECTION_FIELDS>;
  readonly audio: Tally<typeof AUDIO_FIELDS>;
  readonly preSpeech: Tally<typeof PRE_SPEECH_FIELDS>;
  readonly publicChat: Tally<typeof PUBLIC_CHAT_FIELDS>;

  /** True during an outage, so that its many events count as one disconnection. */
  connectionCycleOpen: boolean;
  /**
   * Bound to the provider of the metadata when the session is created. That provider is read-only,
   * so the two cannot drift apart.
   */
  readonly witness: WitnessChain;

  /**
   * These three hold a single declared fact each, or null, and are not added up like the tallies.
   */
  externalCallPlan: ExternalCallPlan | null;
  aiConfigurationFingerprint: RecordedFingerprint | null;
  blindTestSegmentFreeze: BlindTestSegmentFreeze | null;
}

/**
 * Builds new containers on each call, so two sessions share no counts; only the field tables are
 * common to them. The first observed type is entered here, because the session exists through its
 * start and no later event would add it. The metadata is spread first, so the initial values below
 * would win over a member of the same name.
 */
export function createSession(metadata: SessionMetadata): SessionMetricsRecord {
  return {
    ...metadata,
    endedAt: null,
    observedEventTypes: new Set(['runtime.started']),
    ignored: new Tally(IGNORED_EVENT_FIELDS),
    firstLatencies: {},
    firstOutputObservations: {},
    translationProgress: { history: [], firstAnomaly: null },
    playback: new Tally(PLAYBACK_FIELDS),
    queue: new Tally(QUEUE_FIELDS),
    connection: new Tally(CONNECTION_FIELDS),
    audio: new Tally(AUDIO_FIELDS),
    preSpeech: new Tally(PRE_SPEECH_FIELDS),
    publicChat: new Tally(PUBLIC_CHAT_FIELDS),
    connectionCycleOpen: false,
    witness: new WitnessChain(metadata.provider),
    externalCallPlan: null,
    aiConfigurationFingerprint: null,
    blindTestSegmentFreeze: null,
  };
}
