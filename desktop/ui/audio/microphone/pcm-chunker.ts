// Cuts a stream into chunks of one length, and watches whether they keep coming.
import { concatPcm16, MICROPHONE_SAMPLE_RATE } from '../pcm16.ts';

export class PcmChunker {
  readonly chunkSamples: number;
  #pending: Int16Array = new Int16Array(0);

  constructor(sampleRate = MICROPHONE_SAMPLE_RATE, chunkMs = 100) {
    this.chunkSamples = (sampleRate * chunkMs) / 1000;
    if (!Number.isInteger(this.chunkSamples) || this.chunkSamples <= 0)
      throw new Error('PCM chunk duration must resolve to a positive whole sample count');
  }

  get pendingSamples(): number {
    return this.#pending.length;
  }

  push(samples: Int16Array): Int16Array[] {
    let rest = concatPcm16([this.#pending, samples]);
    const chunks: Int16Array[] = [];
    for (; rest.length >= this.chunkSamples; rest = rest.subarray(this.chunkSamples))
      chunks.push(rest.slice(0, this.chunkSamples));
    this.#pending = rest;
    return chunks;
  }

  /** Returns the pending samples, if any. `zeroPad` fills them up to a whole chunk. */
  flush(zeroPad = false): Int16Array {
    const tail = new Int16Array(zeroPad && this.pendingSamples > 0 ? this.chunkSamples : this.pendingSamples);
    tail.set(this.#pending);
    this.reset();
    return tail;
  }

  reset(): void {
    this.#pending = new Int16Array(0);
  }
}

export interface ContinuitySnapshot {
  readonly chunks: number;
  readonly capturedAudioMs: number;
  readonly maxGapMs: number;
  readonly discontinuities: number;
}

export class CaptureContinuityMeter {
  readonly #expectedChunkMs: number;
  readonly #discontinuityAfterMs: number;
  #lastAt: number | null = null;
  #chunks = 0;
  #maxGapMs = 0;
  #discontinuities = 0;

  constructor(expectedChunkMs = 100, discontinuityAfterMs = 260) {
    this.#expectedChunkMs = expectedChunkMs;
    this.#discontinuityAfterMs = discontinuityAfterMs;
  }

  record(nowMs: number): ContinuitySnapshot {
    if (!Number.isFinite(nowMs)) throw new Error('Audio chunk time must be finite');
    const gapMs = nowMs - (this.#lastAt ?? nowMs);
    this.#maxGapMs = Math.max(this.#maxGapMs, gapMs);
    if (gapMs > this.#discontinuityAfterMs) this.#discontinuities++;
    this.#lastAt = nowMs;
    this.#chunks++;
    return this.snapshot();
  }

  snapshot(): ContinuitySnapshot {
    return {
      chunks: this.#chunks,
      capturedAudioMs: this.#chunks * this.#expectedChunkMs,
      maxGapMs: Math.round(this.#maxGapMs),
      discontinuities: this.#discontinuities,
    };
  }

  reset(): void {
    this.#lastAt = null;
    this.#chunks = this.#maxGapMs = this.#discontinuities = 0;
  }
}
