// A page that listens to the microphone and draws level, state and speech bursts as they happen.
import type { SpeechDecision } from '../../../desktop/ui/audio/speech-activity/speech-activity-detector.ts';
import { CHUNK_MS, Ear } from './ear.ts';

const CHUNK_WIDTH = 6;
const COLOURS: Partial<Record<SpeechDecision['reason'], string>> = {
  candidate: '#f0a020',
  speech_confirmed: '#0a9a78',
  speech: '#0a9a78',
  hangover: '#8fd3c3',
};

const canvas = Object.assign(document.createElement('canvas'), { width: 1200, height: 420 });
const caption = document.createElement('pre');
document.body.append(canvas, caption);

const levels: number[] = [];
const context = new AudioContext({ latencyHint: 'interactive' });
const ear = new Ear(context.sampleRate);
let busyMs = 0;

function draw(decision: SpeechDecision): void {
  const pen = canvas.getContext('2d')!;
  const x = (levels.length * CHUNK_WIDTH) % canvas.width;
  const heightOf = (levelDb: number) => (-levelDb / 90) * canvas.height;
  pen.clearRect(x, 0, 4 * CHUNK_WIDTH, canvas.height);
  pen.fillStyle = COLOURS[decision.reason] ?? '#b8c0c8';
  pen.fillRect(x, heightOf(decision.rmsDb), CHUNK_WIDTH - 1, canvas.height);
  pen.fillStyle = '#c03030';
  if (decision.calibrated) pen.fillRect(x, heightOf(decision.enterThresholdDb), CHUNK_WIDTH, 1);
  const bursts = ear.bursts.map(({ startMs, endMs }) => `speech from ${startMs} to ${endMs} ms`);
  caption.textContent = [`${decision.reason}, ${decision.rmsDb.toFixed()} dBFS`, ...bursts].join('\n');
}

export async function listen(): Promise<void> {
  const audio = { autoGainControl: false, echoCancellation: false, noiseSuppression: false };
  const microphone = context.createMediaStreamSource(await navigator.mediaDevices.getUserMedia({ audio }));
  const callback = context.createScriptProcessor(1024, 2, 1);
  callback.onaudioprocess = ({ inputBuffer }) => {
    const startedAt = performance.now();
    const decisions = ear.hear([inputBuffer.getChannelData(0), inputBuffer.getChannelData(1)]);
    busyMs += performance.now() - startedAt;
    for (const decision of decisions) {
      draw(decision);
      levels.push(decision.rmsDb);
    }
  };
  microphone.connect(callback).connect(context.destination);
  await context.resume();
}

/** Times count from the first chunk that holds any sound, which is where the recording began. */
export function heard() {
  const beganMs = levels.findIndex((levelDb) => levelDb > -100) * CHUNK_MS;
  const bursts = ear.bursts.map(({ startMs, endMs }) => ({ startMs: startMs - beganMs, endMs: endMs - beganMs }));
  return { bursts, shareOfCore: busyMs / ear.heardMs };
}
