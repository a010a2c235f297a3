// What every side is told.
import {
  mandarinSentences,
  mandarinSpeech,
  type RecordedSentence,
} from '../../../../tests/fixtures/speech/mandarin.ts';

const SAMPLES_PER_MS = 16;
type Recordings = readonly [RecordedSentence, RecordedSentence, ...RecordedSentence[]];
const [shortSentence, nextSentence, ...longerOnes] = mandarinSentences as unknown as Recordings;

function pause(ms: number): RecordedSentence {
  const sound = { sampleRate: 16000, samples: new Int16Array(ms * SAMPLES_PER_MS) };
  return { text: '', path: '', startMs: 0, endMs: ms, sound };
}

function fromItsFirstSample(sentence: RecordedSentence): RecordedSentence {
  const { startMs, endMs, sound } = sentence;
  const samples = sound.samples.subarray(startMs * SAMPLES_PER_MS);
  return { ...sentence, startMs: 0, endMs: endMs - startMs, sound: { ...sound, samples } };
}

/**
 * Two minutes of silence between three sentences and twelve short ones, which fill most of a minute. The last pause leaves
 * time for their answers.
 */
export const conversationSpeech = mandarinSpeech([
  fromItsFirstSample(shortSentence),
  nextSentence,
  ...longerOnes,
  pause(120_000),
  ...Array<readonly RecordedSentence[]>(6).fill([shortSentence, nextSentence]).flat(),
  pause(10_000),
]);
export const spokenSentences = conversationSpeech.spans.filter(({ text }) => text);
export const silence = conversationSpeech.spans.find(({ text }) => !text)!;
export const shortSentences = spokenSentences.filter(({ startMs }) => startMs > silence.startMs);

export const shortSpeech = mandarinSpeech([shortSentence]);
