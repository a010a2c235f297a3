// What kind of noise a chunk is, if any, and how it compares with noise heard before. All pure.
import { classifyInputChunk, rangeOf, type ChunkHealth } from '../microphone/chunk-health.ts';
import type { SpeechDetectorOptions } from './detector-options.ts';
import { computeSpectralFeatures, type SpectralFeatures } from './spectral-features.ts';

export type NoiseKind = 'none' | 'signal_fault' | 'stable_tone' | 'wind' | 'broadband';

type Measures = ChunkHealth & SpectralFeatures;

export interface NoiseFrame extends Measures {
  readonly kind: NoiseKind;
}

const within = (value: number, least: number, most: number) => value >= least && value <= most;

const hasPitch = (frame: Measures, leastCorrelation: number) =>
  frame.periodicityCorrelation >= leastCorrelation &&
  frame.periodicityProminence >= 0.05 &&
  within(frame.periodicityHz, 60, 270);

export function hasVoicedShape(frame: Measures): boolean {
  const { spectralFlatness: flatness, dominantBinRatio: dominance } = frame;
  const formants = flatness <= 0.1 && dominance >= 0.25 && frame.midBandRatio >= 0.3 && frame.zeroCrossingRate >= 0.05;
  return formants || (flatness <= 0.04 && dominance >= 0.2 && hasPitch(frame, 0.65));
}

const isSignalFault = ({ clippingRatio, zeroCrossingRate }: Measures) =>
  clippingRatio >= 0.6 && (zeroCrossingRate >= 0.75 || zeroCrossingRate <= 0.002);

function isStableTone(frame: Measures, options: SpeechDetectorOptions): boolean {
  const whistle = frame.dominantBinRatio >= options.dominantBinNoiseRatio && within(frame.dominantHz, 90, 3500);
  const hum =
    frame.lowFrequencyRatio >= 0.9 &&
    frame.midBandRatio <= 0.08 &&
    frame.lowBandFlatness <= 0.05 &&
    frame.zeroCrossingRate <= 0.08;
  return frame.spectralFlatness <= 0.06 && (whistle || hum);
}

const isWind = (frame: Measures, options: SpeechDetectorOptions) =>
  !hasVoicedShape(frame) &&
  frame.lowFrequencyRatio >= options.lowFrequencyNoiseRatio &&
  frame.midBandRatio <= options.windMidBandRatio &&
  frame.zeroCrossingRate <= 0.08 &&
  frame.lowBandFlatness >= 0.18;

function isBroadband(frame: Measures, options: SpeechDetectorOptions): boolean {
  const white = frame.spectralFlatness >= options.spectralFlatnessNoiseThreshold && frame.zeroCrossingRate >= 0.26;
  const colored =
    frame.spectralFlatness >= options.coloredNoiseFlatnessThreshold &&
    frame.zeroCrossingRate >= options.coloredNoiseZeroCrossingThreshold &&
    frame.lowFrequencyRatio <= options.coloredNoiseLowFrequencyCeiling;
  return white || colored;
}

function noiseKindOf(frame: Measures, options: SpeechDetectorOptions): NoiseKind {
  if (isSignalFault(frame)) return 'signal_fault';
  // Clipping bends the spectrum of a loud voice into any shape.
  if (frame.classification === 'clipping') return 'none';
  if (isStableTone(frame, options)) return 'stable_tone';
  if (isWind(frame, options)) return 'wind';
  return isBroadband(frame, options) ? 'broadband' : 'none';
}

export function classifyNoiseFrame(chunk: Int16Array, options: SpeechDetectorOptions): NoiseFrame {
  const measures = { ...classifyInputChunk(chunk), ...computeSpectralFeatures(chunk) };
  return { ...measures, kind: noiseKindOf(measures, options) };
}

/** The room's noise level according to a frame. A tone's own power is left out, since it hides that level. */
export const floorObservation = (frame: NoiseFrame) => (frame.kind === 'stable_tone' ? frame.residualDb : frame.rmsDb);

const sameNoise = (reference: NoiseFrame | null, frame: NoiseFrame): reference is NoiseFrame =>
  frame.kind !== 'none' && reference?.kind === frame.kind;

/** Whether the frame matches a noise template, within the normal variation of a real room. */
export function matchesTemplate(template: NoiseFrame | null, frame: NoiseFrame): boolean {
  if (!sameNoise(template, frame) || Math.abs(frame.rmsDb - template.rmsDb) > 5) return false;
  if (frame.kind !== 'stable_tone') return true;
  const samePitch = Math.abs(frame.dominantHz - template.dominantHz) <= 40;
  return samePitch && frame.dominantBinRatio >= 0.55 && frame.spectralFlatness <= 0.12;
}

/** The stricter test between one chunk and the next. */
export function continuesNoise(
  previous: NoiseFrame | null,
  frame: NoiseFrame,
  options: SpeechDetectorOptions,
): boolean {
  if (!sameNoise(previous, frame)) return false;
  const change = (measure: 'rmsDb' | 'dominantHz' | 'spectralFlatness' | 'zeroCrossingRate') =>
    Math.abs(frame[measure] - previous[measure]);
  if (frame.kind === 'stable_tone')
    return (
      change('rmsDb') <= 3 && change('dominantHz') <= 25 && frame.dominantBinRatio >= options.dominantBinNoiseRatio
    );
  if (frame.kind === 'broadband' && (change('spectralFlatness') > 0.18 || change('zeroCrossingRate') > 0.15))
    return false;
  return change('rmsDb') <= 4;
}

/** Whether a voice stands out of the known ambient noise, although the mix may still look like that noise. */
export function isSpeechOverAmbient(template: NoiseFrame | null, frame: NoiseFrame, noiseFloorDb: number): boolean {
  if (frame.kind === 'signal_fault' || frame.rmsDb < noiseFloorDb + 6 || !hasVoicedShape(frame)) return false;
  switch (template?.kind) {
    case 'stable_tone':
      return (
        !matchesTemplate(template, frame) &&
        frame.residualDb >= template.residualDb + 6 &&
        1 - frame.dominantBinRatio >= 0.08
      );
    case 'broadband':
      return (
        template.spectralFlatness - frame.spectralFlatness >= 0.1 &&
        frame.dominantBinRatio - template.dominantBinRatio >= 0.08
      );
    case 'wind':
      return frame.midBandRatio - template.midBandRatio >= 0.12;
    default:
      return false;
  }
}

/** Whether a frame could be a low voice, which on its own is easily taken for hum or wind. */
export const couldBeLowVoice = (frame: NoiseFrame) =>
  frame.kind !== 'signal_fault' &&
  frame.kind !== 'broadband' &&
  frame.spectralFlatness <= 0.06 &&
  frame.dominantBinRatio >= 0.25 &&
  hasPitch(frame, 0.25);

/** A voice moves in pitch or formants; a steady tone does not. */
export function movesLikeVoice(frames: readonly NoiseFrame[]): boolean {
  const valuesOf = (measure: keyof SpectralFeatures) => frames.map((frame) => frame[measure]);
  const mean = (values: number[]) => values.reduce((sum, value) => sum + value) / values.length;
  const moves =
    rangeOf(valuesOf('periodicityHz')) >= 4 ||
    rangeOf(valuesOf('dominantHz')) >= 20 ||
    rangeOf(valuesOf('midBandRatio')) >= 0.04;
  return moves && mean(valuesOf('periodicityCorrelation')) >= 0.3 && mean(valuesOf('periodicityProminence')) >= 0.055;
}
