// Hears a microphone on an audio graph of its own, which has no output device and so cannot be stopped by one.
import { PCM16_FULL_SCALE } from '../pcm16.ts';
import type { CapturedBlock } from './microphone-worklet.ts';

/** `ageMs` tells how long ago the block was captured: after a busy moment, several late ones come at once. */
export type BlockListener = (channels: readonly Float32Array[], ageMs: number) => void;

export interface MicrophoneCapture {
  readonly sampleRate: number;
  /** Blocks wait until somebody listens. */
  listen(onBlock: BlockListener): void;
  /** Resolves when the listener has got all that was captured before this call. */
  flush(): Promise<void>;
  close(): void;
}

// The options are no literal in the call, because TypeScript does not know `sinkId` yet.
const GRAPH_OPTIONS = { latencyHint: 'interactive', sinkId: { type: 'none' } } as const;

/** Below the last bit of the upload, so nobody hears it. */
const HISS_PEAK = 0.7 / PCM16_FULL_SCALE;

/**
 * The browser's echo canceller fills perfect silence with such a hiss. Where it is left out, a microphone with a noise gate
 * would otherwise look dead in every pause.
 */
function startHiss(graph: AudioContext): AudioNode {
  const buffer = graph.createBuffer(1, graph.sampleRate, graph.sampleRate);
  const samples = buffer.getChannelData(0);
  for (let k = 0; k < samples.length; k++) samples[k] = HISS_PEAK * (2 * Math.random() - 1);
  const hiss = new AudioBufferSourceNode(graph, { buffer, loop: true });
  hiss.start();
  return hiss;
}

export async function captureMicrophone(stream: MediaStream, highPassHz: number): Promise<MicrophoneCapture> {
  const graph = new AudioContext(GRAPH_OPTIONS);
  // A graph that cannot be closed is closed already.
  const close = () => void graph.close().catch(() => {});
  try {
    await graph.audioWorklet.addModule('microphone-worklet.js');
  } catch (error) {
    close();
    throw error;
  }
  const highPass = new BiquadFilterNode(graph, { type: 'highpass', frequency: highPassHz, Q: Math.SQRT1_2 });
  const tap = new AudioWorkletNode(graph, 'microphone-tap', { channelCount: 2, channelCountMode: 'explicit' });
  startHiss(graph).connect(tap);
  const flushed = Promise.withResolvers<void>();
  // A tap runs only while it leads to the destination. It puts out silence.
  graph.createMediaStreamSource(stream).connect(highPass).connect(tap).connect(graph.destination);
  return {
    sampleRate: graph.sampleRate,
    listen(onBlock) {
      tap.port.onmessage = ({ data: block }: MessageEvent<CapturedBlock | null>) => {
        if (block) onBlock(block.channels, 1000 * (graph.currentTime - block.capturedAt));
        else flushed.resolve();
      };
    },
    flush() {
      tap.port.postMessage(null);
      return flushed.promise;
    },
    close() {
      tap.port.close();
      close();
    },
  };
}
