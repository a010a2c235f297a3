// The evidence that tells a voice from noise: the shape of a chunk's spectrum, and how well it repeats at a pitch.
import { clamp } from '../../../src/shared/values.ts';
import { slidingDotProducts } from '../dot-products.ts';
import { rmsDbfs, SILENCE_DB } from '../microphone/chunk-health.ts';
import { MICROPHONE_SAMPLE_RATE, PCM16_FULL_SCALE } from '../pcm16.ts';
import { FFT_SIZE, powerSpectrum } from './fft.ts';

export interface Periodicity {
  readonly periodicityCorrelation: number;
  /** How far the best lag stands above its neighbourhood. */
  readonly periodicityProminence: number;
  readonly periodicityHz: number;
}

/** Ratios are shares of the power between 80 and 4000 Hz. A flatness is near 1 for noise and near 0 for a tone. */
export interface SpectralFeatures extends Periodicity {
  readonly spectralFlatness: number;
  /** Up to 300 Hz. */
  readonly lowBandFlatness: number;
  /** Up to 250 Hz. */
  readonly lowFrequencyRatio: number;
  /** 300 to 3400 Hz. */
  readonly midBandRatio: number;
  /** The strongest three adjacent bins. */
  readonly dominantBinRatio: number;
  readonly dominantHz: number;
  /** The chunk's level without those three bins. */
  readonly residualDb: number;
}

const NO_PERIODICITY: Periodicity = { periodicityCorrelation: 0, periodicityProminence: 0, periodicityHz: 0 };
const NO_FEATURES: SpectralFeatures = {
  spectralFlatness: 0,
  lowBandFlatness: 0,
  lowFrequencyRatio: 0,
  midBandRatio: 0,
  dominantBinRatio: 0,
  dominantHz: 0,
  residualDb: SILENCE_DB,
  ...NO_PERIODICITY,
};

const MIN_PERIODIC_SAMPLES = 320;
const SHORTEST_LAG = Math.ceil(MICROPHONE_SAMPLE_RATE / 300);
const LONGEST_LAG = Math.floor(MICROPHONE_SAMPLE_RATE / 60);
const BIN_HZ = MICROPHONE_SAMPLE_RATE / FFT_SIZE;

const share = (value: number) => clamp(value, 0, 1);

function sum(values: ArrayLike<number>): number {
  let total = 0;
  for (let k = 0; k < values.length; k++) total += values[k]!;
  return total;
}

/** The samples without their mean, followed by `padding` zeros. */
function centred(pcm: Int16Array, padding = 0): Float64Array {
  const samples = new Float64Array(pcm.length + padding);
  samples.set(pcm);
  const mean = sum(samples) / pcm.length;
  for (let k = 0; k < pcm.length; k++) samples[k]! -= mean;
  return samples;
}

/** The normalised autocorrelation at each lag from the shortest to the longest. */
function pitchCorrelations(chunk: Int16Array): Float64Array {
  const { length } = chunk;
  const samples = centred(chunk, LONGEST_LAG);
  const energyBefore = new Float64Array(length + 1);
  for (let k = 0; k < length; k++) energyBefore[k + 1] = energyBefore[k]! + samples[k]! ** 2;

  const products = new Float64Array(LONGEST_LAG - SHORTEST_LAG + 1);
  slidingDotProducts(samples.subarray(0, length - SHORTEST_LAG), samples.subarray(SHORTEST_LAG), products);
  return products.map((product, index) => {
    const lag = SHORTEST_LAG + index;
    const energies = energyBefore[length - lag]! * (energyBefore[length]! - energyBefore[lag]!);
    return energies > 0 ? product / Math.sqrt(energies) : 0;
  });
}

/** The first index of the largest value. */
function strongest(values: Float64Array): number {
  let best = 0;
  for (let k = 1; k < values.length; k++) if (values[k]! > values[best]!) best = k;
  return best;
}

export function measurePeriodicity(chunk: Int16Array): Periodicity {
  if (chunk.length < MIN_PERIODIC_SAMPLES) return NO_PERIODICITY;
  const correlations = pitchCorrelations(chunk);
  const best = strongest(correlations);
  const below = correlations.subarray(Math.max(0, best - 12), Math.max(0, best - 3));
  const above = correlations.subarray(best + 4, best + 13);
  const neighbourhood = (sum(below) + sum(above)) / (below.length + above.length);
  return {
    periodicityCorrelation: share(correlations[best]!),
    periodicityProminence: share(correlations[best]! - neighbourhood),
    periodicityHz: MICROPHONE_SAMPLE_RATE / (SHORTEST_LAG + best),
  };
}

const hannWindow = (length: number) =>
  new Float64Array(length).map((_, k) => 0.5 - 0.5 * Math.cos((2 * Math.PI * k) / Math.max(1, length - 1)));
const FULL_WINDOW = hannWindow(FFT_SIZE);

function windowedMiddle(chunk: Int16Array): Float64Array {
  const window = chunk.length >= FFT_SIZE ? FULL_WINDOW : hannWindow(chunk.length);
  const start = Math.floor((chunk.length - window.length) / 2);
  const samples = centred(chunk.subarray(start, start + window.length));
  for (let k = 0; k < samples.length; k++) samples[k]! *= window[k]! / PCM16_FULL_SCALE;
  return samples;
}

/** Geometric over arithmetic mean; `floor` keeps one empty bin from deciding it. */
function flatness(powers: Float64Array, floor: number): number {
  let logarithms = 0;
  for (let k = 0; k < powers.length; k++) logarithms += Math.log(powers[k]! + floor);
  return share(Math.exp(logarithms / powers.length) / Math.max(floor, sum(powers) / powers.length));
}

function strongestThree(powers: Float64Array): number {
  let most = 0;
  for (let k = 1; k < powers.length - 1; k++) most = Math.max(most, powers[k - 1]! + powers[k]! + powers[k + 1]!);
  return most;
}

export function computeSpectralFeatures(chunk: Int16Array): SpectralFeatures {
  const spectrum = powerSpectrum(windowedMiddle(chunk), 4000 / BIN_HZ);
  const band = (fromHz: number, toHz: number) =>
    spectrum.subarray(Math.ceil(fromHz / BIN_HZ), Math.floor(toHz / BIN_HZ) + 1);
  const all = band(80, 4000);
  const total = sum(all);
  if (total <= Number.EPSILON) return NO_FEATURES;

  const floor = total * 1e-12;
  const dominantBinRatio = share(strongestThree(all) / total);
  return {
    spectralFlatness: flatness(all, floor),
    lowBandFlatness: flatness(band(80, 300), floor),
    lowFrequencyRatio: share(sum(band(80, 250)) / total),
    midBandRatio: share(sum(band(300, 3400)) / total),
    dominantBinRatio,
    dominantHz: (Math.ceil(80 / BIN_HZ) + strongest(all)) * BIN_HZ,
    residualDb: Math.max(SILENCE_DB, rmsDbfs(chunk) + 10 * Math.log10(Math.max(1e-6, 1 - dominantBinRatio))),
    ...measurePeriodicity(chunk),
  };
}
