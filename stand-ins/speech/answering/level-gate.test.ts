/*
 * Feeds whole sounds to the level gate in one call and checks how many utterances end and how much
 * noise was last reported. No clock is needed, since the gate counts time by the audio.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { disturbances, talkInRoom } from '../../../tests/audio/ear/rooms.ts';
import { mandarinSentences } from '../../../tests/fixtures/speech/mandarin.ts';
import { pcmBytes } from '../../wav.ts';
import { createLevelGate } from './level-gate.ts';

const quiet = (ms: number) => Array<number>(ms * 16).fill(0);
const { sound, startMs, endMs } = mandarinSentences[0]!;
const sentence = [...sound.samples.subarray(startMs * 16, endMs * 16)];
/**
 * Pauses of 100 ms are far below the 800 ms of `silenceMs`, so only `longestMs` can divide this
 * talk.
 */
const fluent = talkInRoom(() => 0, { pauseMs: 100 }).samples;
const song = talkInRoom(disturbances.music(-20), { gainDb: -Infinity }).samples;
const overSong = talkInRoom(disturbances.music(-30)).samples;

/**
 * The last two columns are the utterances and the milliseconds of noise expected. The click fills
 * two loud frames, fewer than the five that the gate needs to judge speech.
 */
const sounds = [
  ['a quiet room', Array.from({ length: 48_000 }, (_, at) => 200 * Math.sin(at / 10)), 0, 0],
  ['a click', Array<number>(480).fill(20_000), 0, 20],
  ['a song', song, 0, 10_000],
  ['two sentences with a short pause', [...sentence, ...quiet(700), ...sentence], 1, 0],
  ['two sentences with a long pause', [...sentence, ...quiet(900), ...sentence], 2, 0],
  ['20 seconds without a pause', [...fluent, ...fluent], 2, 0],
  ['a sentence with a song behind it', [...sentence, ...song], 1, 8500],
  ['speech over a song', overSong, 1, 0],
] as const;
for (const [what, samples, utterances, noiseMs] of sounds)
  test(`finds ${utterances} utterances in ${what}`, () => {
    const ends: number[] = [];
    let noise = 0;
    // The gate passes a running count, so the latest value replaces the one before. Its return to
    // 0 is not reported.
    const isNoise = (ms: number) => void (noise = ms);
    const gate = createLevelGate({ silenceMs: 800, longestMs: 12_000, isNoise }, () => ({
      lasted() {},
      ended: (ms) => void ends.push(ms),
    }));
    // The added second of quiet exceeds `silenceMs`, so an open utterance ends without a `flush`.
    gate.hear(pcmBytes(Int16Array.from([...samples, ...quiet(1000)])));
    assert.equal(ends.length, utterances);
    assert.ok(Math.abs(noise - noiseMs) <= 500, `${noise} ms of noise`);
  });
