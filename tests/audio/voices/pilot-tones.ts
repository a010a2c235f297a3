// Marks each sentence with an unbroken tone above its speech. A recording then tells, 10 ms by 10 ms, which sentence
// was playing, and tells a hole in the playback from a pause of the speaker.
import { atRate } from '../../../stand-ins/speech/answering/sound.ts';
import type { Sound } from '../../../stand-ins/wav.ts';

const WINDOW_MS = 10;
const AMPLITUDE = 3000;
const pilotHz = (sentence: number) => 8400 + 400 * sentence;

export function withPilot(sound: Sound, sentence: number): Sound {
  const { samples, sampleRate } = atRate(sound, 24_000);
  const step = (2 * Math.PI * pilotHz(sentence)) / sampleRate;
  return { sampleRate, samples: samples.map((sample, index) => sample / 2 + AMPLITUDE * Math.sin(step * index)) };
}

/** Measures how loud a tone is in one window. Its waves are computed once, because a recording has thousands of windows. */
function toneMeter(hz: number, size: number, sampleRate: number): (window: Int16Array) => number {
  const step = (2 * Math.PI * hz) / sampleRate;
  const sine = Float64Array.from({ length: size }, (_, index) => Math.sin(step * index));
  const cosine = Float64Array.from({ length: size }, (_, index) => Math.cos(step * index));
  return (window) => {
    let [alongSine, alongCosine] = [0, 0];
    for (let index = 0; index < size; index++) {
      alongSine += window[index]! * sine[index]!;
      alongCosine += window[index]! * cosine[index]!;
    }
    return (2 * Math.hypot(alongSine, alongCosine)) / size;
  };
}

export interface HeardSentence {
  readonly sentence: number;
  readonly startMs: number;
  endMs: number;
  soundingMs: number;
  largestGapMs: number;
}

/** In the order of the recording. A sentence that comes back after another one is listed again. */
export function heardSentences({ samples, sampleRate }: Sound, sentenceCount: number): HeardSentence[] {
  const size = (sampleRate * WINDOW_MS) / 1000;
  const meters = Array.from({ length: sentenceCount }, (_, sentence) => toneMeter(pilotHz(sentence), size, sampleRate));
  const heard: HeardSentence[] = [];
  for (let start = 0; start + size <= samples.length; start += size) {
    const window = samples.subarray(start, start + size);
    const amplitudes = meters.map((amplitude) => amplitude(window));
    const loudest = Math.max(...amplitudes);
    if (loudest < AMPLITUDE / 3) continue;
    const sentence = amplitudes.indexOf(loudest);
    const atMs = (start / size) * WINDOW_MS;
    if (heard.at(-1)?.sentence !== sentence) {
      heard.push({ sentence, startMs: atMs, endMs: atMs, soundingMs: 0, largestGapMs: 0 });
    }
    const current = heard.at(-1)!;
    current.largestGapMs = Math.max(current.largestGapMs, atMs - current.endMs);
    current.soundingMs += WINDOW_MS;
    current.endMs = atMs + WINDOW_MS;
  }
  return heard;
}
