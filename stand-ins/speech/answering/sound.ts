// Fitting a recorded sentence to what a client asked for: its sample rate, its tempo, a part of it.
import { clamp } from '../../../desktop/src/shared/values.ts';
import type { Sound } from '../../wav.ts';

/** Cubic interpolation: good enough for raising the rate of speech. */
export function atRate(sound: Sound, sampleRate: number): Sound {
  if (sound.sampleRate === sampleRate) return sound;
  const step = sound.sampleRate / sampleRate;
  const samples = new Int16Array(Math.round(sound.samples.length / step));
  const input = new Int16Array(sound.samples.length + 3);
  input.set(sound.samples, 1);
  for (let index = 0; index < samples.length; index++) {
    const at = Math.floor(index * step);
    const t = index * step - at;
    const [a, b, c, d] = [input[at]!, input[at + 1]!, input[at + 2]!, input[at + 3]!];
    const curve = c - a + t * (2 * a - 5 * b + 4 * c - d + t * (3 * (b - c) + d - a));
    samples[index] = clamp(b + 0.5 * t * curve, -32768, 32767);
  }
  return { sampleRate, samples };
}

/** The one of the positions `from` to `to`, in steps, for which `cost` is lowest. */
function cheapest(from: number, to: number, step: number, cost: (position: number) => number): number {
  let [best, lowest] = [from, Infinity];
  for (let position = from; position <= to; position += step) {
    const found = cost(position);
    if (found < lowest) [best, lowest] = [position, found];
  }
  return best;
}

function difference(samples: Int16Array, first: number, second: number, length: number): number {
  let sum = 0;
  for (let index = 0; index < length; index += 4) sum += Math.abs(samples[first + index]! - samples[second + index]!);
  return sum;
}

/** Faster or slower at the same pitch: each 20 ms fades into the place near its due time that sounds most like it. */
export function atTempo(sound: Sound, tempo: number): Sound {
  if (tempo === 1) return sound;
  const hop = Math.round(sound.sampleRate / 50);
  const samples = new Int16Array(Math.round(sound.samples.length / tempo));
  const input = new Int16Array(sound.samples.length + 3 * hop);
  input.set(sound.samples);
  let from = 0;
  for (let written = 0; written < samples.length; written += hop) {
    const due = Math.round(written * tempo);
    const to = cheapest(Math.max(0, due - (hop >> 1)), due + (hop >> 1), 1, (at) => difference(input, from, at, hop));
    for (let index = 0; index < Math.min(hop, samples.length - written); index++)
      samples[written + index] = (input[from + index]! * (hop - index) + input[to + index]! * index) / hop;
    from = to + hop;
  }
  return { sampleRate: sound.sampleRate, samples };
}

/** The quietest place near a share of the whole: where one word most likely ends and the next begins. */
function pauseNear({ samples, sampleRate }: Sound, share: number): number {
  const near = Math.round(share * samples.length);
  if (share === 0 || share === 1) return near;
  const samplesIn = (ms: number) => Math.round((ms * sampleRate) / 1000);
  const level = (at: number) =>
    samples.subarray(Math.max(0, at - samplesIn(40)), at + samplesIn(40)).reduce((sum, one) => sum + Math.abs(one), 0);
  const reach = Math.min(samplesIn(400), near >> 1, (samples.length - near) >> 1);
  return cheapest(near - reach, near + reach, samplesIn(10), level);
}

/** Shares of the whole, from 0 to 1. */
export function partOf(sound: Sound, fromShare: number, toShare: number): Sound {
  return { ...sound, samples: sound.samples.subarray(pauseNear(sound, fromShare), pauseNear(sound, toShare)) };
}
