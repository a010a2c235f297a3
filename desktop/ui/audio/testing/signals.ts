// Test sounds at 16 kHz: endless signals of a sample's number, and the 100 ms chunks cut from them.
import { bytesToBase64 } from '../../../src/shared/base64.ts';
import { floatToPcm16 } from '../pcm16.ts';

export type Signal = (sample: number) => number;

const amplitude = (levelDb: number) => 10 ** (levelDb / 20);

export const tone =
  (hertz: number, levelDb: number, sampleRate = 16_000): Signal =>
  (sample) =>
    Math.SQRT2 * amplitude(levelDb) * Math.sin((2 * Math.PI * hertz * sample) / sampleRate);

/** White, and the same in every run. */
export function noise(levelDb: number): Signal {
  let state = 1;
  return () => {
    state = (state * 48_271) % 0x7fff_ffff;
    return Math.sqrt(3) * amplitude(levelDb) * ((2 * state) / 0x7fff_ffff - 1);
  };
}

export const mix =
  (...signals: Signal[]): Signal =>
  (sample) =>
    signals.reduce((sum, signal) => sum + signal(sample), 0);

/** Harmonics of 150 Hz with a formant, as a held vowel has them. */
export const vowel = (levelDb: number) =>
  mix(
    tone(150, levelDb - 9),
    tone(300, levelDb - 8),
    tone(450, levelDb - 3),
    tone(600, levelDb - 8),
    tone(1200, levelDb - 14),
  );

export function chunksOf(signal: Signal, count: number): Int16Array[] {
  return Array.from({ length: count }, (_, chunk) =>
    floatToPcm16(Float32Array.from({ length: 1600 }, (_, k) => signal(1600 * chunk + k))),
  );
}

/** Samples as a provider sends them. */
export function encodeBase64Pcm16(pcm: Int16Array): string {
  return bytesToBase64(new Uint8Array(pcm.buffer, pcm.byteOffset, pcm.byteLength));
}
