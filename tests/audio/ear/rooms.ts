// The Mandarin test sentences as a microphone hears them: after a quiet lead, in a room with one kind of noise.
import { floatToPcm16, pcm16ToFloat } from '../../../desktop/ui/audio/pcm16.ts';
import { mix, noise, tone, type Signal } from '../../../desktop/ui/audio/testing/signals.ts';
import { mandarinSpeech } from '../../fixtures/speech/mandarin.ts';

const SAMPLE_RATE = 16_000;
/** Time for the detector to learn the room. */
const LEAD_MS = 2500;

/** Rushing air, most of it low, over the hum of a motor. */
function fan(levelDb: number): Signal {
  const air = noise(levelDb + 9);
  let low = 0;
  return mix(() => (low += 0.2 * (air(0) - low)), tone(100, levelDb - 12));
}

/** Plucked triads, a new one every half second. */
function music(levelDb: number): Signal {
  const chords = [261.6, 196, 220, 174.6].map((root) =>
    mix(...[1, 1.26, 1.5, 2, 3].map((interval) => tone(root * interval, levelDb - 3))),
  );
  const beat = SAMPLE_RATE / 2;
  return (sample) =>
    chords[Math.floor(sample / beat) % chords.length]!(sample) * Math.exp((-1.2 * (sample % beat)) / beat);
}

export const disturbances = { fan, music, tone: (levelDb: number) => tone(1000, levelDb) };

export function speechInRoom(disturbance: Signal = () => 0) {
  const speech = mandarinSpeech();
  const voice = pcm16ToFloat(speech.samples);
  const lead = (LEAD_MS * SAMPLE_RATE) / 1000;
  const heard = mix((sample) => voice[sample - lead] ?? 0, noise(-66), disturbance);
  return {
    sampleRate: SAMPLE_RATE,
    samples: floatToPcm16(Float32Array.from({ length: lead + voice.length }, (_, sample) => heard(sample))),
    spans: speech.spans.map(({ startMs, endMs }) => ({ startMs: LEAD_MS + startMs, endMs: LEAD_MS + endMs })),
  };
}

/** Ten seconds of a seller who was talking already when the microphone opened. */
export function talkInRoom(room: Signal, { fromMs = 0, pauseMs = 300, gainDb = 0 } = {}) {
  const pause = new Float32Array((pauseMs * SAMPLE_RATE) / 1000);
  const { samples, spans } = mandarinSpeech();
  const talk = spans.flatMap(({ startMs, endMs }) => [
    ...pcm16ToFloat(samples).subarray((startMs * SAMPLE_RATE) / 1000, (endMs * SAMPLE_RATE) / 1000),
    ...pause,
  ]);
  const from = (fromMs * SAMPLE_RATE) / 1000;
  const heard = mix((sample) => 10 ** (gainDb / 20) * talk[(from + sample) % talk.length]!, room);
  return {
    sampleRate: SAMPLE_RATE,
    samples: floatToPcm16(Float32Array.from({ length: 10 * SAMPLE_RATE }, (_, sample) => heard(sample))),
  };
}
