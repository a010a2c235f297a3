// The state of a stop that finishes the last sentences: first the provider translates, then the voice plays, each within a limit.
import type { Timer, Timers } from '../../../src/shared/timers.ts';
import { ExpeditableWait } from '../../audio/upload/reconnect-tools.ts';
import { elapsedMs } from '../events/rounding.ts';

const UPSTREAM_LIMIT_MS = 120_000;
const PLAYBACK_LIMIT_MS = 15_000;

export interface StopDrainResult {
  readonly reason: 'finished' | 'timeout' | 'socket_closed' | 'user_immediate' | 'not_connected' | 'empty';
  readonly waitedMs: number;
  readonly newSourceFinals: number;
  readonly flushedAudioMs: number;
}

interface DrainClock {
  readonly now: () => number;
  readonly timers: Timers;
}

export class FinishDrain {
  readonly #clock: DrainClock;
  readonly #startedAtMs: number;
  readonly #delay: ExpeditableWait;
  readonly #upstream = Promise.withResolvers<void>();
  readonly #result = Promise.withResolvers<StopDrainResult>();
  #phase: 'upstream' | 'audio' | 'done' = 'upstream';
  #deadline: Timer;
  #finishGeneration = 0;
  #sourceFinals = 0;
  #audioMs = 0;

  constructor(clock: DrainClock) {
    this.#clock = clock;
    this.#startedAtMs = clock.now();
    this.#delay = new ExpeditableWait(clock.timers);
    this.#deadline = clock.timers.setTimer(() => this.#end('timeout'), UPSTREAM_LIMIT_MS);
  }

  get active(): boolean {
    return this.#phase !== 'done';
  }

  get receiving(): boolean {
    return this.#phase === 'upstream';
  }

  get playingAudio(): boolean {
    return this.#phase === 'audio';
  }

  get finishSent(): boolean {
    return this.#finishGeneration > 0;
  }

  /** Resolves when the provider has finished, or the drain has ended before that. */
  get upstream(): Promise<void> {
    return this.#upstream.promise;
  }

  get result(): Promise<StopDrainResult> {
    return this.#result.promise;
  }

  markFinishSent(generation: number): void {
    this.#finishGeneration = generation;
  }

  providerFinished(generation: number): void {
    if (!this.#awaitsAnswerOf(generation)) return;
    this.#enter('audio');
    this.#deadline = this.#clock.timers.setTimer(() => this.#end('finished'), PLAYBACK_LIMIT_MS);
  }

  /** A close after the provider has finished is no fault, and the voice plays on. */
  socketClosed(generation: number): void {
    if (this.#awaitsAnswerOf(generation)) this.#end('socket_closed');
  }

  sourceFinal(): void {
    this.#sourceFinals++;
  }

  audioSent(durationMs: number): void {
    this.#audioMs += durationMs;
  }

  immediately(): void {
    this.#end('user_immediate');
  }

  notConnected(): void {
    this.#end('not_connected');
  }

  empty(): void {
    this.#end('empty');
  }

  audioPlayed(): void {
    if (this.playingAudio) this.#end('finished');
  }

  /** One delay at a time. It ends early when the phase changes. */
  async delay(durationMs: number): Promise<void> {
    if (this.active) await this.#delay.wait(durationMs);
  }

  #awaitsAnswerOf(generation: number): boolean {
    return this.receiving && this.finishSent && generation === this.#finishGeneration;
  }

  #enter(phase: 'audio' | 'done'): void {
    this.#phase = phase;
    this.#clock.timers.clearTimer(this.#deadline);
    this.#delay.cancel();
    this.#upstream.resolve();
  }

  #end(reason: StopDrainResult['reason']): void {
    this.#enter('done');
    const waitedMs = elapsedMs(this.#startedAtMs, this.#clock.now());
    this.#result.resolve({ reason, waitedMs, newSourceFinals: this.#sourceFinals, flushedAudioMs: this.#audioMs });
  }
}
