// Plays one short sound on a chosen output, in an audio graph of its own.
import { unlessAborted } from '../../../src/shared/async.ts';
import { closeGraph, openOutputDevice } from '../../audio/playback/output-device.ts';

/** Resolves when the sound is over. When `signal` ends, the sound stops and the call fails. */
export async function playOnOutput(
  outputDeviceId: string,
  makeSound: (graph: AudioContext) => Promise<AudioBuffer> | AudioBuffer,
  { signal, volume = 1 }: { readonly signal: AbortSignal; readonly volume?: number },
): Promise<void> {
  const graph = new AudioContext();
  async function play(): Promise<void> {
    if (outputDeviceId) await openOutputDevice(graph, outputDeviceId);
    const source = new AudioBufferSourceNode(graph, { buffer: await makeSound(graph) });
    signal.throwIfAborted();
    source.connect(new GainNode(graph, { gain: volume })).connect(graph.destination);
    source.start();
    await new Promise((ended) => source.addEventListener('ended', ended));
  }
  try {
    await unlessAborted(play, signal);
  } finally {
    void closeGraph(graph);
  }
}
