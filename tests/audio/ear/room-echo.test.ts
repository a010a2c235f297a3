/*
 * Measures how soon a RoomEchoSearch finds the voice in what a microphone hears, and checks that
 * it finds nothing when the voice is not in the room. The helpers build signals, functions from a
 * sample index to a level, out of the sale script and the Mandarin speech. foundAfterMs mixes them
 * with faint noise, feeds the mix to the search chunk by chunk, and returns a time that each table
 * of cases compares with its limits.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { PcmChunker } from '../../../desktop/ui/audio/microphone/pcm-chunker.ts';
import { RoomEchoSearch } from '../../../desktop/ui/audio/microphone/room-echo.ts';
import { floatToPcm16, pcm16ToFloat } from '../../../desktop/ui/audio/pcm16.ts';
import { mix, noise, type Signal } from '../../../desktop/ui/audio/testing/signals.ts';
import { atRate } from '../../../stand-ins/speech/answering/sound.ts';
import { saleScript } from '../../../stand-ins/speech/script.ts';
import { mandarinSpeech } from '../../fixtures/speech/mandarin.ts';
import { disturbances } from './rooms.ts';

const SAMPLES_PER_MS = 16;

const played = saleScript().sentences.map(({ sound }) => atRate(sound, 16_000).samples);
const voice = pcm16ToFloat(Int16Array.from(played.flatMap((samples) => [...samples])));
const speech = pcm16ToFloat(mandarinSpeech().samples);

const seller: Signal = (sample) => speech[sample % speech.length]!;
/** The voice, as loudspeakers and a wall return it. */
function echo(delayMs: number, levelDb: number): Signal {
  // Decibels become a factor of amplitude: -18 dB gives about 0.126, and -30 dB about 0.032.
  const gain = 10 ** (levelDb / 20);
  // Before the delay has passed the index is negative, so the lookup yields undefined and counts
  // as silence.
  const late = (sample: number, ms: number) => voice[sample - ms * SAMPLES_PER_MS] ?? 0;
  return (sample) =>
    gain * (late(sample, delayMs) - 0.6 * late(sample, delayMs + 7) + 0.4 * late(sample, delayMs + 23));
}

/** The voice, as a phone's small loudspeaker returns it: nearly without what lies below 500 Hz. */
function phone(delayMs: number, levelDb: number): Signal {
  // Each of the three stages subtracts a running average from its input, which takes away the low
  // sounds. The average is carried from sample to sample, so the signal must be read once per
  // sample and in order.
  let treble = echo(delayMs, levelDb);
  for (let stage = 0; stage < 3; stage++) {
    // Without this copy the new function would call itself, since treble is reassigned to it.
    const input = treble;
    let bass = 0;
    treble = (sample) => {
      const sound = input(sample);
      bass += 0.18 * (sound - bass);
      return sound - bass;
    };
  }
  return treble;
}

/** How long the voice plays until it is found. */
function foundAfterMs(search: RoomEchoSearch, ...heard: Signal[]): number {
  const hear = mix(noise(-62), ...heard);
  const chunks = new PcmChunker().push(floatToPcm16(Float32Array.from(voice, (_, sample) => hear(sample))));
  let nowMs = 0;
  // A provider sends each sentence at once.
  for (const samples of played) search.rememberPlayback(samples, 0);
  // Chunk 0 gives 100 ms and chunk 14 gives 1500 ms. When no chunk matches, findIndex returns -1,
  // the product is 0, and the result becomes Infinity.
  return 100 * (1 + chunks.findIndex((chunk) => search.hearsPlayback(chunk, (nowMs += 100)))) || Infinity;
}

const rooms = [
  ['loudspeakers', [echo(80, -18)], 1500],
  ['quiet loudspeakers that sound late', [echo(600, -30)], 3000],
  ['loudspeakers, music, and a seller who seldom pauses', [echo(80, -18), disturbances.music(-40), seller], 20_000],
  ['a seller who talks over the voice', [seller], Infinity],
  ['the same with loud music', [seller, disturbances.music(-25)], Infinity],
] as const;
for (const [room, signals, limitMs] of rooms)
  test(`${limitMs === Infinity ? 'no voice is found' : 'the voice is found'} with ${room}`, () => {
    const foundMs = foundAfterMs(new RoomEchoSearch(), ...signals);
    assert.ok(limitMs === Infinity ? foundMs === Infinity : foundMs <= limitMs, `found after ${foundMs} ms`);
  });

const helper: Signal = (sample) => seller(sample + 50_000);
const streams = [
  ['a phone returns it while the seller and a helper talk', [phone(8300, -12), seller, helper], 8000, 8000, 20_000],
  ['it is searched for from the first second on', [echo(8300, -12), seller], 1000, 19_000, 90_000],
  ['the phone is silent', [seller, disturbances.music(-25)], 1000, 19_000, Infinity],
] as const;
for (const [title, signals, firstDelayMs, lastDelayMs, limitMs] of streams)
  test(`the voice of seconds ago is ${limitMs === Infinity ? 'not ' : ''}found when ${title}`, () => {
    const foundMs = foundAfterMs(new RoomEchoSearch(firstDelayMs, lastDelayMs), ...signals);
    assert.ok(limitMs === Infinity ? foundMs === Infinity : foundMs <= limitMs, `found after ${foundMs} ms`);
  });
