// Tells speech from music while nobody knows yet how loud the seller is: who speaks pauses every few seconds, and a
// song does not.
import type { JudgedChunk } from '../../audio/upload/sound-levels.ts';

const LONGEST_SPEECH_CHUNKS = 80;
const PAUSE_CHUNKS = 3;
/** Speech is so much louder than its pauses, also over music. */
const PAUSE_DEPTH = 3;
/** How quickly a loud sound is forgotten, from one chunk to the next. */
const PEAK_DECAY = 0.98;

export class SpeechRhythm {
  #peak = 0;
  #quietChunks = 0;
  #sinceLastPause: JudgedChunk[] = [];

  /** Nobody speaks for so long, so it is music. */
  get isMusic(): boolean {
    return this.#sinceLastPause.length > LONGEST_SPEECH_CHUNKS;
  }

  /** Takes each chunk in order. At every pause it returns the speech before that. */
  take(chunk: JudgedChunk): readonly JudgedChunk[] {
    this.#peak = Math.max(chunk.level, PEAK_DECAY * this.#peak);
    const isQuiet = chunk.audioClass === 'suppressed_silence' || chunk.level < this.#peak / PAUSE_DEPTH;
    this.#quietChunks = isQuiet ? this.#quietChunks + 1 : 0;
    const sound = this.#sinceLastPause;
    if (!isQuiet && sound.length <= LONGEST_SPEECH_CHUNKS) sound.push(chunk);
    if (this.#quietChunks < PAUSE_CHUNKS) return [];
    this.#sinceLastPause = [];
    return sound.length > LONGEST_SPEECH_CHUNKS ? [] : sound;
  }
}
