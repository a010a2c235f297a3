// One open microphone on the audio graph: the branch that is analysed and uploaded, and the one that the audience hears.
import { PcmChunker } from '../../audio/microphone/pcm-chunker.ts';
import { StreamingResampler } from '../../audio/microphone/streaming-resampler.ts';
import type { AudioStage, BlockListener, InputStream, TapStage } from '../../audio/playback/audio-graph.ts';
import type { OutputStages } from '../output/audio-output.ts';
import { speechDetectorPolicy } from '../session-policy.ts';

const BLOCK_FRAMES = 1024;

export interface MicrophoneTailSnapshot {
  readonly chunks: readonly Int16Array[];
  /** The last chunk was completed with zeros. */
  readonly finalPartialChunkPadded: boolean;
}

export const NO_TAIL: MicrophoneTailSnapshot = { chunks: [], finalPartialChunkPadded: false };

export function releaseStream(stream: InputStream): void {
  for (const track of stream.getAudioTracks()) track.stop();
}

export class CaptureBranch {
  readonly resampler: StreamingResampler;
  readonly #chunker = new PcmChunker();
  readonly #stream: InputStream;
  readonly #stages: AudioStage[];
  readonly #tap: TapStage;
  readonly #onBlock: BlockListener;

  constructor(
    stream: InputStream,
    { graph, plan, mixLimiter }: OutputStages,
    onChunks: (chunks: Int16Array[]) => void,
  ) {
    this.#stream = stream;
    this.resampler = new StreamingResampler(graph.sampleRate);
    const source = graph.createMediaStreamSource(stream);
    const highPass = graph.createBiquadFilter();
    highPass.type = 'highpass';
    highPass.frequency.value = speechDetectorPolicy.inputHighPassHz;
    highPass.Q.value = Math.SQRT1_2;
    this.#tap = graph.createScriptProcessor(BLOCK_FRAMES, 2, 1);
    // A tap runs only while it leads to the output, so it does, without a sound.
    const silentGain = graph.createGain();
    silentGain.gain.value = 0;
    source.connect(highPass);
    highPass.connect(this.#tap);
    this.#tap.connect(silentGain);
    silentGain.connect(graph.destination);
    this.#stages = [this.#tap, highPass, source, silentGain];

    if (plan.routeSourceToOutput) {
      const sourceGain = graph.createGain();
      sourceGain.gain.value = plan.sourceGain;
      source.connect(sourceGain);
      sourceGain.connect(mixLimiter);
      this.#stages.push(sourceGain);
    }

    this.#onBlock = ({ inputBuffer }) => {
      const channels = Array.from({ length: inputBuffer.numberOfChannels }, (_, index) =>
        inputBuffer.getChannelData(index),
      );
      onChunks(this.#chunker.push(this.resampler.pushChannels(channels)));
    };
    this.#tap.addEventListener('audioprocess', this.#onBlock);
  }

  close(): void {
    releaseStream(this.#stream);
    this.#tap.removeEventListener('audioprocess', this.#onBlock);
    for (const stage of this.#stages) stage.disconnect();
  }

  /** The audio that was captured and has not made a whole chunk yet. */
  takeTail(): MicrophoneTailSnapshot {
    const chunks = this.#chunker.push(this.resampler.flush());
    const last = this.#chunker.flush(true);
    return last.length > 0 ? { chunks: [...chunks, last], finalPartialChunkPadded: true } : { ...NO_TAIL, chunks };
  }
}
