// What every side is told.
import {
  mandarinSentences,
  mandarinSpeech,
  type RecordedSentence,
} from '../../../../tests/fixtures/speech/mandarin.ts';

const SAMPLES_PER_MS = 16;
const [shortSentence, ...longerOnes] = mandarinSentences as [RecordedSentence, ...RecordedSentence[]];

function pause(ms: number): RecordedSentence {
  const sound = { sampleRate: 16000, samples: new Int16Array(ms * SAMPLES_PER_MS) };
  return { text: '', path: '', startMs: 0, endMs: ms, sound };
}

function fromItsFirstSample(sentence: RecordedSentence): RecordedSentence {
  const { startMs, endMs, sound } = sentence;
  const samples = sound.samples.subarray(startMs * SAMPLES_PER_MS);
  return { ...sentence, startMs: 0, endMs: endMs - startMs, sound: { ...sound, samples } };
}

/** Two minutes of silence between three sentences and one more, which is short. The last pause leaves time for its answer. */
export const conversationSpeech = mandarinSpeech([
  fromItsFirstSample(shortSentence),
  ...longerOnes,
  pause(120_000),
  shortSentence,
  pause(10_000),
]);
export const spokenSentences = conversationSpeech.spans.filter(({ text }) => text);
export const silence = conversationSpeech.spans.find(({ text }) => !text)!;

export const shortSpeech = mandarinSpeech([shortSentence]);
