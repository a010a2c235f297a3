// What a line does not get that is too slow for all the sound, and what no new connection gets. Whatever they miss, the
// audience gets whole sentences.
import { MICROPHONE_BYTES_PER_MS } from '../pcm16.ts';
import { isSilence, QUEUE_CAPACITY_BYTES, type AudioQueue } from './audio-queue.ts';
import type { SoundLevels } from './sound-levels.ts';

/** A line that is up and so far behind is too slow for all the audio. The viewers hear each sentence so much later. */
const FAR_BEHIND_BYTES = 3000 * MICROPHONE_BYTES_PER_MS;
/** Over music our detector hears no end of a sentence. */
const LONGEST_GAP_CHUNKS = 100;
/** A pause that is just long enough to end a sentence may be missed. */
const PAUSE_MARGIN_MS = 200;

/**
 * Call it before a new connection gets all that has waited. A provider may hear little faster than people speak, and
 * the next sentence would have to wait for each pause once more.
 */
export function shortenPauses(waiting: AudioQueue, levels: SoundLevels, longestMs: number): void {
  const longestChunks = longestMs / 100;
  let silentChunks = 0;
  for (let at = waiting.entries.length - 1; at >= 0; at--) {
    silentChunks = levels.isPause(waiting.entries[at]!) ? silentChunks + 1 : 0;
    if (silentChunks <= longestChunks) continue;
    // Only the middle goes: the next sentence may begin softly.
    waiting.remove(at + (longestChunks >> 1), 1);
    silentChunks--;
  }
}

/** Call it before each chunk that is added. A pause of `sentencePauseMs` ends a sentence, and stays. */
export function relieveSlowLine(waiting: AudioQueue, levels: SoundLevels, sentencePauseMs: number): void {
  if (waiting.bytes <= FAR_BEHIND_BYTES) return;
  const pauseChunks = Math.ceil((sentencePauseMs + PAUSE_MARGIN_MS) / 100);
  shortenLastPause(waiting, levels, pauseChunks);
  if (waiting.bytes < QUEUE_CAPACITY_BYTES) return;
  if (!shortenNoisyPause(waiting, levels, pauseChunks)) dropSentence(waiting);
}

function shortenLastPause(waiting: AudioQueue, levels: SoundLevels, pauseChunks: number): void {
  const pause = waiting.entries.slice(-pauseChunks - 1);
  // Only the middle goes: the next sentence may begin softly.
  if (pause.every((entry) => levels.isPause(entry))) waiting.remove(waiting.entries.length - (pause.length >> 1), 1);
}

/** In a room with a fan, the pauses are still long. They go before any sentence does. Returns false without any. */
function shortenNoisyPause(waiting: AudioQueue, levels: SoundLevels, pauseChunks: number): boolean {
  let silentChunks = 0;
  const excessAt = waiting.entries.findIndex((entry) => {
    silentChunks = isSilence(entry) && !levels.isVoice(entry) ? silentChunks + 1 : 0;
    return silentChunks > pauseChunks;
  });
  if (excessAt >= 0) waiting.remove(excessAt - ((pauseChunks + 1) >> 1), 1);
  return excessAt >= 0;
}

/** The audience misses one sentence, rather than some syllables of each. */
function dropSentence(waiting: AudioQueue): void {
  const { entries } = waiting;
  // The first one may have been sent in part.
  const pauseAt = entries.slice(0, LONGEST_GAP_CHUNKS).findIndex(isSilence);
  const start = entries.findIndex((entry, at) => at > pauseAt && !isSilence(entry));
  const length = entries.slice(start, start + LONGEST_GAP_CHUNKS).findIndex(isSilence);
  if (start >= 0) waiting.drop(start, length < 0 ? LONGEST_GAP_CHUNKS : length);
}
