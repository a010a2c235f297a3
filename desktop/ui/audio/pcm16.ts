// Converts to and from mono signed 16-bit samples, the format of all audio in the application.
import { base64ToBytes } from '../../src/shared/base64.ts';
import { clamp } from '../../src/shared/values.ts';

export const PCM16_FULL_SCALE = 32_768;

export function clampSample(sample: number): number {
  return Number.isFinite(sample) ? clamp(sample, -1, 1) : 0;
}

export function floatToPcm16(samples: ArrayLike<number>): Int16Array {
  const pcm = new Int16Array(samples.length);
  for (let index = 0; index < pcm.length; index++) {
    const sample = clampSample(samples[index]!);
    pcm[index] = Math.round(sample * (sample < 0 ? PCM16_FULL_SCALE : PCM16_FULL_SCALE - 1));
  }
  return pcm;
}

/** Fills `into` when one is given, such as the channel of an audio buffer. */
export function pcm16ToFloat(pcm: Int16Array, into: Float32Array = new Float32Array(pcm.length)): Float32Array {
  for (let index = 0; index < pcm.length; index++) into[index] = pcm[index]! / PCM16_FULL_SCALE;
  return into;
}

export function concatPcm16(chunks: readonly Int16Array[]): Int16Array {
  const joined = new Int16Array(chunks.reduce((total, chunk) => total + chunk.length, 0));
  let offset = 0;
  for (const chunk of chunks) {
    joined.set(chunk, offset);
    offset += chunk.length;
  }
  return joined;
}

// The wire is little-endian, and so is every machine that Chromium runs on: a view is all the conversion it takes.

/** Throws when the text is not Base64 or holds half a sample. */
export function decodeBase64Pcm16(base64: string): Int16Array {
  const bytes = base64ToBytes(base64);
  if (bytes.length % 2 !== 0) throw new Error('PCM16 audio must have an even byte count');
  return new Int16Array(bytes.buffer);
}

/** The rate at which the microphone is analysed and uploaded. */
export const MICROPHONE_SAMPLE_RATE = 16_000;
export const MICROPHONE_BYTES_PER_MS = (2 * MICROPHONE_SAMPLE_RATE) / 1000;
