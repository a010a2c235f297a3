// The plain measures of one chunk: its level, and whether it clips, is silent or is noise.
import { clamp } from '../../../src/shared/values.ts';
import { PCM16_FULL_SCALE } from '../pcm16.ts';

/** The level reported for complete silence. */
export const SILENCE_DB = -120;
/** What is fainter is never called noise. */
export const FAINTEST_NOISE_DB = -38;
const CLIPPED_AMPLITUDE = 0.98 * PCM16_FULL_SCALE;

export interface ChunkHealth {
  readonly classification: 'clipping' | 'silent' | 'noisy' | 'healthy';
  readonly rmsDb: number;
  /**
   * A share of full scale, unlike the PCM16 units of `rootMeanSquare`.
   */
  readonly peak: number;
  readonly clippingRatio: number;
  readonly zeroCrossingRate: number;
}

/** In PCM16 units; 0 for an empty chunk. */
export function rootMeanSquare(pcm: Int16Array): number {
  let energy = 0;
  for (let k = 0; k < pcm.length; k++) energy += pcm[k]! * pcm[k]!;
  return Math.sqrt(energy / Math.max(1, pcm.length));
}

export function rmsDbfs(pcm: Int16Array): number {
  // Zero samples give a logarithm of minus infinity, which the lower bound turns into -120.
  return Math.max(SILENCE_DB, 20 * Math.log10(rootMeanSquare(pcm) / PCM16_FULL_SCALE));
}

/**
 * Picks the nearest value without interpolating: of 11 values, a share of 0.25 gives index 3, the
 * fourth smallest. Without values the lookup finds nothing and the result is the level of silence.
 * The caller's array keeps its order.
 */
export function percentileDb(values: readonly number[], share: number): number {
  const index = clamp(Math.round((values.length - 1) * share), 0, values.length - 1);
  return values.toSorted((a, b) => a - b)[index] ?? SILENCE_DB;
}

/** Largest minus smallest; 0 for no values. */
export function rangeOf(values: readonly number[]): number {
  return values.length === 0 ? 0 : Math.max(...values) - Math.min(...values);
}

/**
 * The order decides: a chunk with 1 % of clipped samples is clipping whatever its level. Noise
 * needs both loudness and many sign changes, so a faint hiss at -45 dB still counts as healthy.
 */
function classify(rmsDb: number, clippingRatio: number, zeroCrossingRate: number): ChunkHealth['classification'] {
  if (clippingRatio >= 0.01) return 'clipping';
  if (rmsDb < -60) return 'silent';
  return rmsDb > FAINTEST_NOISE_DB && zeroCrossingRate > 0.36 ? 'noisy' : 'healthy';
}

export function classifyInputChunk(pcm: Int16Array): ChunkHealth {
  let peak = 0;
  let clipped = 0;
  let crossings = 0;
  for (let k = 0; k < pcm.length; k++) {
    const amplitude = Math.abs(pcm[k]!);
    if (amplitude > peak) peak = amplitude;
    if (amplitude >= CLIPPED_AMPLITUDE) clipped++;
    // Zero counts as positive, so a run of zeros has no crossings. A 300 Hz tone changes sign
    // about 60 times in 1600 samples, a rate near 0.04 and far below the limit for noise.
    if (k > 0 && pcm[k]! >= 0 !== pcm[k - 1]! >= 0) crossings++;
  }
  const rmsDb = rmsDbfs(pcm);
  const clippingRatio = clipped / Math.max(1, pcm.length);
  // There is one pair of neighbours fewer than samples; the lower bound avoids a division by zero
  // for an empty chunk or a single sample.
  const zeroCrossingRate = crossings / Math.max(1, pcm.length - 1);
  const classification = classify(rmsDb, clippingRatio, zeroCrossingRate);
  return { classification, rmsDb, peak: peak / PCM16_FULL_SCALE, clippingRatio, zeroCrossingRate };
}
