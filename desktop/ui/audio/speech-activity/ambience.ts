// What the detector knows of the room: its noise floor, the thresholds above it, and the noise that keeps coming.
import { SILENCE_DB } from '../microphone/chunk-health.ts';
import type { SpeechDetectorOptions } from './detector-options.ts';
import { continuesNoise, floorObservation, type NoiseFrame } from './noise-frames.ts';

const QUIET_MARGIN_DB = 10;

export class Ambience {
  noiseFloorDb = SILENCE_DB;
  /** The noise that belongs to the room. */
  template: NoiseFrame | null = null;
  /** A noise heard lately, which becomes the template if it goes on. */
  provisional: NoiseFrame | null = null;
  readonly #options: SpeechDetectorOptions;
  #previousNoise: NoiseFrame | null = null;
  #evidenceChunks = 0;

  constructor(options: SpeechDetectorOptions) {
    this.#options = options;
  }

  get enterThresholdDb(): number {
    const { minimumEntryThresholdDb, entryMarginDb } = this.#options;
    return Math.min(-3, Math.max(minimumEntryThresholdDb, this.noiseFloorDb + entryMarginDb));
  }

  get exitThresholdDb(): number {
    const { minimumExitThresholdDb, exitMarginDb } = this.#options;
    return Math.min(this.enterThresholdDb - 1, Math.max(minimumExitThresholdDb, this.noiseFloorDb + exitMarginDb));
  }

  /** A level that stands `marginDb` above the floor and can be heard at all. */
  audibleAbove(marginDb: number): number {
    return Math.max(-60, this.noiseFloorDb + marginDb);
  }

  /** For how many chunks in a row this same noise has now been heard. */
  observeNoise(frame: NoiseFrame): number {
    this.#evidenceChunks = continuesNoise(this.#previousNoise, frame, this.#options) ? this.#evidenceChunks + 1 : 1;
    this.#previousNoise = frame;
    return this.#evidenceChunks;
  }

  clearEvidence(): void {
    this.#previousNoise = null;
  }

  /** Remembers a new noise. It becomes the template only if it continues. */
  suspect(frame: NoiseFrame): void {
    this.provisional = frame;
    this.clearEvidence();
  }

  adopt(frame: NoiseFrame): void {
    this.template = frame;
    this.provisional = null;
    this.moveFloorToward(floorObservation(frame));
  }

  /** A room is never louder than its quietest moment: a higher floor was learnt from a voice. */
  admitQuiet({ peak, rmsDb }: NoiseFrame): void {
    if (peak > 0 && rmsDb < this.noiseFloorDb - QUIET_MARGIN_DB) this.noiseFloorDb = rmsDb;
  }

  moveFloorToward(levelDb: number): void {
    this.noiseFloorDb += (levelDb - this.noiseFloorDb) * this.#options.noiseFloorSmoothing;
  }
}
