// The fast Fourier transform of 1024 points: iterative, radix 2, in place.

export const FFT_SIZE = 1024;

/**
 * Half a turn is enough, since `k * angleStep` stays below 512 in every pass.
 */
const angles = new Float64Array(FFT_SIZE / 2).map((_, k) => (-2 * Math.PI * k) / FFT_SIZE);
const cosines = angles.map(Math.cos);
const sines = angles.map(Math.sin);

const bitReversed = new Uint16Array(FFT_SIZE);
// Each entry builds on that of `k >> 1`: for 3, the 512 of entry 1 is halved to 256 and joined
// with 512, which gives 768.
for (let k = 1; k < FFT_SIZE; k++) bitReversed[k] = (bitReversed[k >> 1]! >> 1) | (k & 1 ? FFT_SIZE / 2 : 0);

/**
 * Working space shared by all calls. Results are copied out before returning, so the next call
 * can't change them.
 */
const real = new Float64Array(FFT_SIZE);
const imaginary = new Float64Array(FFT_SIZE);

/** The power of the bins 0 to `lastBin` of at most 1024 real samples; missing samples are zero. */
export function powerSpectrum(samples: Float64Array, lastBin: number): Float64Array {
  real.fill(0);
  imaginary.fill(0);
  for (let k = 0; k < samples.length; k++) real[bitReversed[k]!] = samples[k]!;

  // Ten passes, each joining pairs of transforms of length `half` into one of twice that length.
  for (let half = 1; half < FFT_SIZE; half *= 2) {
    const angleStep = FFT_SIZE / (2 * half);
    for (let k = 0; k < half; k++) {
      const cosine = cosines[k * angleStep]!;
      const sine = sines[k * angleStep]!;
      for (let even = k; even < FFT_SIZE; even += 2 * half) {
        const odd = even + half;
        const turnedReal = real[odd]! * cosine - imaginary[odd]! * sine;
        const turnedImaginary = real[odd]! * sine + imaginary[odd]! * cosine;
        // The odd half is written first, because both halves need the old even value.
        real[odd] = real[even]! - turnedReal;
        imaginary[odd] = imaginary[even]! - turnedImaginary;
        real[even]! += turnedReal;
        imaginary[even]! += turnedImaginary;
      }
    }
  }

  const power = new Float64Array(lastBin + 1);
  for (let bin = 0; bin <= lastBin; bin++) power[bin] = real[bin]! ** 2 + imaginary[bin]! ** 2;
  return power;
}
