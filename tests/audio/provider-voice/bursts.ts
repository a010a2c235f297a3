// Records a Qwen session with the model's own voice, which the stand-in sends in bursts at three times real time.
import { planWith, QWEN } from '../../../desktop/ui/session/testing/session-rig.ts';
import type { Sentence } from '../../../stand-ins/speech/script.ts';
import type { Studio } from '../voices/studio.ts';

export async function recordBursts(studio: Studio, sentences: readonly Sentence[]) {
  const take = { plan: planWith(QWEN), sentences, faults: [{ kind: 'bursts' }] } as const;
  const { recording, subtitles, recorded } = await studio.record(take);
  const chunks = recorded('provider.integrated_audio_scheduled');
  const chunksBySentence = [...Map.groupBy(chunks, ({ unitReference }) => unitReference).values()];
  const lines = new Set(subtitles.flatMap(({ text }) => text.split('\n')));
  return {
    recording,
    /** The whole sentences that the overlay has shown, in the order of their first appearance. */
    captions: [...lines].filter((line) => sentences.some(({ translation }) => translation === line)),
    stretches: recorded('provider.native_time_stretch'),
    outcomes: recorded('provider.integrated_audio_sentence_done'),
    drops: recorded('provider.integrated_audio_dropped'),
    plannedStartsMs: chunksBySentence.map(([first]) => Number(first!.audioPlannedStartAtMs)),
    longestQueueMs: Math.max(
      ...chunks.map((chunk) => Number(chunk.scheduledDelayMs) + Number(chunk.scheduledDurationMs)),
    ),
  };
}
