/*
 * Plays synthetic sounds and recorded speech, cut into chunks of 100 ms, to the monitors that
 * judge the microphone. The first table goes through the speech detector as well and checks the
 * level, its reasons and the action that follows from them. Further cases check when a run of bad
 * chunks is reported and how seldom the seller is told of a lasting trouble. The last one checks
 * that the player's own voice is recognised in the microphone. Time comes from chunk positions or
 * a manual clock, so nothing waits in real time.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mandarinSpeech } from '../../../../tests/fixtures/speech/mandarin.ts';
import { ManualClock } from '../../../src/shared/testing/manual-clock.ts';
import { clamp } from '../../../src/shared/values.ts';
import { pcm16ToFloat } from '../pcm16.ts';
import { SpeechActivityDetector } from '../speech-activity/speech-activity-detector.ts';
import { chunksOf, mix, noise, tone, vowel } from '../testing/signals.ts';
import { classifyInputChunk } from './chunk-health.ts';
import { decideInputContinuity, InputQualityMonitor, LastingTrouble, SustainedHealthMonitor } from './input-quality.ts';
import { PlaybackEchoMonitor } from './playback-echo.ts';

const room = (count: number) => chunksOf(noise(-70), count);
/**
 * Exact zeros stand for digital silence, which the monitor tells apart from the faint noise of
 * `room`.
 */
const zeros = (count: number) => chunksOf(() => 0, count);
const clipped = (count: number) => chunksOf(tone(200, 0), count);
/**
 * Each time is 200 ms of sound and 400 ms of room, so three times last 1.8 s and eight last 4.8 s.
 */
const clatter = (times: number) => Array.from({ length: times }, () => [...chunksOf(vowel(-20), 2), ...room(4)]).flat();

/**
 * Each row holds a title, the parts in playing order, the level, the reasons, and the continuity
 * signal joined to its reason code.
 */
const microphones = [
  ['a quiet room with speech', [room(30), chunksOf(vowel(-20), 20)], 'good', [], 'continue acceptable'],
  ['a dead device, before any calibration', [zeros(30)], 'unsafe', ['signal-fault'], 'background-retry signal-fault'],
  [
    'a drop-out',
    [room(20), zeros(25), room(5)],
    'degraded',
    ['intermittent-digital-silence', 'unstable-noise-floor'],
    'degraded environmental-instability',
  ],
  ['a drop-out that has left the window', [zeros(25), room(100)], 'good', [], 'continue acceptable'],
  ['clipping that is no speech', [clipped(5)], 'unsafe', ['sustained-clipping'], 'degraded sustained-clipping'],
  ['a voice that clips', [room(20), clipped(10)], 'good', [], 'continue acceptable'],
  [
    'some clatter',
    [room(20), clatter(3)],
    'degraded',
    ['repeated-speech-rejection'],
    'degraded environmental-instability',
  ],
  [
    'constant clatter',
    [room(20), clatter(8)],
    'unsafe',
    ['repeated-speech-rejection'],
    'degraded environmental-instability',
  ],
  [
    'a loud fan',
    [chunksOf(noise(-30), 60)],
    'degraded',
    ['dominant-background-noise'],
    'degraded environmental-instability',
  ],
  [
    'a fan that comes on',
    [room(20), chunksOf(noise(-45), 30)],
    'degraded',
    ['unstable-noise-floor'],
    'degraded environmental-instability',
  ],
] as const;
for (const [title, parts, level, reasons, action] of microphones)
  test(`${title} is ${level}`, () => {
    // Both keep state from chunk to chunk, so each row needs its own pair.
    const detector = new SpeechActivityDetector();
    const monitor = new InputQualityMonitor();
    parts
      .flat()
      .forEach((chunk, index) => monitor.push(detector.decide(chunk, 100 * index), classifyInputChunk(chunk)));
    const snapshot = monitor.snapshot();
    const { continuitySignal, reasonCode } = decideInputContinuity(snapshot);
    assert.deepEqual([snapshot.level, snapshot.reasons, `${continuitySignal} ${reasonCode}`], [level, reasons, action]);
  });

test('an unhealthy signal is reported from its fifth chunk in a row on', () => {
  const monitor = new SustainedHealthMonitor();
  // The first four clipped chunks stay below the limit, and the vowel ends their run. The second
  // run starts at index 10, so its fifth chunk, index 14, brings the first warning.
  const warnings = [...clipped(4), ...chunksOf(vowel(-20), 6), ...clipped(6)].map(
    (chunk) => monitor.push(chunk).warning,
  );
  assert.deepEqual(warnings, [...Array<null>(14).fill(null), 'clipping', 'clipping']);
});

const speech = pcm16ToFloat(mandarinSpeech().samples);
/**
 * Starts the recording again when it ends, so that it can fill any length.
 */
const talk = (k: number) => speech[k % speech.length]!;
/**
 * Lasts 2 s. Four of them and 22 s of talk make the half minute of the first row.
 */
const tape = [...chunksOf(noise(-20), 14), ...room(6)];
/**
 * The last column holds the seconds at which the seller is told; an empty list means not once in
 * ten minutes.
 */
const sounds = [
  ['a carton that is taped every half minute', [tape, tape, tape, tape, chunksOf(talk, 220)], 'noisy', []],
  ['a shout every eight seconds', [clipped(10), chunksOf(talk, 70)], 'clipping', []],
  ['a fan that falls below the limit once in a second', [chunksOf(noise(-30), 9), room(1)], 'noisy', [13, 313]],
  ['a fan behind a seller who speaks', [chunksOf(mix(noise(-30), talk), 136)], 'noisy', [35, 340]],
  ['a voice that is too loud', [chunksOf((k) => clamp(8 * talk(k), -1, 1), 136)], 'clipping', [20, 320]],
] as const;
for (const [title, parts, trouble, toldAt] of sounds)
  test(`of ${title} the seller is told ${toldAt.length > 0 ? 'soon, and again after five minutes' : 'nothing'}`, () => {
    const lasting = new LastingTrouble(trouble);
    const chunks = parts.flat();
    // Repeats the parts until there are 6000 chunks, which are 600 s.
    const tenMinutes = Array.from({ length: 6000 }, (_, index) => chunks[index % chunks.length]!);
    const told = tenMinutes.map((chunk) => lasting.push(classifyInputChunk(chunk)));
    // Turns the index of a chunk into a second: 121 to 130 all become 13.
    assert.deepEqual(
      told.flatMap((isTold, index) => (isTold ? [Math.ceil(index / 10)] : [])),
      toldAt,
    );
  });

test('the played voice in the microphone is confirmed on its third chunk, at any gain, while it is remembered', () => {
  const clock = new ManualClock();
  const monitor = new PlaybackEchoMonitor({ now: clock.now });
  // All four are cut from one noise signal, but the first is never remembered as played, so it
  // must not match.
  const [other, ...played] = chunksOf(noise(-20), 4);
  for (const chunk of played) monitor.rememberPlayback(chunk);
  const hear = (chunk: Int16Array, gain: number) => monitor.evaluateMicrophone(chunk.map((sample) => sample * gain));

  // The chunks are still remembered after exactly 2500 ms; the tick of 1 ms further down makes
  // them forgotten. The gain of -0.3 shows that neither a lower level nor an inverted signal hides
  // the echo.
  clock.tick(2500);
  assert.deepEqual(
    played.map((chunk) => hear(chunk, -0.3).confirmedRisk),
    [false, false, true],
  );
  // One chunk that does not match sets the run back to 0.
  assert.equal(hear(other!, 1).consecutiveRiskChunks, 0);
  // A hundredth of the amplitude is 40 dB less, which leaves this chunk near -60 dB: too faint to
  // be a risk, although it was played.
  assert.equal(hear(played[0]!, 0.01).risk, false);
  clock.tick(1);
  assert.equal(hear(played[0]!, 1).similarity, 0);
});
