// Cuts a stream into chunks of one length.
import { MICROPHONE_SAMPLE_RATE } from '../pcm16.ts';

/** Of the microphone's sound, wherever it is judged and sent. */
export const CHUNK_MS = 100;

export class PcmChunker {
  readonly chunkSamples: number;
  /** Filled in place: a new array for each of the microphone's blocks costs more than the copying. */
  readonly #pending: Int16Array;
  #filled = 0;

  constructor(sampleRate = MICROPHONE_SAMPLE_RATE, chunkMs = CHUNK_MS) {
    this.chunkSamples = (sampleRate * chunkMs) / 1000;
    if (!Number.isInteger(this.chunkSamples) || this.chunkSamples <= 0)
      throw new Error('PCM chunk duration must resolve to a positive whole sample count');
    this.#pending = new Int16Array(this.chunkSamples);
  }

  get pendingSamples(): number {
    return this.#filled;
  }

  push(samples: Int16Array): Int16Array[] {
    const chunks: Int16Array[] = [];
    for (let rest = samples; rest.length > 0;) {
      const part = rest.subarray(0, this.chunkSamples - this.#filled);
      this.#pending.set(part, this.#filled);
      this.#filled += part.length;
      rest = rest.subarray(part.length);
      if (this.#filled === this.chunkSamples) chunks.push(this.flush());
    }
    return chunks;
  }

  /** Returns the pending samples, if any. `zeroPad` fills them up to a whole chunk. */
  flush(zeroPad = false): Int16Array {
    const tail = new Int16Array(zeroPad && this.#filled > 0 ? this.chunkSamples : this.#filled);
    tail.set(this.#pending.subarray(0, this.#filled));
    this.reset();
    return tail;
  }

  reset(): void {
    this.#filled = 0;
  }
}
