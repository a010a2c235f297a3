// Hears a microphone on an audio graph of its own, which has no output device and so cannot be stopped by one.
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
