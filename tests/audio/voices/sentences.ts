// What the stand-ins say in a recording: the first sentences of the sale, plain or marked with pilot tones.
import { partOf } from '../../../stand-ins/speech/answering/sound.ts';
import { saleScript, type Sentence } from '../../../stand-ins/speech/script.ts';
import { withPilot } from './pilot-tones.ts';

export const saleSentences = (count: number) => saleScript().sentences.slice(0, count);

/** `share` is how much of each sentence's speech is kept. */
export function markedSentences(count: number, share = 1): Sentence[] {
  return saleSentences(count).map((sentence, index) => ({
    ...sentence,
    sound: withPilot(partOf(sentence.sound, 0, share), index),
  }));
}
