// The catch-up settings of a fresh installation.
import type { LocalTimeStretch } from '../split-tts/catch-up.ts';

export const defaultCatchUp = {
  enabled: true,
  preservePitch: true,
  catchupQueuedAudioMs: 1200,
  catchupRate: 1.08,
  strongCatchupQueuedAudioMs: 3000,
  strongCatchupRate: 1.15,
} satisfies LocalTimeStretch;
