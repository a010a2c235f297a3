// Events of the separate voice: its queue, its catching up and its playback.
import type { ProviderId } from '../../../shared/providers/provider-types.ts';
import {
  allowedString,
  safeCount,
  safeMilliseconds,
  safePlaybackRate,
} from '../../../shared/session-control/metrics/value-rules.ts';
import { SESSION_PROVIDERS } from '../../../shared/session-control/metrics/vocabulary.ts';
import { isOneOf } from '../../../shared/values.ts';
import { allPresent, states } from '../exact-shapes.ts';
import { always, countIf, type EventRule, type EventRules } from './event-rule.ts';

/**
 * Refuses an unknown provider or an unreadable time, so the last enqueue time moves only on a
 * usable event.
 */
const sentenceEnqueued: EventRule = ({ playback }, { provider, observedAtMonotonicMs }) => {
  if (!isOneOf(provider, SESSION_PROVIDERS) || safeMilliseconds(observedAtMonotonicMs) === null) return false;
  playback.report({ lastEnqueuedAtMonotonicMs: observedAtMonotonicMs });
  return true;
};

/**
 * The provider is fixed when the rule table is built, and the detail must name the same one.
 */
function segmentCompleted(provider: ProviderId): EventRule {
  return ({ playback }, detail) => {
    // One unusable value among the five is enough to refuse the event. The gap before the segment
    // is not among them and may be missing.
    const segment = allPresent({
      completedAt: safeMilliseconds(detail.observedAtMonotonicMs),
      start: safeMilliseconds(detail.scheduledStartAtMonotonicMs),
      end: safeMilliseconds(detail.scheduledEndAtMonotonicMs),
      inputAudioMs: safeMilliseconds(detail.inputAudioMs),
      outputAudioMs: safeMilliseconds(detail.outputAudioMs),
    });
    if (!segment || !states(detail, { provider, synthesisComplete: true })) return false;
    const { completedAt, start, end, inputAudioMs, outputAudioMs } = segment;
    // Completion is compared with the start and not with the planned end: a start of 1000, an end
    // of 3000 and a completion at 2500 pass. Empty input or output audio does not.
    const played = end >= start && completedAt >= start && inputAudioMs > 0 && outputAudioMs > 0;
    // Completions must move strictly forward, so a repeated event is refused and not counted
    // again. The fallback of -1 lets a first completion at 0 ms pass.
    if (!played || completedAt <= (playback.copy().lastCompletedAtMonotonicMs ?? -1)) return false;
    playback.report({
      completedSegments: 1,
      lastCompletedAtMonotonicMs: completedAt,
      inputAudioMs,
      outputAudioMs,
      maxGapBeforeMs: detail.gapBeforeMs,
    });
    return true;
  };
}

/**
 * Keeps two views of the backlog: the highest number the sender reports, and the number pending at
 * the moment the queue was full.
 */
const capacityReached = always(({ queue }, detail) =>
  queue.report({
    capacityReachedEvents: 1,
    maxPendingItems: detail.maxPendingItems,
    maxPendingItemsAtCapacity: detail.pendingItems,
    rejectedNewestSentences: countIf(detail.rejectedNewestSentence === true),
  }),
);

/**
 * A running total is preferred, since it already contains earlier drops: totals of 3 and then 5
 * mean 5 dropped sentences, not 8. The new drops are reported only when no usable total is given.
 */
const sentencesDropped = always(({ queue }, { totalDropped, newlyDropped }) => {
  if (safeCount(totalDropped) === null) queue.report({ explicitlyDroppedSentences: newlyDropped });
  else queue.raiseTo('explicitlyDroppedSentences', totalDropped);
});

/** Counts only a sentence that really became shorter. */
const timeStretched = always(({ queue }, detail) => {
  // All six values must be usable, even the requested rate, which is checked but not reported.
  const stretch = allPresent({
    mode: allowedString(detail.mode, ['catchup', 'strong']),
    requestedRate: safePlaybackRate(detail.requestedRate),
    actualRate: safePlaybackRate(detail.actualRate),
    inputMs: safeMilliseconds(detail.inputAudioMs),
    outputMs: safeMilliseconds(detail.outputAudioMs),
    processingMs: safeMilliseconds(detail.processingDurationMs),
  });
  if (!stretch || !states(detail, { applied: true, sentenceBoundary: true, pitchPreserving: true })) return;
  // A rate of 1.2 that turns 6000 ms into 5000 ms counts. A rate of 1, or an output as long as the
  // input, does not, although the event is still accepted.
  if (stretch.actualRate <= 1 || stretch.inputMs <= stretch.outputMs) return;
  queue.report({
    timeStretchAppliedSentences: 1,
    catchupAppliedSentences: countIf(stretch.mode === 'catchup'),
    strongCatchupAppliedSentences: countIf(stretch.mode === 'strong'),
    maxActualPlaybackRate: stretch.actualRate,
    totalTimeStretchInputAudioMs: stretch.inputMs,
    totalTimeStretchOutputAudioMs: stretch.outputMs,
    totalTimeStretchProcessingMs: stretch.processingMs,
  });
});

/**
 * Both providers share the capacity, drop and stretch rules, and these do not look at the
 * provider. Only the completed segment gets a rule of its own for each.
 */
export const queueRules = {
  'translation.direct_to_tts': sentenceEnqueued,
  'qwen.queue.playback_segment_completed': segmentCompleted('qwen'),
  'volcengine.queue.playback_segment_completed': segmentCompleted('volcengine'),
  'qwen.queue.capacity_reached': capacityReached,
  'volcengine.queue.capacity_reached': capacityReached,
  'qwen.queue.sentences_explicitly_dropped': sentencesDropped,
  'volcengine.queue.sentences_explicitly_dropped': sentencesDropped,
  'qwen.queue.local_time_stretch_completed': timeStretched,
  'volcengine.queue.local_time_stretch_completed': timeStretched,
} satisfies EventRules;
