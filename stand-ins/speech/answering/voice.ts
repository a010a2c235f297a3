// Sending speech at a service's pace, and finding the speech for a text.
import { isOneOf } from '../../../desktop/src/shared/values.ts';
import { durationMs, pcmBytes, type Sound } from '../../wav.ts';
import type { Line } from '../line.ts';
import type { Script } from '../script.ts';
import type { Call } from '../server.ts';
import { atRate, atTempo, partOf } from './sound.ts';

const CHUNK_MS = 100;
/** Chunks sent together, and how many times faster than real time they follow each other. */
const paces = { steady: { chunks: 1, speed: 1.25 }, bursts: { chunks: 10, speed: 3 } };
const FIRST_AUDIO_MS = 500;
const SPOKEN_MS_PER_CHARACTER = 65;

/** One service's frames for the speech of one sentence. */
export interface Mouth {
  audio(pcm: Buffer): void;
  ended(): void;
}

export async function speak(
  line: Pick<Line, 'wait' | 'suffers'>,
  { samples, sampleRate }: Sound,
  say: Mouth['audio'],
): Promise<void> {
  const size = Math.round((sampleRate * CHUNK_MS) / 1000);
  const chunks = line.suffers('no-audio') ? 0 : Math.ceil(samples.length / size);
  for (let chunk = 0; chunk < chunks; chunk++) {
    const pace = line.suffers('bursts') ? paces.bursts : paces.steady;
    if (chunk > 0 && chunk % pace.chunks === 0) await line.wait((pace.chunks * CHUNK_MS) / pace.speed);
    say(pcmBytes(samples.subarray(chunk * size, (chunk + 1) * size)));
  }
}

/** A sentence of the script or a clause of one is spoken as recorded; any other text gets a filler about as long. */
export function soundOfText(script: Script, text: string): Sound {
  for (const { translation, sound } of script.sentences.concat(script.notice ?? [])) {
    const at = translation.indexOf(text);
    if (at < 0) continue;
    // With the space after it, a clause ends exactly where the next one begins.
    const part = partOf(sound, at / translation.length, Math.min(1, (at + text.length + 1) / translation.length));
    if (part.samples.length > 0) return part;
  }
  const { sampleRate, samples: filler } = script.otherText;
  const times = Math.max(1, Math.round((text.length * SPOKEN_MS_PER_CHARACTER) / durationMs(script.otherText)));
  const samples = new Int16Array(filler.length * times);
  for (let time = 0; time < times; time++) samples.set(filler, time * filler.length);
  return { sampleRate, samples };
}

export interface Delivery {
  readonly sampleRate: number;
  readonly tempo: number;
}

export function readDelivery(sampleRate: unknown, tempo: unknown): Delivery {
  if (!isOneOf(sampleRate, [8000, 16000, 24000, 48000])) throw new Error('Invalid parameter: sample_rate.');
  if (typeof tempo !== 'number' || !(tempo >= 0.5 && tempo <= 2)) throw new Error('Invalid parameter: speech_rate.');
  return { sampleRate, tempo };
}

/** What both voice services do with a text. */
export async function synthesize({ line, script }: Call, text: string, delivery: Delivery, mouth: Mouth) {
  const sound = atRate(atTempo(soundOfText(script, text.trim()), delivery.tempo), delivery.sampleRate);
  await line.wait(FIRST_AUDIO_MS);
  const { audio, ended } = line.suffers('out-of-order') ? endingEarly(mouth) : mouth;
  await speak(line, sound, audio);
  ended();
}

function endingEarly(mouth: Mouth): Mouth {
  let held: Buffer | undefined;
  return {
    audio(pcm) {
      if (held) mouth.audio(held);
      held = pcm;
    },
    ended() {
      mouth.ended();
      if (held) mouth.audio(held);
    },
  };
}
