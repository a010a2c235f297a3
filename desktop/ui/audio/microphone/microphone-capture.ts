// Reads a microphone's sound straight from its track. No audio graph lies between, whose device could stop it. And a busy
// page gets the sound late, but all of it and in order.
import { waitAtMost } from '../../../src/shared/async.ts';
import { SESSION_REFUSALS } from '../../messages/session-refusals.ts';
import type { InputStream } from '../playback/audio-graph.ts';
import { createHighPass } from './high-pass.ts';

/** `ageMs` tells how long the block has waited: after a busy moment, several late ones come at once. */
export type BlockListener = (channels: readonly Float32Array[], ageMs: number) => void;

export interface MicrophoneCapture {
  readonly sampleRate: number;
  /** Blocks wait until somebody listens. */
  listen(onBlock: BlockListener): void;
  /** Resolves when the listener has got all that was captured before this call, or the microphone has ended. */
  flush(): Promise<void>;
  close(): void;
}

// TypeScript does not know it yet.
declare const MediaStreamTrackProcessor: new (options: { track: MediaStreamTrack; maxBufferSize: number }) => {
  readonly readable: ReadableStream<AudioData>;
};

/** Of about 10 ms each. */
const MAX_WAITING_BLOCKS = 3000;
const FIRST_BLOCK_LIMIT_MS = 8000;

export function releaseStream(stream: InputStream): void {
  for (const track of stream.getAudioTracks()) track.stop();
}

export async function captureMicrophone(stream: MediaStream, highPassHz: number): Promise<MicrophoneCapture> {
  const [track] = stream.getAudioTracks();
  const processor = new MediaStreamTrackProcessor({ track: track!, maxBufferSize: MAX_WAITING_BLOCKS });
  const reader = processor.readable.getReader();
  // A track that has ended cannot be cancelled.
  const close = () => void reader.cancel().catch(() => {});
  const first = await waitAtMost(reader.read(), FIRST_BLOCK_LIMIT_MS);
  if (!first?.value) {
    close();
    throw new Error(SESSION_REFUSALS.microphoneSilent);
  }
  const { sampleRate, numberOfChannels } = first.value;
  const highPasses = Array.from({ length: numberOfChannels }, () => createHighPass(highPassHz, sampleRate));
  let flushed = Promise.withResolvers<void>();
  let flushedFromMs = Infinity;
  let ended = new Promise<void>(() => {});
  /** Between the track's clock and ours, from the block that came soonest. */
  let clockLeadMs = Infinity;

  function channelsOf(block: AudioData): Float32Array[] {
    return highPasses.map((highPass, planeIndex) => {
      const samples = new Float32Array(block.numberOfFrames);
      block.copyTo(samples, { planeIndex, format: 'f32-planar' });
      highPass(samples);
      return samples;
    });
  }

  async function passOn(onBlock: BlockListener): Promise<void> {
    for (let block: AudioData | undefined = first!.value; block; block = (await reader.read()).value) {
      const leadMs = performance.now() - block.timestamp / 1000;
      clockLeadMs = Math.min(clockLeadMs, leadMs);
      const ageMs = leadMs - clockLeadMs;
      const channels = channelsOf(block);
      block.close();
      try {
        onBlock(channels, ageMs);
      } catch (error) {
        // The next block must come all the same.
        reportError(error);
      }
      if (performance.now() - ageMs >= flushedFromMs) flushed.resolve();
    }
  }

  return {
    sampleRate,
    close,
    listen: (onBlock) => void (ended = passOn(onBlock).catch(reportError)),
    flush() {
      flushedFromMs = performance.now();
      flushed = Promise.withResolvers();
      return Promise.race([flushed.promise, ended]);
    },
  };
}
