import assert from 'node:assert/strict';
import { test } from 'node:test';
import { concatPcm16, floatToPcm16 } from '../pcm16.ts';
import { tone, type Signal } from '../testing/signals.ts';
import { rmsDbfs } from './chunk-health.ts';
import { downmixChannels, StreamingResampler } from './streaming-resampler.ts';

const samplesOf = (signal: Signal, length: number) => Float32Array.from({ length }, (_, k) => signal(k));

function resample(resampler: StreamingResampler, input: Float32Array, block = 1024): Int16Array {
  const pieces: Int16Array[] = [];
  for (let at = 0; at < input.length; at += block) pieces.push(resampler.pushMono(input.subarray(at, at + block)));
  return concatPcm16([...pieces, resampler.flush()]);
}

const filters = [
  [48_000, 163],
  [44_100, 149],
  [44_101, 149],
  [24_000, 81],
  [16_000, 55],
  [8000, 55],
] as const;
for (const [rate, taps] of filters)
  test(`from ${rate} Hz a tone arrives whole and unshifted, however the input is cut`, () => {
    const resampler = new StreamingResampler(rate);
    const input = samplesOf(tone(1000, -12, rate), rate / 2 + 1);
    const output = resample(resampler, input);
    assert.equal(resampler.filterTaps, taps);
    assert.equal(output.length, Math.ceil((input.length * 16_000) / rate));
    const ideal = floatToPcm16(samplesOf(tone(1000, -12), output.length));
    const error = output.map((sample, k) => sample - ideal[k]!).subarray(100, -100);
    assert.ok(rmsDbfs(error) < -60, `error of ${rmsDbfs(error)} dB`);
    assert.deepEqual(resample(resampler, input, 7), output);
  });

test('what lies above 8 kHz does not fold back into the speech', () => {
  const output = resample(new StreamingResampler(48_000), samplesOf(tone(8300, -10, 48_000), 24_000));
  assert.ok(rmsDbfs(output.subarray(100, -100)) < -70);
});

test('the resampler waits only for the samples it needs, and a broken sample does not poison the stream', () => {
  const output = new StreamingResampler(48_000).pushMono(new Float32Array(1024).fill(0.5).fill(Number.NaN, 500, 501));
  assert.equal(output.length, 315);
  assert.deepEqual([output[0], output.at(-1)], [16_384, 16_384]);
  assert.throws(() => new StreamingResampler(44_100.5), /positive safe integers/);
});

test('channels are averaged as far as the shortest goes', () =>
  assert.deepEqual(downmixChannels([Float32Array.of(1, 0.5, 1), Float32Array.of(0, -0.5)]), Float32Array.of(0.5, 0)));
