// Events about the output: progress points, the first text and voice, and their latencies.
import type { ProviderId } from '../../../shared/providers/provider-types.ts';
import type {
  FirstLatencyMetrics,
  LatencyMeasurement,
  ObservationSlot,
} from '../../../shared/session-control/metrics/metrics-snapshot.ts';
import { allowedString, safeMilliseconds } from '../../../shared/session-control/metrics/value-rules.ts';
import {
  ALL_MEASUREMENT_STARTS,
  OFFICIAL_FIRST_WORD_MEASUREMENT_START,
  SESSION_PROVIDERS,
  type SessionProvider,
} from '../../../shared/session-control/metrics/vocabulary.ts';
import type { PlainRecord } from '../../../shared/values.ts';
import { OUTPUT_PRECEDED_SPEECH, safeFirstOutputObservation } from '../observations.ts';
import type { SessionMetricsRecord } from '../record.ts';
import { isTranslationProgressAfter, MAX_HISTORY, normalizeTranslationProgress } from '../translation-progress.ts';
import { always, type EventRule, type EventRules } from './event-rule.ts';

/**
 * Serves both as the start written into most latencies and as the start that an event must state
 * to be accepted for them.
 */
const measurementStart = OFFICIAL_FIRST_WORD_MEASUREMENT_START;

/**
 * Keyed by unknown so that a raw outputKind can be looked up directly. Any other kind finds no
 * slot.
 */
const SLOT_OF_OUTPUT_KIND = new Map<unknown, ObservationSlot>([
  ['split_tts_audio_packet', 'audioPacket'],
  ['webaudio_schedule', 'audioScheduled'],
]);

/**
 * Fills the slot if it is empty, and returns whether the event is about the slot's moment. If the first output came
 * before any confirmed speech, a later output must not pass for the first and claim its latency.
 */
function observe(
  session: SessionMetricsRecord,
  slot: ObservationSlot,
  detail: PlainRecord,
  observedAt: string,
): boolean {
  const slots = session.firstOutputObservations;
  // Only an empty slot is written, so the first usable observation stays. If the detail gives
  // none, the slot remains empty and the next event can fill it. observedAt is spread last and so
  // overrides a member of that name in the detail.
  slots[slot] ??= safeFirstOutputObservation({ ...detail, observedAt });
  const first = slots[slot];
  // With a slot filled at 1200 ms, an event for 1200 ms returns true and one for 1500 ms returns
  // false. A slot that is still empty also returns true, as no earlier output stands in the way.
  return !first || first.observedAtMonotonicMs === safeMilliseconds(detail.observedAtMonotonicMs);
}

/**
 * Writes each latency at most once. An unusable value does not use up the chance, so a later event
 * can still supply it.
 */
function keepFirstLatency(
  { firstLatencies }: SessionMetricsRecord,
  name: keyof FirstLatencyMetrics,
  detail: PlainRecord,
  description: Omit<LatencyMeasurement, 'latencyMs'>,
): void {
  const latencyMs = safeMilliseconds(detail.latencyMs);
  // The first voice is exempt because it records whichever known start its event names. The other
  // latencies are comparable only if they start at the same point.
  const startsAsDescribed = name === 'firstVoice' || detail.measurementStart === measurementStart;
  if (latencyMs !== null && startsAsDescribed) firstLatencies[name] ??= { latencyMs, ...description };
}

function keepFirstPacket(
  session: SessionMetricsRecord,
  provider: SessionProvider | null,
  detail: PlainRecord,
  observedAt: string,
): void {
  // The description below claims an actual provider call, so the event must state exactly that,
  // and the provider must be known.
  if (!provider || detail.actualProviderCall !== true) return;
  keepFirstLatency(session, 'firstProviderAudioPacket', detail, {
    provider,
    measurementStart,
    measurementEnd: 'provider_audio_packet_received',
    evidenceClass: 'provider_response_packet_not_device_observed',
    actualProviderCall: true,
    observedAt,
  });
}

/**
 * The result of observe is dropped: these events fill a slot, but they carry no latency and are
 * accepted in either case.
 */
const observation = (slot: ObservationSlot) =>
  always((session, detail, observedAt) => observe(session, slot, detail, observedAt));

/**
 * The latency is kept only if this packet is the one in the slot. The integrated packet event
 * skips the slot, yet writes the same firstProviderAudioPacket, so the earlier of the two wins.
 */
const firstSynthesizedPacket = (provider: ProviderId) =>
  always((session, detail, observedAt) => {
    if (observe(session, 'audioPacket', detail, observedAt)) keepFirstPacket(session, provider, detail, observedAt);
  });

const progressPoint: EventRule = (session, detail, observedAt) => {
  const { history, firstAnomaly } = session.translationProgress;
  const sample = normalizeTranslationProgress(detail);
  // A sample must be usable, match the session's output mode and follow the last accepted point,
  // so the history stays in order. A refused sample changes nothing.
  if (!sample || sample.outputMode !== session.outputMode || !isTranslationProgressAfter(history.at(-1), sample))
    return false;
  const point = { ...sample, observedAt };
  // The oldest points fall out once MAX_HISTORY is reached. The first anomaly is therefore held
  // apart from the history and survives after its own point has been dropped.
  session.translationProgress = {
    history: [...history, point].slice(-MAX_HISTORY),
    firstAnomaly: firstAnomaly ?? (point.reason === 'anomaly' ? point : null),
  };
  return true;
};

export const outputRules = {
  'translation.progress_snapshot': progressPoint,

  'provider.first_translation_pending_measurement': observation('visibleText'),
  'provider.first_confirmed_translation_observed': observation('confirmedText'),
  'provider.first_translation': always((session, detail, observedAt) => {
    // If text was already seen at another moment, this event is accepted but gives no latency.
    if (!observe(session, 'visibleText', detail, observedAt)) return;
    keepFirstLatency(session, 'firstText', detail, { measurementStart, observedAt });
  }),
  'provider.first_translation_unmeasurable': ({ firstOutputObservations: { visibleText }, playback }, detail) => {
    // An empty slot gives undefined and an unreadable time gives null, so these two do not match
    // and the event is refused. The reason is stored only for the very text that fills the slot.
    const sameMoment = visibleText?.observedAtMonotonicMs === safeMilliseconds(detail.observedAtMonotonicMs);
    if (!sameMoment || detail.reason !== OUTPUT_PRECEDED_SPEECH) return false;
    playback.report({ firstTextMissingReason: detail.reason });
    return true;
  },

  'provider.first_voice': always((session, detail, observedAt) =>
    keepFirstLatency(session, 'firstVoice', detail, {
      measurementStart: allowedString(detail.measurementStart, ALL_MEASUREMENT_STARTS),
      evidenceClass: 'legacy_metric_not_device_observed',
      observedAt,
    }),
  ),
  'qwen.tts.first_audio_packet': firstSynthesizedPacket('qwen'),
  'volcengine.tts.first_audio_packet': firstSynthesizedPacket('volcengine'),
  'provider.first_integrated_audio_packet': always((session, detail, observedAt) =>
    keepFirstPacket(session, allowedString(detail.provider, SESSION_PROVIDERS), detail, observedAt),
  ),
  'provider.first_audio_scheduled': always((session, detail, observedAt) => {
    // Audio scheduled before any confirmed speech may already hold the slot. If that was at 800
    // ms, an event for 2000 ms yields no latency.
    if (!observe(session, 'audioScheduled', detail, observedAt)) return;
    keepFirstLatency(session, 'firstAudioScheduled', detail, {
      measurementStart,
      measurementEnd: allowedString(detail.measurementEnd, ['webaudio_scheduled_start']),
      evidenceClass: allowedString(detail.evidenceClass, ['planned_not_device_observed']),
      observedAt,
    });
  }),

  'media.provider_output_without_confirmed_speech': always((session, detail, observedAt) => {
    // Filling the slot here is what later blocks a false first latency. An unknown kind fills
    // nothing, but the output is still counted below.
    const slot = SLOT_OF_OUTPUT_KIND.get(detail.outputKind);
    if (slot) observe(session, slot, detail, observedAt);
    session.audio.report({ providerOutputWithoutConfirmedSpeechEvents: 1 });
  }),
} satisfies EventRules;
