/*
 * Plays synthetic sounds to the detector chunk by chunk and compares the reasons it gives with a
 * short written story. Most tests first calibrate a fresh detector on steady noise and then play
 * on through the same `hear` function, which keeps the detector and its clock between calls. The
 * order of the sounds therefore matters within a test, while nothing carries over between tests.
 * The last test checks the spectral measurements directly, without a detector.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { chunksOf, mix, noise, tone, vowel, type Signal } from '../testing/signals.ts';
import { computeSpectralFeatures, measurePeriodicity } from './spectral-features.ts';
import { SpeechActivityDetector } from './speech-activity-detector.ts';

function listener(detector = new SpeechActivityDetector()) {
  let nowMs = 0;
  // The clock moves 100 ms before each decision, so the first chunk is heard at 100, and a later
  // call goes on from there.
  return (signal: Signal, count: number) =>
    chunksOf(signal, count).map((chunk) => detector.decide(chunk, (nowMs += 100)));
}

/**
 * Twelve chunks are exactly the default calibration window, so the last one must complete it. The
 * clock then stands at 1200.
 */
function calibratedOn(room: Signal) {
  const hear = listener();
  assert.ok(hear(room, 12).at(-1)!.justCalibrated);
  return hear;
}

/** "candidate×2 ambient_noise!3": runs of one reason, and the length of a rejected candidate. */
function story(decisions: ReturnType<ReturnType<typeof listener>>): string {
  const words = decisions.map((d) => (d.candidateRejected ? `${d.reason}!${d.rejectedCandidateChunks}` : d.reason));
  // The lookahead keeps a rejection out of the run before it, as in "ambient_noise
  // ambient_noise!1", and stops `speech` from matching the start of `speech_confirmed`.
  return words.join(' ').replace(/\b(\w+)(?: \1(?![\w!]))+/g, (run, word) => `${word}×${run.split(' ').length}`);
}

const silence = () => 0;

test('calibration skips the warm-up and digital silence, and waits until the room is steady', () => {
  const detector = new SpeechActivityDetector({ calibrationWarmupChunks: 5 });
  const hear = listener(detector);
  // Five chunks are warm-up and the zeros don't count, which leaves 5 + 1 + 12 = 18 effective
  // chunks, below the 20 that would end the wait anyway. Only the last chunk pushes the vowel out
  // of the window.
  const heard = [...hear(noise(-62), 10), ...hear(vowel(-20), 1), ...hear(silence, 20), ...hear(noise(-62), 12)];
  assert.equal(story(heard), 'calibrating×42 calibrated');
  const { noiseFloorDb, enterThresholdDb, exitThresholdDb, calibrationDigitalSilenceChunks } = heard.at(-1)!;
  // The margins would give -53 and -57, so the minimum thresholds apply.
  assert.deepEqual([Math.round(noiseFloorDb), enterThresholdDb, exitThresholdDb], [-62, -50, -54]);
  assert.equal(calibrationDigitalSilenceChunks, 20);
  detector.reset();
  // The warm-up starts again after a reset: 5 + 12 = 17 chunks.
  assert.equal(story(hear(noise(-40), 17)), 'calibrating×16 calibrated');
});

/**
 * The sign flips at every sample, which gives the extreme zero-crossing rate of a signal fault. It
 * is rejected at its second chunk, where hiss and a tone take three.
 */
const square: Signal = (sample) => (sample % 2 ? 1 : -1);
/**
 * Each sound comes with its number of chunks, and every chunk yields one word of the story, so the
 * counts must add up: 4 + 9 = 2 + 1 + 1 + 8 + 1.
 */
const stories: [string, [Signal, number][], string][] = [
  [
    'speech, then quiet',
    [
      [vowel(-20), 4],
      [silence, 9],
    ],
    'candidate×2 speech_confirmed speech hangover×8 silence',
  ],
  [
    'speech, then noise',
    [
      [vowel(-20), 3],
      [noise(-30), 8],
    ],
    'candidate×2 speech_confirmed hangover×7 ambient_noise',
  ],
  [
    'a knock',
    [
      [vowel(-20), 1],
      [silence, 2],
    ],
    'candidate transient_rejected!1 silence',
  ],
  [
    'a word that begins with a hiss',
    [
      [noise(-30), 2],
      [vowel(-20), 1],
    ],
    'candidate×2 speech_confirmed',
  ],
  [
    'a breath inside a word',
    [
      [vowel(-20), 1],
      [noise(-70), 1],
      [vowel(-20), 2],
    ],
    'candidate ambient_noise candidate speech_confirmed',
  ],
  [
    'a knock in a hissing room',
    [
      [vowel(-20), 1],
      [noise(-70), 2],
    ],
    'candidate ambient_noise ambient_noise!1',
  ],
  ['a soft voice below the threshold', [[vowel(-54), 3]], 'candidate×2 speech_confirmed'],
  ['loud hiss', [[noise(-30), 5]], 'candidate×2 ambient_noise!3 ambient_noise×2'],
  ['a steady tone', [[tone(1000, -30), 5]], 'candidate×2 ambient_noise!3 ambient_noise×2'],
  ['a broken signal', [[square, 2]], 'candidate ambient_noise!2'],
];
for (const [title, sounds, expected] of stories)
  test(`in a quiet room: ${title}`, () => {
    const hear = calibratedOn(noise(-70));
    assert.equal(story(sounds.flatMap(([signal, count]) => hear(signal, count))), expected);
  });

test('speech is dated back to its first chunk', () => {
  const heard = calibratedOn(noise(-70))(vowel(-20), 3);
  // Calibration ended at 1200, so the first vowel chunk is at 1300, although confirmation comes at
  // 1500.
  assert.deepEqual(
    heard.map((decision) => decision.confirmedSpeechAt),
    [null, null, 1300],
  );
});

test('a fan that comes on raises the floor, and a voice a little above it is still heard', () => {
  const hear = calibratedOn(noise(-70));
  const fan = noise(-40);
  // With a smoothing of 0.08, the gap of 30 dB needs about 70 steps to shrink below 0.1 dB.
  const { noiseFloorDb, enterThresholdDb } = hear(fan, 80).at(-1)!;
  assert.equal(Math.round(noiseFloorDb), -40);
  const heard = hear(mix(fan, vowel(-33)), 3);
  // The mix reaches about -32 dB and the threshold is near -31, so level alone could not have
  // found this voice.
  assert.ok(heard.every(({ rmsDb }) => rmsDb < enterThresholdDb));
  assert.equal(story(heard), 'candidate×2 speech_confirmed');
});

test('a low voice that looks like hum is speech once its pitch moves; hum never is', () => {
  const low = (hertz: number) => mix(tone(hertz, -25), tone(2 * hertz, -37));
  const voice = calibratedOn(noise(-70));
  // The pitch spans 16 Hz here, where `movesLikeVoice` asks for 4; the repeated 110 Hz below spans
  // none.
  assert.equal(story([110, 118, 126].flatMap((hertz) => voice(low(hertz), 1))), 'candidate×2 speech_confirmed');
  assert.equal(story(calibratedOn(noise(-70))(low(110), 3)), 'candidate×2 ambient_noise!3');
});

test('the features find the pitch and the strongest frequency, and nothing in a constant', () => {
  const features = computeSpectralFeatures(chunksOf(mix(tone(100, -26), tone(500, -20)), 1)[0]!);
  assert.deepEqual([features.periodicityHz, features.dominantHz], [100, 500]);
  // The 100 Hz tone is 6 dB weaker, a quarter of the other's power, hence shares of 0.2 and 0.8.
  assert.deepEqual([features.lowFrequencyRatio.toFixed(1), features.midBandRatio.toFixed(1)], ['0.2', '0.8']);
  assert.equal(computeSpectralFeatures(new Int16Array(1600).fill(900)).residualDb, -120);
  assert.equal(computeSpectralFeatures(new Int16Array(0)).residualDb, -120);
  // One sample short of the 320 that a pitch measurement needs.
  assert.equal(measurePeriodicity(chunksOf(vowel(-20), 1)[0]!.subarray(0, 319)).periodicityHz, 0);
});
