// How much faster than spoken the provider's voice is played while the audience is behind.

/** When no more than this much of a sentence is scheduled ahead, the compressor must release what it holds. */
export const NEARLY_DRY_MS = 500;

/** The speed for all queued audio: 5 % faster for every 1.3 s, rounded up, beyond the first 1.5 s. */
export function directCatchUpRate(queuedAudioMs: number): number {
  const steps = Math.max(0, Math.ceil((queuedAudioMs - 1500) / 1300));
  return Math.min(1.5, (100 + 5 * steps) / 100);
}

/** The speed for the sentence's own scheduled audio. It steps down at lower thresholds than up, to stay steady. */
export function sequentialCatchUpRate(aheadMs: number, currentRate: number): number {
  if (aheadMs <= NEARLY_DRY_MS) return 1;
  if (aheadMs >= (currentRate === 1.3 ? 3000 : 4000)) return 1.3;
  return aheadMs >= 1500 || currentRate > 1 ? 1.15 : 1;
}
