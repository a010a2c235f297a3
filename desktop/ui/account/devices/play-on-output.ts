// Plays one short sound on a chosen output, in an audio graph of its own.
import { withDeadline } from '../../../src/shared/async.ts';
import { closeGraph, openOutputDevice } from '../../audio/playback/output-device.ts';
import { SESSION_REFUSALS } from '../../messages/session-refusals.ts';
import { readStringField } from '../../messages/user-message.ts';

/** A device may never answer, or take no sound. Each sound lasts some two seconds. */
const LIMIT_MS = 10_000;

/** The browser's own error would only tell the seller to try again. */
function deviceFailure(cause: unknown): Error {
  const isGone = readStringField(cause, 'name') === 'NotFoundError';
  return new Error(isGone ? SESSION_REFUSALS.outputMissing : SESSION_REFUSALS.outputCannotOpen, { cause });
}

/** Resolves when the sound is over. When `signal` ends, the sound stops and the call fails. */
export async function playOnOutput(
  outputDeviceId: string,
  makeSound: (graph: AudioContext) => Promise<AudioBuffer> | AudioBuffer,
  { signal, volume = 1 }: { readonly signal: AbortSignal; readonly volume?: number },
): Promise<void> {
  const graph = new AudioContext();
  async function play(wanted: AbortSignal): Promise<void> {
    if (outputDeviceId)
      await openOutputDevice(graph, outputDeviceId)?.catch((cause: unknown) => {
        throw deviceFailure(cause);
      });
    const source = new AudioBufferSourceNode(graph, { buffer: await makeSound(graph) });
    wanted.throwIfAborted();
    source.connect(new GainNode(graph, { gain: volume })).connect(graph.destination);
    source.start();
    await new Promise((ended) => source.addEventListener('ended', ended));
  }
  const timeoutError = () => new Error(SESSION_REFUSALS.outputCannotStart);
  try {
    await withDeadline(play, { timeoutMs: LIMIT_MS, signal, timeoutError });
  } finally {
    void closeGraph(graph);
  }
}
