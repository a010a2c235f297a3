// Learns the level of the quiet room. While the level changes too much, by talk or noise, it waits for two seconds.
import { percentileDb, rangeOf } from '../microphone/chunk-health.ts';
import type { SpeechDetectorOptions } from './detector-options.ts';
import { floorObservation, type NoiseFrame } from './noise-frames.ts';

/** A seller who talks with short pauses never leaves a steady window. */
const LONGEST_WAIT_CHUNKS = 20;

export class Calibration {
  readonly #options: SpeechDetectorOptions;
  #levels: number[] = [];
  #observedChunks = 0;
  #effectiveChunks = 0;
  #digitalSilenceChunks = 0;

  constructor(options: SpeechDetectorOptions) {
    this.#options = options;
  }

  /** Talk fills most of an unsteady window, so there only the quietest chunk can be the room. */
  get noiseFloorDb(): number {
    return percentileDb(this.#levels, this.#steady ? 0.35 : 0);
  }

  get calibrated(): boolean {
    return this.#steady || this.#effectiveChunks >= LONGEST_WAIT_CHUNKS;
  }

  get #steady(): boolean {
    const { calibrationChunks, calibrationMaxRangeDb } = this.#options;
    return this.#levels.length === calibrationChunks && rangeOf(this.#levels) < calibrationMaxRangeDb;
  }

  observe(frame: NoiseFrame): void {
    this.#observedChunks++;
    // Exact zeros come from a device that is not running yet, never from a room.
    if (frame.peak === 0) this.#digitalSilenceChunks++;
    if (frame.peak === 0 || this.#observedChunks <= this.#options.calibrationWarmupChunks) return;
    this.#effectiveChunks++;
    this.#levels = [...this.#levels, floorObservation(frame)].slice(-this.#options.calibrationChunks);
  }

  progress() {
    return {
      calibrationProgress: this.#levels.length / this.#options.calibrationChunks,
      calibrationObservedChunks: this.#observedChunks,
      calibrationEffectiveChunks: this.#effectiveChunks,
      calibrationDigitalSilenceChunks: this.#digitalSilenceChunks,
      calibrationRangeDb: rangeOf(this.#levels),
      calibrationWindowStable: this.#steady,
    };
  }
}
