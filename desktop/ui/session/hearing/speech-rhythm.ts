// Tells speech from music while nobody knows yet how loud the seller is: who speaks pauses every few seconds, and a
// song does not.
import type { Entry } from '../../audio/upload/audio-queue.ts';

const LONGEST_SPEECH_CHUNKS = 80;
const SHORTEST_SPEECH_CHUNKS = 6;
const PAUSE_CHUNKS = 3;
/** Speech is so much louder than its pauses, also over music. */
const PAUSE_DEPTH = 2.3;
/** How quickly a loud sound is forgotten, from one chunk to the next. */
const PEAK_DECAY = 0.98;

export class SpeechRhythm<Chunk extends Readonly<Entry>> {
  #peak = 0;
  #quietChunks = 0;
  #sinceLastPause: Chunk[] = [];

  /** Nobody speaks for so long, so it is music. */
  get isMusic(): boolean {
    return this.#sinceLastPause.length > LONGEST_SPEECH_CHUNKS;
  }

  /** What may still go on. */
  get latestSpeech(): readonly Chunk[] {
    return this.isMusic ? [] : this.#sinceLastPause;
  }

  /** Takes each chunk in order. At every pause it returns the speech before that. */
  take(chunk: Chunk): readonly Chunk[] {
    this.#peak = Math.max(chunk.level, PEAK_DECAY * this.#peak);
    const isQuiet = chunk.audioClass === 'suppressed_silence' || chunk.level < this.#peak / PAUSE_DEPTH;
    this.#quietChunks = isQuiet ? this.#quietChunks + 1 : 0;
    if (!isQuiet && !this.isMusic) this.#sinceLastPause.push(chunk);
    if (this.#quietChunks < PAUSE_CHUNKS) return [];
    const speech = this.latestSpeech;
    this.#sinceLastPause = [];
    return speech;
  }
}

export function speechByRhythm(heard: readonly Entry[]): readonly Entry[] {
  const levels = heard.map(({ level }) => level).toSorted((a, b) => a - b);
  // A fan, too, is heard before our detector knows the room. But it is never much louder than in the pauses.
  if (!(levels.at(-SHORTEST_SPEECH_CHUNKS)! > PAUSE_DEPTH * levels[levels.length >> 2]!)) return [];
  const rhythm = new SpeechRhythm<Entry>();
  return [...heard.flatMap((chunk) => rhythm.take(chunk)), ...rhythm.latestSpeech];
}
