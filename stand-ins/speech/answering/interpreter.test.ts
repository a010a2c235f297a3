/*
 * Plays sound to an interpreter on a manual clock, and looks at when texts and voice come and how
 * many texts are finished. `timesOf` serves all the tests: it feeds the samples at the pace of the
 * clock, while a substitute line sleeps on that same clock and substitute writers and a voice note
 * the time of each call. The tests then compare these times with the marks of the recording, with
 * each other, or just count them. Nothing waits in real time, so a sound of 25 seconds needs no
 * such wait.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ManualClock } from '../../../desktop/src/shared/testing/manual-clock.ts';
import { sleep } from '../../../desktop/src/shared/timers.ts';
import { mandarinSentences } from '../../../tests/fixtures/speech/mandarin.ts';
import { pcmBytes } from '../../wav.ts';
import type { LineFault } from '../faults.ts';
import type { Line } from '../line.ts';
import { firstSentence } from '../testing/calls.ts';
import { createInterpreter } from './interpreter.ts';

const recording = mandarinSentences[0]!;

/** When each kind of thing was said, with `samples` heard in real time. */
async function timesOf(samples: Int16Array, fault?: LineFault['kind']) {
  // The line's waits and the noted times must come from this one clock, or they could not be
  // compared.
  const clock = new ManualClock();
  const times = { partial: [] as number[], final: [] as number[], audio: [] as number[] };
  const note = (kind: keyof typeof times) => () => times[kind].push(clock.now());
  const nothing = () => {};
  const line: Line = {
    send: nothing,
    finish: nothing,
    wait: (ms) => sleep(ms, clock),
    suffers: (kind) => kind === fault,
  };
  // Source and translation share this writer, so their times land in the same lists, and an
  // utterance with both texts finished adds two entries to `final`.
  const writer = { partial: note('partial'), final: note('final') };
  const { hear } = createInterpreter({ line, nextSentence: () => firstSentence }, 800, () => ({
    source: writer,
    translation: writer,
    voice: { sampleRate: 24000, started: nothing, audio: note('audio'), ended: nothing },
    done: nothing,
  }));
  // 1600 samples are 100 ms at 16 kHz. The clock moves first, because a piece can only be heard
  // once it has been spoken: samples 0 to 1599 arrive after 100 ms.
  for (let offset = 0; offset < samples.length; offset += 1600) {
    await clock.advance(100);
    hear(pcmBytes(samples.subarray(offset, offset + 1600)));
  }
  // Leaves time for answers that are still waiting on the line after the last sample.
  await clock.advance(10_000);
  return times;
}

test('text comes within a second, the voice after about three', async () => {
  const { partial, final, audio } = await timesOf(recording.sound.samples);
  assert.ok(partial[0]! - recording.startMs < 1000);
  assert.ok(final.at(-1)! - recording.endMs < 1100);
  assert.ok(Math.abs(audio[0]! - recording.startMs - 3000) < 200);
});

test('bursts bring a second of sound at once, three times a second', async () => {
  const { audio } = await timesOf(recording.sound.samples, 'bursts');
  // Counted from the first piece of sound, as that one comes at no round time. Rounding brings
  // thirds of a second to 333 and 667.
  const bursts = Map.groupBy(audio, (time) => Math.round(time - audio[0]!));
  assert.deepEqual([...bursts.keys()], [0, 333, 667]);
  assert.equal(bursts.get(0)?.length, 10);
});

/**
 * `level` is the peak, so the RMS is about 0.7 of it: 141 for 200, and 2121 for 3000.
 */
const tone = (ms: number, level: number) => Array.from({ length: ms * 16 }, (_, index) => level * Math.sin(index / 10));
const sounds = [
  ['a quiet room', tone(3000, 200), 0],
  ['a click', tone(30, 20000), 0],
  ['two words with a short pause', [...tone(300, 3000), ...tone(700, 0), ...tone(300, 3000)], 1],
  ['two words with a long pause', [...tone(300, 3000), ...tone(900, 0), ...tone(300, 3000)], 2],
  ['25 seconds without a pause', tone(25_000, 3000), 3],
] as const;
for (const [what, samples, utterances] of sounds)
  test(`finds ${utterances} utterances in ${what}`, async () => {
    const { final } = await timesOf(Int16Array.from([...samples, ...tone(1000, 0)]));
    // Halved, since the shared writer notes source and translation.
    assert.equal(final.length / 2, utterances);
  });
