// The two ways in which a voice catches up with its backlog: speaking faster at the same pitch, and shorter pauses.
import { concatPcm16 } from '../pcm16.ts';
import { FrameMatcher, spliceInto } from './waveform-match.ts';

const PASS_THROUGH_RATE = 1.0005;
const isSupportedSampleRate = (sampleRate: number) => sampleRate >= 8000 && sampleRate <= 192_000;

export function validateLocalPlaybackRate(rate: number, maximum = 1.25): number {
  if (rate >= 1 && rate <= maximum) return rate;
  throw new Error(`Local playback rate must be between 1.00 and ${maximum.toFixed(2)}`);
}

export interface CompressionResult {
  readonly output: Int16Array;
  readonly inputSamples: number;
  readonly outputSamples: number;
  readonly processingDurationMs: number;
}

/**
 * Waveform-similarity overlap-add over one stream: 40 ms frames are laid 10 ms apart in the output but taken further
 * apart from the input, each where it best continues the one before. Positions count from the start of the stream.
 */
export class PitchPreservingTimeCompressor {
  readonly requestedRate: number;
  readonly sampleRate: number;
  totalInput = 0;
  totalOutput = 0;
  readonly #frame: number;
  readonly #synthesisHop: number;
  readonly #search: number;
  readonly #window: Float64Array;
  readonly #matcher: FrameMatcher;
  /** The input from the last frame's position on. */
  #input: Int16Array = new Int16Array(0);
  #accumulator: Float32Array;
  #weights: Float32Array;
  #frameCount = 0;
  #previousStart = 0;
  #expectedStart = 0;
  #finished = false;
  #processingDurationMs = 0;

  constructor(requestedRate: number, sampleRate: number) {
    this.requestedRate = validateLocalPlaybackRate(requestedRate, 1.5);
    if (!isSupportedSampleRate(sampleRate)) throw new Error('Audio sample rate is outside the supported range');
    this.sampleRate = sampleRate;
    const frame = Math.round(sampleRate * 0.04);
    this.#frame = frame;
    this.#synthesisHop = Math.round(sampleRate * 0.01);
    this.#search = Math.round(sampleRate * 0.008);
    this.#window = new Float64Array(frame).map((_, k) => Math.max(1e-4, Math.sin((Math.PI * (k + 0.5)) / frame) ** 2));
    this.#matcher = new FrameMatcher(frame - this.#synthesisHop, this.#search);
    this.#accumulator = new Float32Array(frame);
    this.#weights = new Float32Array(frame);
  }

  /** Returns the output samples that later input can no longer change. */
  push(chunk: Int16Array): { output: Int16Array } {
    this.#requireOpen();
    this.totalInput += chunk.length;
    if (this.requestedRate <= PASS_THROUGH_RATE) {
      this.totalOutput += chunk.length;
      return { output: chunk.slice() };
    }
    this.#input = concatPcm16([this.#input, chunk]);
    return { output: this.#placeFrames('streaming') };
  }

  finish(): CompressionResult {
    this.#requireOpen();
    const output = this.#frameCount === 0 && this.#input.length < this.#frame ? this.#unchangedRest() : this.#rest();
    this.#close();
    return {
      output,
      inputSamples: this.totalInput,
      outputSamples: this.totalOutput,
      processingDurationMs: this.#processingDurationMs,
    };
  }

  cancel(): void {
    this.#close();
    this.totalInput = this.totalOutput = 0;
  }

  getBufferedSampleCount(): number {
    return this.#input.length + this.#accumulator.length + this.#weights.length;
  }

  getBufferedByteCount(): number {
    return this.#input.byteLength + this.#accumulator.byteLength + this.#weights.byteLength;
  }

  getAnalysisHopDiagnostics() {
    return {
      frameCount: this.#frameCount,
      synthesisHopSamples: this.#synthesisHop,
      nominalAnalysisHopSamples: this.#synthesisHop * this.requestedRate,
      averageAnalysisHopSamples: this.#frameCount > 1 ? this.#previousStart / (this.#frameCount - 1) : 0,
    };
  }

  #requireOpen(): void {
    if (this.#finished) throw new Error('Time compressor is already finalized');
  }

  #close(): void {
    this.#finished = true;
    this.#input = new Int16Array(0);
    this.#accumulator = this.#weights = new Float32Array(0);
  }

  #placeFrames(phase: 'streaming' | 'final'): Int16Array {
    const startedAt = performance.now();
    const hop = this.#synthesisHop;
    // The output never runs ahead of the length that the input so far allows.
    const room = Math.floor(this.totalInput / this.requestedRate) - this.totalOutput;
    const output = new Int16Array(Math.max(0, room));
    let length = 0;
    for (; length + hop <= room; length += hop) {
      const advance = this.#nextAdvance(phase);
      if (advance === null) break;
      this.#input = this.#input.subarray(advance);
      this.#previousStart += advance;
      // From the nominal position, not the chosen one, so that the choices never add up to a drift.
      this.#expectedStart += hop * this.requestedRate;
      this.#frameCount++;
      this.#overlapAdd();
      this.#emit(output.subarray(length, length + hop));
    }
    this.totalOutput += length;
    this.#processingDurationMs += performance.now() - startedAt;
    return output.subarray(0, length);
  }

  /** How far after the last frame the next one begins; null when it has to wait for more input. */
  #nextAdvance(phase: 'streaming' | 'final'): number | null {
    const lastWhole = this.#input.length - this.#frame;
    if (this.#frameCount === 0) return lastWhole >= 0 ? 0 : null;
    const nominal = Math.round(this.#expectedStart) - this.#previousStart;
    const first = Math.max(1, nominal - this.#search);
    if (lastWhole < first || (phase === 'streaming' && lastWhole < nominal + this.#search)) return null;
    const last = Math.min(lastWhole, nominal + this.#search);
    return this.#matcher.bestPosition(this.#input, { continuation: this.#synthesisHop, first, last, nominal });
  }

  #overlapAdd(): void {
    const input = this.#input;
    const window = this.#window;
    const accumulator = this.#accumulator;
    const weights = this.#weights;
    for (let k = 0; k < window.length; k++) {
      accumulator[k]! += input[k]! * window[k]!;
      weights[k]! += window[k]!;
    }
  }

  /** Moves the next samples out of the accumulator. Each is a weighted mean of input samples, so it cannot clip. */
  #emit(target: Int16Array): void {
    const accumulator = this.#accumulator;
    const weights = this.#weights;
    const count = Math.min(target.length, this.#frame);
    for (let k = 0; k < count; k++) target[k] = Math.floor(accumulator[k]! / Math.max(1e-9, weights[k]!) + 0.5);
    accumulator.copyWithin(0, count).fill(0, this.#frame - count);
    weights.copyWithin(0, count).fill(0, this.#frame - count);
  }

  #unchangedRest(): Int16Array {
    this.totalOutput += this.#input.length;
    return this.#input;
  }

  /** Fills the output to its exact length and ends it with the input's own end, so no last syllable is cut off. */
  #rest(): Int16Array {
    const frames = this.#placeFrames('final');
    const fill = new Int16Array(Math.round(this.totalInput / this.requestedRate) - this.totalOutput);
    this.#emit(fill);
    this.totalOutput += fill.length;
    const block = concatPcm16([frames, fill]);
    const overlap = Math.min(this.#frame, block.length, this.#input.length);
    if (overlap > 0) spliceInto(block.subarray(-overlap), this.#input.subarray(-overlap), this.#synthesisHop);
    return block;
  }
}

const QUIET_AMPLITUDE = 16;
const LONG_PAUSE_SECONDS = 0.3;
const KEPT_PAUSE_SECONDS = 0.12;

/** A pause of up to 300 ms plays whole; a longer one keeps its first 120 ms. */
export class SilenceRunCompressor {
  #sampleRate: number | null = null;
  #quietCount = 0;
  /** The part of the current pause that plays only if the pause turns out short. */
  readonly #quiet: number[] = [];

  push(chunk: Int16Array, sampleRate: number): Int16Array {
    if (Number.isInteger(sampleRate) && isSupportedSampleRate(sampleRate)) this.#sampleRate ??= sampleRate;
    if (sampleRate !== this.#sampleRate) throw new Error('PCM sample rate changed');
    const cut = Math.round(sampleRate * LONG_PAUSE_SECONDS);
    const keep = Math.round(sampleRate * KEPT_PAUSE_SECONDS);

    const output = new Int16Array(this.#quiet.length + chunk.length);
    let length = 0;
    for (const sample of chunk) {
      this.#quietCount = Math.abs(sample) <= QUIET_AMPLITUDE ? this.#quietCount + 1 : 0;
      if (this.#quietCount > cut) this.#quiet.length = 0;
      else if (this.#quietCount > keep) this.#quiet.push(sample);
      else {
        if (this.#quiet.length > 0) for (const held of this.#quiet.splice(0)) output[length++] = held;
        output[length++] = sample;
      }
    }
    return output.subarray(0, length);
  }

  /** Returns the samples held back from an unfinished pause. The stream may continue afterwards. */
  finish(): Int16Array {
    this.#quietCount = 0;
    return Int16Array.from(this.#quiet.splice(0));
  }
}
