// A page that blocks itself while it hears a signal that counts, so that every sample lost or heard twice shows.
import { captureMicrophone } from '../../../desktop/ui/audio/microphone/microphone-capture.ts';

const STEPS = 4000;
const SETTLING_MS = 300;

function countingStream(): MediaStream {
  const graph = new AudioContext();
  const buffer = graph.createBuffer(1, STEPS, graph.sampleRate);
  buffer.getChannelData(0).set(Float32Array.from({ length: STEPS }, (_, step) => step / STEPS));
  const counter = new AudioBufferSourceNode(graph, { buffer, loop: true });
  const output = new MediaStreamAudioDestinationNode(graph, { channelCount: 1 });
  counter.connect(output);
  counter.start();
  return output.stream;
}

const pause = () => new Promise((resolve) => setTimeout(resolve, SETTLING_MS));

/** Blocks the page for each of these times. Returns how much was heard from then on, and how often the count jumped. */
export async function countJumps(blockedMs: readonly number[]) {
  // Without a high-pass, which would bend the count.
  const capture = await captureMicrophone(countingStream(), 0);
  let heard: number[] = [];
  capture.listen(([samples]) => heard.push(...samples!));
  await pause();
  const results = [];
  for (const ms of blockedMs) {
    heard = [];
    const end = performance.now() + ms;
    while (performance.now() < end);
    await pause();
    const steps = heard.map((sample) => Math.round(sample * STEPS));
    const jumps = steps.filter((step, index) => index > 0 && step !== (steps[index - 1]! + 1) % STEPS).length;
    results.push({ heardMs: (1000 * heard.length) / capture.sampleRate, jumps });
  }
  return results;
}
