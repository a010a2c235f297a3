/*
 * Checks the fitting of sound by measuring the samples that come out. Rate and tempo are tried on
 * a pure tone, for which the right result can be calculated; cutting and filler are tried on the
 * sale script.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { durationMs, type Sound } from '../../wav.ts';
import { saleScript } from '../script.ts';
import { atRate, atTempo } from './sound.ts';
import { soundOfText } from './voice.ts';

const HERTZ = 220;
const tone = (sampleRate: number): Sound => ({
  sampleRate,
  samples: Int16Array.from(
    { length: sampleRate },
    (_, at) => 10000 * Math.sin((2 * Math.PI * HERTZ * at) / sampleRate),
  ),
});

test('a raised rate gives the tone as if recorded at that rate', () => {
  const wanted = tone(24000).samples;
  const raised = atRate(tone(16000), 24000).samples;
  assert.equal(raised.length, wanted.length);
  // Near the ends the interpolation reads the zeros around the input, so three samples on each
  // side are left out.
  assert.ok(raised.subarray(3, -3).every((sample, index) => Math.abs(sample - wanted[index + 3]!) < 5));
});

for (const tempo of [0.5, 1.3, 2])
  test(`at tempo ${tempo} a tone keeps its pitch`, () => {
    const start = atTempo(tone(16000), tempo).samples.subarray(0, 6400);
    // Counts the rises through zero. 6400 samples are 0.4 s, so 220 Hz gives 88 at every tempo.
    const periods = start.filter((sample, index) => sample >= 0 && start[index - 1]! < 0).length;
    assert.ok(Math.abs(periods - HERTZ * 0.4) <= 1, `${periods} periods`);
  });

test('the clauses of a sentence are cut apart in its pause', () => {
  const script = saleScript();
  const { translation, sound } = script.sentences[7]!;
  const [first, second] = translation.split(/(?<=,) /).map((clause) => soundOfText(script, clause));
  // The end of the first clause and the start of the second are the same share of the sentence, so
  // no sample is lost or doubled.
  assert.equal(first!.samples.length + second!.samples.length, sound.samples.length);
  assert.ok(first!.samples.subarray(-320).every((sample) => Math.abs(sample) < 100));
});

test('a text that is not in the script gets the filler, for about as long as it would take', () => {
  const script = saleScript();
  assert.deepEqual(soundOfText(script, 'Ready.'), script.otherText);
  // 150 characters at 65 ms make 9750 ms, which is then rounded to whole fillers.
  assert.ok(Math.abs(durationMs(soundOfText(script, 'word '.repeat(30))) - 10_000) < 1500);
});
