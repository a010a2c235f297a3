// Plays a short tone on an output. On a virtual cable it also listens whether the tone comes out of the other end.
import { runEvery } from '../../dom/lifetime.ts';
import { cableInputOf } from './device-choice.ts';
import { listDevices } from './list-devices.ts';
import { listenToStream } from './listen-to-stream.ts';
import { playOnOutput } from './play-on-output.ts';

/** "played": the output has no other end on which to listen. */
export type ToneOutcome = 'heard' | 'silent' | 'played';

const TONE_HZ = 880;
const TONE_SECONDS = 1.2;
const FADE_SECONDS = 0.02;
const HEARD_ABOVE_DB = -55;

function makeTone({ sampleRate }: AudioContext): AudioBuffer {
  const tone = new AudioBuffer({ sampleRate, length: Math.round(TONE_SECONDS * sampleRate) });
  const samples = tone.getChannelData(0);
  for (let index = 0; index < samples.length; index++) {
    const time = index / sampleRate;
    const fade = Math.min(1, time / FADE_SECONDS, (TONE_SECONDS - time) / FADE_SECONDS);
    samples[index] = 0.2 * fade * Math.sin(2 * Math.PI * TONE_HZ * time);
  }
  return tone;
}

async function listenForTone(inputId: string, signal: AbortSignal, onHeard: () => void): Promise<void> {
  // The browser's filters would remove exactly this: a steady tone that the page plays itself.
  const unfiltered = { echoCancellation: false, noiseSuppression: false, autoGainControl: false };
  const stream = await navigator.mediaDevices.getUserMedia({ audio: { deviceId: { exact: inputId }, ...unfiltered } });
  const analyser = listenToStream(stream, signal);
  const spectrum = new Float32Array(analyser.frequencyBinCount);
  const bin = Math.round((TONE_HZ * analyser.fftSize) / analyser.context.sampleRate);
  function look(): void {
    analyser.getFloatFrequencyData(spectrum);
    if (spectrum[bin]! > HEARD_ABOVE_DB) onHeard();
  }
  runEvery(50, look, { signal });
}

export async function runLoopbackToneTest(outputId: string, signal: AbortSignal): Promise<ToneOutcome> {
  const inputId = cableInputOf(await listDevices(), outputId);
  const listening = new AbortController();
  let outcome: ToneOutcome = inputId ? 'silent' : 'played';
  try {
    if (inputId) await listenForTone(inputId, listening.signal, () => (outcome = 'heard'));
    await playOnOutput(outputId, makeTone, { signal });
    return outcome;
  } finally {
    listening.abort();
  }
}
