// Counts the microphone's chunks, and the gaps between their arrivals.

export interface ContinuitySnapshot {
  readonly chunks: number;
  /**
   * Derived from the number of chunks, not measured: 4 chunks count as 400 ms, whatever their real
   * length.
   */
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
    // A NaN would stay in the maximum until the next reset, because `Math.max` passes it on.
    if (!Number.isFinite(nowMs)) throw new Error('Audio chunk time must be finite');
    // The first chunk, also after a reset, is compared with itself, so its gap is 0.
    const gapMs = nowMs - (this.#lastAt ?? nowMs);
    this.#maxGapMs = Math.max(this.#maxGapMs, gapMs);
    // Compares the unrounded gap: 260.4 ms counts, although the snapshot shows 260.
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
