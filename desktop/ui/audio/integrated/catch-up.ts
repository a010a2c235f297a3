// How much faster than spoken the provider's voice is played while the audience is behind.

/** With no more than this of a sentence ahead, nothing of it may wait in a compressor any longer. */
export const NEARLY_DRY_MS = 500;

/** By all the audio that is ahead: 5 % faster for every 1.3 s, or part of them, beyond the first 1.5 s. */
export function directCatchUpRate(queuedAudioMs: number): number {
  const steps = Math.max(0, Math.ceil((queuedAudioMs - 1500) / 1300));
  return Math.min(1.5, (100 + 5 * steps) / 100);
}

/** By the sentence's own audio ahead. A speed is left later than it was taken, so that it does not flutter. */
export function sequentialCatchUpRate(aheadMs: number, currentRate: number): number {
  if (aheadMs <= NEARLY_DRY_MS) return 1;
  if (aheadMs >= (currentRate === 1.3 ? 3000 : 4000)) return 1.3;
  return aheadMs >= 1500 || currentRate > 1 ? 1.15 : 1;
}
