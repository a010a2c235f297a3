// The state of a stop that finishes the last sentences: first the provider translates, then the voice plays, each within a limit.
import { LAST_WORDS_LIMIT_MS } from '../../../src/shared/session-control/start-and-stop.ts';
import type { Timer, Timers } from '../../../src/shared/timers.ts';
import { elapsedMs } from '../events/rounding.ts';
import { ExpeditableWait } from '../expeditable-wait.ts';

/** For a player that hangs. While it gets on, it has as long again, until the other limit has passed too. */
const PLAYBACK_LIMIT_MS = 15_000;

type TranslationEnd = 'finished' | 'timeout' | 'socket_closed' | 'empty';

export interface StopDrainResult {
  readonly reason: TranslationEnd | 'user_immediate' | 'not_connected';
  readonly waitedMs: number;
  readonly newSourceFinals: number;
  readonly flushedAudioMs: number;
}

export interface DrainClock {
  readonly now: () => number;
  readonly timers: Timers;
}

export interface DrainedFigures {
  readonly owesSpeech: () => boolean;
  /** Grows with every piece of voice or subtitle that the audience gets. */
  readonly delivered: () => number;
  /** Grows with every piece of voice that the audience misses: the output device is gone, or the separate voice is. */
  readonly unheard: () => number;
}

export class FinishDrain {
  readonly #clock: DrainClock;
  readonly #figures: DrainedFigures;
  readonly #startedAtMs: number;
  readonly #unheardBefore: number;
  readonly #delay: ExpeditableWait;
  readonly #result = Promise.withResolvers<StopDrainResult>();
  #phase: 'upstream' | 'audio' | 'done' = 'upstream';
  #deadline: Timer;
  #finishGeneration = 0;
  #finishSentAtMs = 0;
  #askedAnew = false;
  #triesAgain = false;
  #reason: TranslationEnd = 'finished';
  #sourceFinals = 0;
  #audioMs = 0;
  #leftSpeech = false;

  constructor(clock: DrainClock, figures: DrainedFigures) {
    this.#clock = clock;
    this.#figures = figures;
    this.#startedAtMs = clock.now();
    this.#unheardBefore = figures.unheard();
    this.#delay = new ExpeditableWait(clock.timers);
    this.#deadline = clock.timers.setTimer(() => this.#end('timeout'), LAST_WORDS_LIMIT_MS);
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

  /** A second connection has to finish what the first one did not. */
  get askedAnew(): boolean {
    return this.#askedAnew;
  }

  /** A sound provider has heard nobody where the last words may be. Another connection may, but is worth no wait. */
  get triesAgain(): boolean {
    return this.#triesAgain;
  }

  /** How long ago the finish was sent. */
  get finishWaitedMs(): number {
    return this.#clock.now() - this.#finishSentAtMs;
  }

  /** It has ended before all that was said was translated, played and heard. */
  get leftSpeech(): boolean {
    return this.#leftSpeech;
  }

  get result(): Promise<StopDrainResult> {
    return this.#result.promise;
  }

  markFinishSent(generation: number): void {
    this.#finishGeneration = generation;
    this.#finishSentAtMs = this.#clock.now();
  }

  /** The connection went before the provider was through, so the next one gets the finish. */
  finishLost(): void {
    this.#finishGeneration = 0;
    this.#askedAnew = true;
  }

  tryAgain(): void {
    this.#askedAnew = this.#triesAgain = true;
  }

  /** The other connection has found the last words, so they are owed. */
  heardSomebody(): void {
    this.#triesAgain = false;
  }

  providerFinished(generation: number): void {
    if (this.receiving && this.finishSent && generation === this.#finishGeneration) this.translated('finished');
  }

  /** No translation is due any more. What has come is still played. */
  translated(reason: TranslationEnd): void {
    if (!this.receiving) return;
    this.#reason = reason;
    this.#enter('audio');
    this.#limitPlayback();
  }

  /** The provider will not take the rest. What has come is still played. */
  leaveUntranslated(): void {
    this.#leftSpeech = this.#figures.owesSpeech();
    this.translated('timeout');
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

  audioPlayed(): void {
    if (this.playingAudio) this.#end(this.#reason);
  }

  /** One delay at a time. It ends early when the phase changes. */
  async delay(durationMs: number): Promise<void> {
    if (this.active) await this.#delay.wait(durationMs);
  }

  #enter(phase: 'audio' | 'done'): void {
    this.#phase = phase;
    this.#clock.timers.clearTimer(this.#deadline);
    this.#delay.cancel();
  }

  #limitPlayback(): void {
    const { now, timers } = this.#clock;
    const delivered = this.#figures.delivered();
    this.#deadline = timers.setTimer(() => {
      const getsOn = this.#figures.delivered() > delivered && now() - this.#startedAtMs < LAST_WORDS_LIMIT_MS;
      if (getsOn) return this.#limitPlayback();
      this.#end(this.#reason);
      this.#leftSpeech = true;
    }, PLAYBACK_LIMIT_MS);
  }

  #end(reason: StopDrainResult['reason']): void {
    const { owesSpeech, unheard } = this.#figures;
    this.#leftSpeech ||= (this.receiving && owesSpeech()) || unheard() > this.#unheardBefore;
    this.#enter('done');
    const waitedMs = elapsedMs(this.#startedAtMs, this.#clock.now());
    this.#result.resolve({ reason, waitedMs, newSourceFinals: this.#sourceFinals, flushedAudioMs: this.#audioMs });
  }
}
