// The latency tuning that a fresh installation starts with.
import { deepFreeze } from '../../shared/values.ts';

export const QWEN_LATENCY_PROFILE = deepFreeze({
  id: 'qwen-real-api-2026-08-19-v2',
  evidenceClass: 'real-api-audio-plus-transparent-scheduling-replay',
  prewarmRequired: true,
  prewarmLiveTranslate: true,
  prewarmTtsFixedRateRequired: true,
  tts: { voice: 'Cherry', apiFixedRate: 1.3, experimentalRateNotForAutomaticCatchup: 1.35 },
  localTimeStretch: {
    preservePitchRequired: true,
    qwenIndependentTtsDesktopPathWired: true,
    normalRate: 1,
    catchupQueuedAudioMs: 1200,
    catchupOldestPendingAgeMs: 2500,
    catchupRate: 1.08,
    strongCatchupQueuedAudioMs: 3000,
    strongCatchupOldestPendingAgeMs: 4000,
    strongCatchupRate: 1.15,
  },
  queue: { subtitlesOnlyQueuedAudioMs: 5000, subtitlesOnlyOldestPendingAgeMs: 5000, protectPlayingSentence: true },
  compact: { defaultEnabled: false, bypassAtOrBelowWords: 6 },
  firstClause: { completePunctuationOnly: true, holdMs: 120 },
  sentenceBindingRequired: true,
  /** The benchmarks of the delays on our side of the provider; none of them calls the real service. */
  evidencePaths: [
    'tests/bench/audio/ear.bench.ts',
    'tests/bench/providers/gateway.bench.ts',
    'tests/bench/audio/separate-voice.bench.ts',
  ],
});
