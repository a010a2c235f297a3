// Tells speech from music while nobody knows yet how loud the seller is: who speaks pauses every few seconds, and a
// song does not.
import type { Entry } from '../../audio/upload/audio-queue.ts';

const LONGEST_SPEECH_CHUNKS = 80;
const PAUSE_CHUNKS = 3;
/** Speech is so much louder than its pauses, also over music. */
const PAUSE_DEPTH = 2.3;
/** Any speech that can be heard over a steady noise is for so long so much louder. A note of a song fades sooner. */
const WORD_CHUNKS = 4;
const SOUND_DEPTH = 1.5;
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
  const [, , pause = Infinity] = heard.map(({ level }) => level).toSorted((a, b) => a - b);
  const isLoud = ({ level }: Entry) => level > SOUND_DEPTH * pause;
  // Until our detector knows the room, it takes a fan or a song for speech, too.
  const speaks = heard.some((_, end) => end >= WORD_CHUNKS && heard.slice(end - WORD_CHUNKS, end).every(isLoud));
  if (!speaks) return [];
  const rhythm = new SpeechRhythm<Entry>();
  return [...heard.flatMap((chunk) => rhythm.take(chunk)), ...rhythm.latestSpeech];
}
