// Designs the Kaiser-windowed low-pass filter of the resampler: one kernel for each place between two input samples.

const ATTENUATION_DB = 70;
/**
 * Kaiser's formula for attenuations above 50 dB; here it gives about 6.76.
 */
const KAISER_BETA = 0.1102 * (ATTENUATION_DB - 8.7);
const MIN_TAPS = 33;
const MAX_PHASES = 1024;

export interface ResamplingFilter {
  readonly passbandHz: number;
  readonly stopbandHz: number;
  readonly filterTaps: number;
  readonly phaseKernels: readonly Float64Array[];
}

/** The modified Bessel function of the first kind and order 0, by its power series. */
export function besselI0(x: number): number {
  let sum = 1;
  let term = 1;
  // Stops once a term no longer matters to the sum, and after 30 terms at the latest.
  for (let r = 1; r <= 30 && term >= 1e-14 * sum; r++) {
    term *= (x / 2 / r) ** 2;
    sum += term;
  }
  return sum;
}

const greatestCommonDivisor = (a: number, b: number): number => (b === 0 ? a : greatestCommonDivisor(b, a % b));

/** `cutoff` in cycles per sample, `distance` in samples. */
const idealLowPass = (cutoff: number, distance: number) =>
  Math.abs(distance) < 1e-12 ? 2 * cutoff : Math.sin(2 * Math.PI * cutoff * distance) / (Math.PI * distance);

/**
 * Makes each kernel's coefficients add up to 1. Otherwise the phases would differ slightly in
 * gain, and a constant input would come out with a ripple.
 */
function withUnitGain(kernel: Float64Array): Float64Array {
  const gain = kernel.reduce((sum, coefficient) => sum + coefficient);
  if (Math.abs(gain) < Number.EPSILON) throw new Error('Unable to normalize resampling filter');
  return kernel.map((coefficient) => coefficient / gain);
}

export function designResamplingFilter(inputRate: number, outputRate: number): ResamplingFilter {
  const passbandHz = 0.42 * Math.min(inputRate, outputRate);
  const stopbandHz = 0.5 * Math.min(inputRate, outputRate);
  const transition = (2 * Math.PI * Math.max(1, stopbandHz - passbandHz)) / inputRate;
  const estimate = Math.ceil((ATTENUATION_DB - 8) / (2.285 * transition));
  // An odd count gives the kernel a middle tap and makes `halfTaps` whole. From 48000 to 16000 Hz,
  // the estimate of 162 becomes 163.
  const filterTaps = Math.max(MIN_TAPS, estimate % 2 === 0 ? estimate + 1 : estimate);
  const halfTaps = (filterTaps - 1) / 2;
  const window = new Float64Array(filterTaps).map(
    (_, tap) => besselI0(KAISER_BETA * Math.sqrt(1 - ((tap - halfTaps) / halfTaps) ** 2)) / besselI0(KAISER_BETA),
  );

  const cutoff = (passbandHz + stopbandHz) / 2 / inputRate;
  // Output samples fall on only so many different places between input samples: 160 from 44100 to
  // 16000 Hz, a single one from 48000 to 16000 Hz.
  const phaseCount = Math.min(MAX_PHASES, outputRate / greatestCommonDivisor(inputRate, outputRate));
  // Each phase moves the peak of the low-pass by a fraction of a sample towards the later taps,
  // while the window stays where it is.
  const phaseKernels = Array.from({ length: phaseCount }, (_, phase) =>
    withUnitGain(window.map((weight, tap) => weight * idealLowPass(cutoff, phase / phaseCount - (tap - halfTaps)))),
  );
  return { passbandHz, stopbandHz, filterTaps, phaseKernels };
}
