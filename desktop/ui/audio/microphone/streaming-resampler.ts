// Brings a stream of float samples at any rate to PCM16 at 16 kHz, block by block and without a shift in time.
import { dotProduct } from '../dot-products.ts';
import { clampSample, floatToPcm16, MICROPHONE_SAMPLE_RATE } from '../pcm16.ts';
import { designResamplingFilter } from './resampling-filter.ts';

function addShare(sum: Float32Array, channel: Float32Array, share: number): void {
  for (let k = 0; k < sum.length; k++) sum[k]! += channel[k]! * share;
}

/** The result is as long as the shortest channel. */
export function downmixChannels(channels: readonly Float32Array[]): Float32Array {
  if (channels.length === 0) return new Float32Array(0);
  const mono = new Float32Array(Math.min(...channels.map((channel) => channel.length)));
  for (const channel of channels) addShare(mono, channel, 1 / channels.length);
  return mono;
}

export class StreamingResampler {
  readonly inputRate: number;
  readonly outputRate: number;
  readonly passbandHz: number;
  readonly stopbandHz: number;
  readonly filterTaps: number;
  readonly #halfTaps: number;
  readonly #phaseKernels: readonly Float64Array[];
  /** Holds `#buffered` input samples from `#bufferStart` on. Positions before the stream repeat its first sample. */
  #buffer = new Float64Array(0);
  #buffered = 0;
  #bufferStart = 0;
  #totalInputSamples = 0;
  #totalOutputSamples = 0;

  constructor(inputRate: number, outputRate = MICROPHONE_SAMPLE_RATE) {
    if (![inputRate, outputRate].every((rate) => Number.isSafeInteger(rate) && rate > 0))
      throw new Error('Audio sample rates must be positive safe integers');
    const filter = designResamplingFilter(inputRate, outputRate);
    this.inputRate = inputRate;
    this.outputRate = outputRate;
    this.passbandHz = filter.passbandHz;
    this.stopbandHz = filter.stopbandHz;
    this.filterTaps = filter.filterTaps;
    this.#halfTaps = (filter.filterTaps - 1) / 2;
    this.#phaseKernels = filter.phaseKernels;
  }

  pushChannels(channels: readonly Float32Array[]): Int16Array {
    return this.pushMono(downmixChannels(channels));
  }

  /** Returns every output sample that the input so far allows. */
  pushMono(samples: Float32Array): Int16Array {
    if (samples.length === 0) return new Int16Array(0);
    if (this.#totalInputSamples === 0) {
      this.#bufferStart = -this.#halfTaps;
      this.#extend(this.#halfTaps).fill(clampSample(samples[0]!));
    }
    const room = this.#extend(samples.length);
    for (let k = 0; k < samples.length; k++) room[k] = clampSample(samples[k]!);
    this.#totalInputSamples += samples.length;
    return this.#produce();
  }

  /** Returns the remaining output, padding the input with its last sample, and resets the stream. */
  flush(): Int16Array {
    if (this.#totalInputSamples === 0) return new Int16Array(0);
    const lastSample = this.#buffer[this.#buffered - 1]!;
    this.#extend(this.#halfTaps + 1).fill(lastSample);
    const output = this.#produce();
    this.reset();
    return output;
  }

  reset(): void {
    this.#buffered = this.#totalInputSamples = this.#totalOutputSamples = 0;
  }

  /** Grows the buffer for more samples, and returns the new part. */
  #extend(count: number): Float64Array {
    const start = this.#buffered;
    this.#buffered += count;
    if (this.#buffered > this.#buffer.length) {
      const larger = new Float64Array(this.#buffered + this.filterTaps);
      larger.set(this.#buffer);
      this.#buffer = larger;
    }
    return this.#buffer.subarray(start, this.#buffered);
  }

  #produce(): Int16Array {
    const ratio = this.inputRate / this.outputRate;
    const phaseCount = this.#phaseKernels.length;
    const owed = Math.ceil((this.#totalInputSamples * this.outputRate) / this.inputRate) - this.#totalOutputSamples;
    const output = new Float32Array(owed);
    let count = 0;
    for (; count < owed; count++) {
      const position = (this.#totalOutputSamples + count) * ratio;
      const base = Math.floor(position);
      const phase = Math.round((position - base) * phaseCount);
      // A place that rounds up to the next whole sample is that sample's phase 0.
      const carried = phase === phaseCount;
      const firstTap = base + (carried ? 1 : 0) - this.#halfTaps - this.#bufferStart;
      if (firstTap + this.filterTaps > this.#buffered) break;
      output[count] = dotProduct(this.#phaseKernels[carried ? 0 : phase]!, this.#buffer, firstTap);
    }
    this.#totalOutputSamples += count;
    this.#forgetBefore(Math.floor(this.#totalOutputSamples * ratio) - this.#halfTaps);
    return floatToPcm16(output.subarray(0, count));
  }

  #forgetBefore(position: number): void {
    const count = position - this.#bufferStart;
    this.#buffer.copyWithin(0, count, this.#buffered);
    this.#buffered -= count;
    this.#bufferStart = position;
  }
}
