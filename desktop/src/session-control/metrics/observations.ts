// When a session first showed and spoke a translation, and the spans between those moments.
import { counter, largest, latest, sum } from '../../shared/session-control/metrics/field-kinds.ts';
import type {
  FirstOutputObservation,
  FirstOutputObservations,
  LatencyMeasurement,
  PlaybackTiming,
} from '../../shared/session-control/metrics/metrics-snapshot.ts';
import {
  allowedString,
  safeCount,
  safeMilliseconds,
  safeTimestamp,
} from '../../shared/session-control/metrics/value-rules.ts';
import { SESSION_PROVIDERS } from '../../shared/session-control/metrics/vocabulary.ts';
import { asRecord, recordOf } from '../../shared/values.ts';

/**
 * Names every slot that a reading may fill. safeFirstOutputObservations walks this list, so a slot
 * that is not in it is dropped on reading.
 */
const OBSERVATION_SLOTS = ['visibleText', 'confirmedText', 'audioPacket', 'audioScheduled'] as const;
const SEEN_BY_THE_PAGE = 'renderer_observation_not_device_observed';

/**
 * The one reason that an event may report for a missing first text. PLAYBACK_FIELDS accepts no
 * other string, and whyFirstTextIsMissing passes this one through unchanged.
 */
export const OUTPUT_PRECEDED_SPEECH = 'provider-output-preceded-local-speech-evidence';

/** What events report of the playback. The spans are computed from it at every snapshot. */
export const PLAYBACK_FIELDS = {
  firstTextMissingReason: latest((value) => allowedString(value, [OUTPUT_PRECEDED_SPEECH])),
  lastEnqueuedAtMonotonicMs: largest(safeMilliseconds),
  lastCompletedAtMonotonicMs: latest(safeMilliseconds),
  completedSegments: counter,
  inputAudioMs: sum(safeMilliseconds),
  outputAudioMs: sum(safeMilliseconds),
  maxGapBeforeMs: largest(safeMilliseconds),
};

/**
 * Refuses the whole observation without a known provider and a usable monotonic time, because
 * every span is computed from that time. The other members fail one by one to null. The evidence
 * class is set here and not read, so a stored value cannot change it.
 */
export function safeFirstOutputObservation(value: unknown): FirstOutputObservation | null {
  const detail = asRecord(value);
  const provider = allowedString(detail.provider, SESSION_PROVIDERS);
  const observedAtMonotonicMs = safeMilliseconds(detail.observedAtMonotonicMs);
  // The time is compared with null and not tested for truth, so a reading of 0 does not count as
  // missing.
  if (!provider || observedAtMonotonicMs === null) return null;
  return {
    provider,
    observedAt: safeTimestamp(detail.observedAt),
    observedAtMonotonicMs,
    sinceFirstVisibleTextMs: safeMilliseconds(detail.sinceFirstVisibleTextMs),
    providerTtsLatencyMs: safeMilliseconds(detail.providerTtsLatencyMs),
    scheduledDelayMs: safeMilliseconds(detail.scheduledDelayMs),
    evidenceClass: SEEN_BY_THE_PAGE,
  };
}

export function safeFirstOutputObservations(value: unknown): FirstOutputObservations {
  return recordOf(OBSERVATION_SLOTS, (slot) => safeFirstOutputObservation(asRecord(value)[slot]));
}

/** Null when a time is missing or the end lies before the start. */
function span(start: number | null | undefined, end: number | null | undefined): number | null {
  // The loose comparison also catches the undefined that optional chaining yields for an absent
  // observation. From 1200 to 1500 the span is 300; from 1500 to 1200 the difference is -300,
  // which becomes null.
  return start == null || end == null ? null : safeMilliseconds(end - start);
}

/**
 * Asked only when there is no first text. The reported reason wins. Otherwise visible text without
 * a measured latency means that the speech onset was unavailable, and without visible text the
 * result is null, as nothing is missing yet.
 */
function whyFirstTextIsMissing(reported: unknown, { visibleText }: FirstOutputObservations) {
  if (reported === OUTPUT_PRECEDED_SPEECH) return reported;
  return visibleText && 'confirmed-speech-onset-unavailable';
}

/**
 * Computes each span from the observations and the two playback times. Spans that are stored in
 * `value` are ignored, so they cannot contradict the times beside them.
 */
export function safePlaybackTiming(
  value: unknown,
  observations: FirstOutputObservations,
  firstText: LatencyMeasurement | null,
): PlaybackTiming {
  const timing = asRecord(value);
  const { visibleText, confirmedText, audioPacket, audioScheduled } = observations;
  const visibleAt = visibleText?.observedAtMonotonicMs;
  // Sound starts after the scheduling, by the delay: observed at 1000 with a delay of 250, it is
  // audible at 1250. An unknown delay gives null and is not taken as 0.
  const audibleAt =
    audioScheduled?.scheduledDelayMs == null
      ? null
      : audioScheduled.observedAtMonotonicMs + audioScheduled.scheduledDelayMs;
  const completedSegments = safeCount(timing.completedSegments) ?? 0;
  const enqueuedAt = safeMilliseconds(timing.lastEnqueuedAtMonotonicMs);
  // A completion time counts only with at least one completed segment. If a segment was enqueued
  // at 5000 and the last completion was at 4200, the span from enqueue to completion is null.
  const completedAt = completedSegments > 0 ? safeMilliseconds(timing.lastCompletedAtMonotonicMs) : null;
  return {
    firstTextMissingReason: firstText ? null : whyFirstTextIsMissing(timing.firstTextMissingReason, observations),
    firstVisibleToConfirmedTextMs: span(visibleAt, confirmedText?.observedAtMonotonicMs),
    firstVisibleToAudioPacketMs: span(visibleAt, audioPacket?.observedAtMonotonicMs),
    firstVisibleToAudioScheduledMs: span(visibleAt, audibleAt),
    lastEnqueuedAtMonotonicMs: enqueuedAt,
    lastCompletedAtMonotonicMs: completedAt,
    lastEnqueueToPlaybackCompleteMs: span(enqueuedAt, completedAt),
    completedSegments,
    inputAudioMs: safeMilliseconds(timing.inputAudioMs) ?? 0,
    outputAudioMs: safeMilliseconds(timing.outputAudioMs) ?? 0,
    maxGapBeforeMs: safeMilliseconds(timing.maxGapBeforeMs),
    evidenceClass: SEEN_BY_THE_PAGE,
  };
}
