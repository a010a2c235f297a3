// The length and the pitch of the speech in a recording.
import { spawnSync } from 'node:child_process';
import { durationMs, encodeWav, type Sound } from '../../../stand-ins/wav.ts';

/** The mean frequency of the voice's lowest harmonics, by sox. */
export function soxPitchHz(sound: Sound, ...effects: string[]): number {
  const measure = [...effects, 'sinc', '-t', '40', '60-250', 'stat'];
  const { stderr } = spawnSync('sox', ['-t', 'wav', '-', '-n', ...measure], {
    input: encodeWav(sound),
    encoding: 'utf8',
  });
  return Number(/Rough\s+frequency:\s+(\d+)/.exec(stderr)![1]);
}

export function soundingMs({ samples, sampleRate }: Sound): number {
  const isSound = (sample: number) => Math.abs(sample) > 300;
  return durationMs({
    sampleRate,
    samples: samples.subarray(samples.findIndex(isSound), samples.findLastIndex(isSound)),
  });
}

/** Compression makes a pilot tone flutter but never silences it, so a hole is told by silence and not by the tone. */
export function longestSilenceMs({ samples, sampleRate }: Sound, span: { startMs: number; endMs: number }): number {
  let [run, longest] = [0, 0];
  for (const sample of samples.subarray((span.startMs * sampleRate) / 1000, (span.endMs * sampleRate) / 1000)) {
    run = Math.abs(sample) < 8 ? run + 1 : 0;
    longest = Math.max(longest, run);
  }
  return (longest * 1000) / sampleRate;
}
