// The level bar of the microphone before a session. It also notes that the microphone was heard.
import { rmsDbfs } from '../../audio/microphone/chunk-health.ts';
import { floatToPcm16 } from '../../audio/pcm16.ts';
import { whenEnded } from '../../dom/lifetime.ts';
import { microphoneLevelPercent } from '../../session/devices/microphone-level.ts';
import { listenToStream } from './listen-to-stream.ts';

/** A root mean square of 0.01. */
const HEARD_ABOVE_DB = -40;

export function runLevelMeter(
  stream: MediaStream,
  { bar, signal, onHeard }: { readonly bar: HTMLElement; readonly signal: AbortSignal; onHeard(): void },
): void {
  const analyser = listenToStream(stream, signal);
  const samples = new Float32Array(analyser.fftSize);
  let frame = requestAnimationFrame(function draw() {
    analyser.getFloatTimeDomainData(samples);
    const levelDb = rmsDbfs(floatToPcm16(samples));
    bar.style.width = `${microphoneLevelPercent(levelDb)}%`;
    if (levelDb > HEARD_ABOVE_DB) onHeard();
    frame = requestAnimationFrame(draw);
  });
  whenEnded(signal, () => {
    cancelAnimationFrame(frame);
    bar.style.width = '0%';
  });
}
