// What every side is told.
import { clamp } from '../../../../desktop/src/shared/values.ts';
import {
  mandarinSentences,
  mandarinSpeech,
  type RecordedSentence,
} from '../../../../tests/fixtures/speech/mandarin.ts';

/** Not the default one, which a service may speak in whatever it was asked for. */
export const CHOSEN_VOICE = 'Ethan';

const SAMPLES_PER_MS = 16;
/** Of each of the song's tones: the voice is 13 dB louder than all of them. */
const TONE_PEAK = 1200;
const CHORDS = [262, 196, 220, 175] as const;
const BEAT_MS = 500;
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

/** Two minutes of silence between three sentences and four short ones. The last pause leaves time for their answers. */
export const conversationSpeech = mandarinSpeech([
  fromItsFirstSample(shortSentence),
  nextSentence,
  ...longerOnes,
  pause(120_000),
  ...[shortSentence, nextSentence, shortSentence, nextSentence],
  pause(10_000),
]);
export const spokenSentences = conversationSpeech.spans.filter(({ text }) => text);
export const silence = conversationSpeech.spans.find(({ text }) => !text)!;
export const shortSentences = spokenSentences.filter(({ startMs }) => startMs > silence.startMs);

export const shortSpeech = mandarinSpeech([shortSentence]);

/** Plucked triads. */
function songAt(sample: number): number {
  const beat = sample / SAMPLES_PER_MS / BEAT_MS;
  const root = CHORDS[Math.floor(beat) % CHORDS.length]!;
  const tones = [1, 1.26, 1.5, 2].map((interval) => Math.sin((2 * Math.PI * root * interval * sample) / 16_000));
  return TONE_PEAK * Math.exp(-1.2 * (beat % 1)) * tones.reduce((sum, tone) => sum + tone);
}

const withSong = (speech: ReturnType<typeof mandarinSpeech>) => ({
  ...speech,
  samples: speech.samples.map((sample, at) => clamp(sample + songAt(at), -32_768, 32_767)),
});

export const speechOverMusic = withSong(mandarinSpeech([...mandarinSentences, ...mandarinSentences]));
