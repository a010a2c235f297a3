/*
 * Drives the two ways of shortening speech, and the search behind the first, with synthetic
 * signals whose correct result is known beforehand. The compress helper sends a signal through a
 * new compressor, whole or in chunks, and checks the sample counts on the way, so the tests built
 * on it look only at length, pitch, smoothness and content. The matcher is compared with a slow
 * search written out here, and the pause tests use runs of constant level. Nothing is shared
 * between tests, since a finished or cancelled compressor cannot be used again.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { concatPcm16 } from '../pcm16.ts';
import { mix } from '../testing/signals.ts';
import { PitchPreservingTimeCompressor, SilenceRunCompressor } from './time-compression.ts';
import { FrameMatcher } from './waveform-match.ts';

/**
 * At this rate a frame is 960 samples, the output hop 240 and the search reaches 192 either way;
 * the literal numbers below depend on that.
 */
const RATE = 24_000;
const tone = (hertz: number, length: number) =>
  Int16Array.from({ length }, (_, i) => Math.round(12_000 * Math.sin((2 * Math.PI * hertz * i) / RATE)));

function compress(input: Int16Array, rate: number, chunkLength = input.length): Int16Array {
  const compressor = new PitchPreservingTimeCompressor(rate, RATE);
  const pieces: Int16Array[] = [];
  for (let at = 0; at < input.length; at += chunkLength)
    pieces.push(compressor.push(input.subarray(at, at + chunkLength)).output);
  // The remainder from finish belongs to the output, so the totals match only once it is joined
  // on.
  const { output, inputSamples, outputSamples } = compressor.finish();
  const whole = concatPcm16([...pieces, output]);
  assert.deepEqual([inputSamples, outputSamples], [input.length, whole.length]);
  return whole;
}

/**
 * Counts upward zero crossings per second. At rate 1.25 a 217 Hz tone of 48,000 samples becomes
 * 38,400 with about 347 rises, which gives 216.9 Hz; plain resampling would give about 271.
 */
function hertzOf(samples: Int16Array): number {
  const rises = samples.filter((sample, i) => i > 0 && sample >= 0 && samples[i - 1]! < 0).length;
  return (rises * RATE) / samples.length;
}

for (const rate of [1.08, 1.25, 1.5])
  test(`at ${rate} speech is shorter by that much, keeps its pitch and ends with its own last samples`, () => {
    const input = tone(217, 2 * RATE);
    const output = compress(input, rate);
    assert.equal(output.length, Math.round(input.length / rate));
    assert.ok(Math.abs(hertzOf(output) - 217) < 2, `${hertzOf(output)} Hz`);
    // The final splice keeps at least 240 samples of the input's end and blends the first 16 of
    // them, so 224 stay exact and 200 can be compared.
    assert.deepEqual(output.subarray(-200), input.subarray(-200));
  });

test('a voice that is shortened clicks nowhere, and not at its end either', () => {
  // The largest jump between neighbours; the first sample is compared with itself and counts as 0.
  const steepest = (samples: Int16Array) =>
    samples.reduce((most, sample, i) => Math.max(most, Math.abs(sample - (samples[i - 1] ?? sample))), 0);
  // 1000 samples hold just one whole frame, so there the output is that frame joined to the
  // input's end.
  for (const length of [1000, 2400, 9600, 48_137]) {
    // The pitch glides, as it does in speech.
    const input = mix(
      ...[1, 2, 4].map((harmonic) => (i: number) => 4000 * Math.sin(harmonic * (i / 25 + i * i * 1e-7))),
    );
    const voice = Int16Array.from({ length }, (_, i) => input(i));
    for (const rate of [1.08, 1.25, 1.5]) {
      const ratio = steepest(compress(voice, rate)) / steepest(voice);
      assert.ok(ratio < 1.2, `${length} samples at ${rate}: ${ratio}`);
    }
  }
});

test('the output does not depend on how the input was cut into chunks', () => {
  // The slow swell makes stretches of the tone differ, so a different choice of frame would show
  // in the output.
  const input = tone(173, RATE).map((sample, i) => sample * Math.sin(i / 900));
  // While streaming, a frame waits until its whole search range has arrived; otherwise small
  // chunks would offer fewer candidates and change the choice.
  for (const chunkLength of [1, 137, 2400]) assert.deepEqual(compress(input, 1.3, chunkLength), compress(input, 1.3));
});

test('rate 1, and a stream shorter than a frame, come back unchanged', () => {
  assert.deepEqual(compress(tone(200, 5000), 1, 700), tone(200, 5000));
  // 959 is one sample short of a frame, so finish returns the buffer as it is, not cut to 639
  // samples.
  assert.deepEqual(compress(tone(200, 959), 1.5, 700), tone(200, 959));
});

test('the fast search finds what a plain search of every position finds', () => {
  const input = Int16Array.from({ length: 1500 }, (_, i) => 9000 * Math.sin(i * i * 0.37) + 9000 * Math.sin(i / 9));
  // Uses the matcher's own sampling: 720 samples from 240 on, every fourth compared. Position 240
  // would match itself perfectly, but no range below tries it.
  const score = (position: number) => {
    let [product, own, other] = [0, 0, 0];
    for (let k = 0; k < 720; k += 4) {
      product += input[240 + k]! * input[position + k]!;
      own += input[240 + k]! ** 2;
      other += input[position + k]! ** 2;
    }
    return product / Math.sqrt(own * other);
  };
  const matcher = new FrameMatcher(720, 192);
  for (const [first, last] of [
    [1, 385],
    [101, 160],
    [245, 540],
    [300, 300],
  ] as const) {
    // A fractional length is cut down: 101 to 160 gives 30.5, so 30 positions, the last being 159.
    const positions = Array.from({ length: (last - first) / 2 + 1 }, (_, i) => first + 2 * i);
    const expected = positions.reduce((best, next) => (score(next) > score(best) ? next : best));
    assert.equal(matcher.bestPosition(input, { continuation: 240, first, last, nominal: 300 }), expected);
  }
});

test('in silence the nominal position wins, and the lower one of two equally near', () => {
  const search = { continuation: 240, first: 100, last: 484, nominal: 301 };
  // All scores are 0 here, so distance decides: 300 and 302 are both one away from 301, and the
  // earlier is kept.
  assert.equal(new FrameMatcher(720, 192).bestPosition(new Int16Array(2000), search), 300);
});

test('refuses rates it cannot serve, and any use after its end', () => {
  for (const rate of [0.99, 1.51, Number.NaN])
    assert.throws(() => new PitchPreservingTimeCompressor(rate, RATE), /between 1.00 and 1.50/);
  assert.throws(() => new PitchPreservingTimeCompressor(1.2, 7999), /outside the supported range/);
  const compressor = new PitchPreservingTimeCompressor(1.2, RATE);
  compressor.cancel();
  assert.throws(() => compressor.push(tone(200, 10)), /already finalized/);
});

const pauses = [
  ['a pause of 300 ms plays whole', 7200, 16, 7200],
  ['a longer pause keeps 120 ms', 7201, -16, 2880],
  ['faint sound is no pause', 9000, 17, 9000],
] as const;
for (const [title, length, level, kept] of pauses)
  test(title, () => {
    const input = Int16Array.of(500, ...new Int16Array(length).fill(level), 500);
    const silences = new SilenceRunCompressor();
    // The cut at 4000 falls inside the pause, when 1119 samples are already held back, so they
    // have to survive from one push to the next.
    const pieces = [input.subarray(0, 4000), input.subarray(4000)].map((piece) => silences.push(piece, RATE));
    assert.deepEqual(concatPcm16(pieces), Int16Array.of(500, ...new Int16Array(kept).fill(level), 500));
  });

test('a pause still open at the end is given back, and the sample rate stays fixed', () => {
  const silences = new SilenceRunCompressor();
  assert.equal(silences.push(new Int16Array(5000), RATE).length, 2880);
  assert.equal(silences.finish().length, 2120);
  assert.throws(() => silences.push(new Int16Array(1), 16_000), /PCM sample rate changed/);
});
