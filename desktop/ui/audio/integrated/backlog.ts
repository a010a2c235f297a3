// Sequential presentation gives up waiting sentences when too much audio has piled up behind the current one. A live session
// presents directly, and speaks faster instead.
import type { Lineup } from './lineup.ts';
import { pendingAudioMs, type IntegratedSentencePlan as Plan } from './sentence-plan.ts';

/**
 * With no active sentence, the first live one counts as current and is left out, so it is neither
 * measured nor dropped.
 */
function futurePlans({ plans, activePlan }: Lineup): Plan[] {
  const live = [...plans].filter((plan) => plan.isLive);
  return live.filter((plan) => plan !== (activePlan ?? live[0]));
}

export const futureQueuedAudioMs = (lineup: Lineup) => Math.round(pendingAudioMs(futurePlans(lineup)));

export function evaluateBacklog(lineup: Lineup): void {
  const { directPresentation, streamingAudio, subtitleOnlyQueuedAudioMs: thresholdMs } = lineup.settings;
  if (directPresentation || lineup.subtitleOnlyRequested) return;
  const queuedAudioMs = futureQueuedAudioMs(lineup);
  if (queuedAudioMs <= thresholdMs) return;
  // Streaming gives up only as many waiting sentences as needed; otherwise subtitles only is
  // requested.
  const dropped = streamingAudio ? dropOldest(lineup, thresholdMs) : lineup.requestSubtitleOnly({ quiet: true });
  lineup.notify('onSevereBacklog', {
    queuedAudioMs,
    thresholdMs,
    protectedItemId: lineup.activePlan?.id ?? null,
    droppedSentenceCount: dropped.droppedSentences,
    droppedChunkCount: dropped.droppedChunks,
  });
  lineup.checkSubtitleOnlyReady();
}

function dropOldest(lineup: Lineup, thresholdMs: number) {
  const dropped = { droppedSentences: 0, droppedChunks: 0 };
  // The list is taken once, while the queued time is measured again before each drop. With a
  // threshold of 5000 ms and three waiting sentences of 3000 ms, 9000 and 6000 are over it, so the
  // first two go and the third stays.
  for (const plan of futurePlans(lineup)) {
    if (!plan.hasPendingAudio || futureQueuedAudioMs(lineup) <= thresholdMs) continue;
    plan.markBacklogDropped();
    dropped.droppedSentences++;
    dropped.droppedChunks += lineup.abort(plan, 'severe-backlog-future-sentence');
    lineup.completeIfReady(plan);
  }
  return dropped;
}
