// Sentences that can be recognised in every form: as the seller's sound, as texts, and as the translated voice.
import { rootMeanSquare } from '../../audio/microphone/chunk-health.ts';
import { pcm16ToFloat } from '../../audio/pcm16.ts';
import { chunksOf, mix, noise, vowel } from '../../audio/testing/signals.ts';

/**
 * The seller's sound carries the sentence's number as a constant offset, in this many steps. More than are said in the two
 * minutes that a long outage keeps: the provider would take an old sentence for a new one.
 */
const OFFSETS = 64;
const OFFSET_STEP = 12;

export const sourceOf = (sentence: number) => `第${sentence}件商品今天特价。`;
export const translationOf = (sentence: number) => `Item ${sentence} is on sale.`;
/** The rows of the live history. */
export const rowsOf = (...sentences: number[]) => sentences.map((n) => [sourceOf(n), translationOf(n)]);
type Row = readonly [source: string, translation: string];

/** What is said without a pause shares one text. */
export const apart = (text: string) => text.split(/(?<=。)|(?<=\.) /);
/** The rows as if each sentence had its own. */
export function sentencesOf(rows: Iterable<Row>): Row[] {
  return [...rows].flatMap(([source, translation]) => {
    const sources = apart(source);
    return apart(translation).map((text, index): Row => [sources[index] ?? '', text]);
  });
}
export const numberIn = (text: string) => Number(/\d+/.exec(text)?.[0]);

/** Every sample of a sentence's translated voice has this value. */
export const voiceLevelOf = (sentence: number) => 2000 + 4 * sentence;
export const sentenceOfVoice = (level: number) => Math.round((level - 2000) / 4);

export const ROOM = chunksOf(noise(-62), 20).map((chunk) => pcm16ToFloat(chunk));
/** Our detector takes it for speech without end, and the provider does not. */
export const MUSIC = chunksOf(vowel(-36), 20).map((chunk) => pcm16ToFloat(chunk));

const SPEECH = Array.from({ length: OFFSETS }, (_, offset) =>
  pcm16ToFloat(
    chunksOf(
      mix(vowel(-18), () => (offset * OFFSET_STEP) / 32_768),
      1,
    )[0]!,
  ),
);

export const speechOf = (sentence: number) => SPEECH[sentence % OFFSETS]!;

/** No music sounds in it. */
export const isQuietRoom = (chunk: Int16Array) => rootMeanSquare(chunk) < 100;

/** Which of the sentences up to `latest` a chunk is of; null for a chunk without speech. */
export function sentenceHeardIn(chunk: Int16Array, latest: number): number | null {
  if (rootMeanSquare(chunk) < 2000) return null;
  const offset = Math.round(chunk.reduce((sum, sample) => sum + sample, 0) / chunk.length / OFFSET_STEP);
  return latest - ((latest - offset + OFFSETS) % OFFSETS);
}
