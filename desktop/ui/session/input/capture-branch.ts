// One open microphone: the branch that is analysed and uploaded, and the one that the audience hears.
import { waitAtMost } from '../../../src/shared/async.ts';
import type { Timers } from '../../../src/shared/timers.ts';
import { releaseStream, type MicrophoneCapture } from '../../audio/microphone/microphone-capture.ts';
import { PcmChunker } from '../../audio/microphone/pcm-chunker.ts';
import { StreamingResampler } from '../../audio/microphone/streaming-resampler.ts';
import type { AudioStage, InputStream } from '../../audio/playback/audio-graph.ts';
import type { OutputStages } from '../output/audio-output.ts';
import type { SessionContext } from '../session-context.ts';

const TAIL_WAIT_MS = 100;
/**
 * The audio thread answers within milliseconds. In so many waits without a block, it has stopped. They are counted, and not the
 * time: when a page has stood still, its timers come before the sound that has waited.
 */
const IDLE_TAIL_WAITS = 5;
/** A busy page takes seconds for the sound that has waited for it. */
const MOST_TAIL_WAITS = 100;

interface TailChunk {
  readonly pcm: Int16Array;
  readonly capturedAtMs: number;
}

export interface MicrophoneTailSnapshot {
  readonly chunks: readonly TailChunk[];
  /** The last chunk was completed with zeros. */
  readonly finalPartialChunkPadded: boolean;
}

export const NO_TAIL: MicrophoneTailSnapshot = { chunks: [], finalPartialChunkPadded: false };

/** `ageMs` tells how long ago the last of the chunks was captured. */
type CapturedChunksListener = (chunks: Int16Array[], ageMs: number) => void;

export class CaptureBranch {
  readonly resampler: StreamingResampler;
  readonly #chunker: PcmChunker;
  readonly #stream: InputStream;
  readonly #capture: MicrophoneCapture;
  readonly #mixedStages: AudioStage[] = [];
  #onChunks: CapturedChunksListener;
  #blocksHeard = 0;

  /** Closes the previous branch, if one is still open, and completes the chunk that it had begun. */
  constructor(
    stream: InputStream,
    capture: MicrophoneCapture,
    output: OutputStages,
    onChunks: CapturedChunksListener,
    previous: CaptureBranch | null,
  ) {
    previous?.close();
    this.#chunker = previous ? previous.#chunker : new PcmChunker();
    this.#stream = stream;
    this.#capture = capture;
    this.#onChunks = onChunks;
    this.resampler = new StreamingResampler(capture.sampleRate);
    if (output.plan.routeSourceToOutput) this.#playOn(output);
    capture.listen((channels, ageMs) => {
      this.#blocksHeard++;
      this.#onChunks(this.#chunker.push(this.resampler.pushChannels(channels)), ageMs);
    });
  }

  close(): void {
    releaseStream(this.#stream);
    this.#capture.close();
    for (const stage of this.#mixedStages) stage.disconnect();
  }

  /** Settles when all that was captured before this call has been passed on, or is wanted no more. A busy page gets it late. */
  async flush(timers: Timers, isWanted = () => true): Promise<void> {
    const flushed = this.#capture.flush().then(() => true);
    for (let waits = 0, idleWaits = 0; idleWaits < IDLE_TAIL_WAITS && waits < MOST_TAIL_WAITS; waits++) {
      const heardBefore = this.#blocksHeard;
      if ((await waitAtMost(flushed, TAIL_WAIT_MS, timers)) || !isWanted()) return;
      idleWaits = this.#blocksHeard === heardBefore ? idleWaits + 1 : 0;
    }
  }

  /** Closes it. The tail is the audio that had not come out yet: on its way to this page, or no whole chunk. */
  async takeTail(
    { now, timers }: Pick<SessionContext, 'now' | 'timers'>,
    isWanted: () => boolean,
  ): Promise<MicrophoneTailSnapshot> {
    const chunks: TailChunk[] = [];
    let capturedAtMs = now();
    const keep = (pcm: Int16Array) => void chunks.push({ pcm, capturedAtMs });
    this.#onChunks = (late, ageMs) => {
      capturedAtMs = now() - ageMs;
      late.forEach(keep);
    };
    try {
      await this.flush(timers, isWanted);
    } finally {
      this.close();
    }
    this.#chunker.push(this.resampler.flush()).forEach(keep);
    const last = this.#chunker.flush(true);
    if (last.length > 0) keep(last);
    return { chunks, finalPartialChunkPadded: last.length > 0 };
  }

  #playOn({ graph, plan, mixLimiter }: OutputStages): void {
    const source = graph.createStage((browserGraph) => browserGraph.createMediaStreamSource(this.#stream));
    const sourceGain = graph.createGain();
    sourceGain.gain.value = plan.sourceGain;
    sourceGain.connect(mixLimiter);
    source.connect(sourceGain);
    this.#mixedStages.push(source, sourceGain);
  }
}
