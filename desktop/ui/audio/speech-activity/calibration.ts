// Learns the level of the quiet room. It waits as long as it takes: talk or changing noise keeps the range too wide.
import { percentileDb, rangeOf } from '../microphone/chunk-health.ts';
import type { SpeechDetectorOptions } from './detector-options.ts';
import { floorObservation, type NoiseFrame } from './noise-frames.ts';

export class Calibration {
  readonly #options: SpeechDetectorOptions;
  #levels: number[] = [];
  #observedChunks = 0;
  #effectiveChunks = 0;
  #digitalSilenceChunks = 0;

  constructor(options: SpeechDetectorOptions) {
    this.#options = options;
  }

  get noiseFloorDb(): number {
    return percentileDb(this.#levels, 0.35);
  }

  get calibrated(): boolean {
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
      calibrationWindowStable: this.calibrated,
    };
  }
}
