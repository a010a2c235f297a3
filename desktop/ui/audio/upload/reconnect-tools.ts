// Helpers for reconnecting to a provider: detecting a stall, waiting for the next attempt, timing an attempt out.
import { unlessAborted } from '../../../src/shared/async.ts';
import { systemTimers, type Timer, type Timers } from '../../../src/shared/timers.ts';
import { rootMeanSquare } from '../microphone/chunk-health.ts';
import { MICROPHONE_SAMPLE_RATE } from '../pcm16.ts';

export const TRANSLATION_ATTEMPT_TIMEOUT_MS = 20_000;
export const RECONNECT_EXPEDITE_MS = 300;
export const UPSTREAM_STALL_TIMEOUT_MS = 12_000;
export const UPSTREAM_STALL_VOICED_MS = 10_000;
export const UPSTREAM_STALL_VOICED_RMS = 200;
export const UPSTREAM_STALL_RECENT_VOICE_MS = 1000;

/** A provider has stalled when it stays silent while the presenter has been talking for long, and still is. */
export class ResponseStallDetector {
  #lastMessageAt = 0;
  #voicedMs = 0;
  #lastVoicedAt = -Infinity;

  message(nowMs: number): void {
    this.#lastMessageAt = nowMs;
    this.#voicedMs = 0;
    this.#lastVoicedAt = -Infinity;
  }

  /** `isSpeech` counts a chunk of a quiet microphone, too. */
  sent(pcm: Int16Array, nowMs: number, replay = false, isSpeech = false): void {
    if (replay || !(isSpeech || rootMeanSquare(pcm) >= UPSTREAM_STALL_VOICED_RMS)) return;
    this.#voicedMs += (1000 * pcm.length) / MICROPHONE_SAMPLE_RATE;
    this.#lastVoicedAt = nowMs;
  }

  stalled(nowMs: number): boolean {
    return (
      this.#voicedMs >= UPSTREAM_STALL_VOICED_MS &&
      nowMs - this.#lastMessageAt >= UPSTREAM_STALL_TIMEOUT_MS &&
      nowMs - this.#lastVoicedAt <= UPSTREAM_STALL_RECENT_VOICE_MS
    );
  }
}

/** One wait at a time. It can be ended early, for example when the network comes back. */
export class ExpeditableWait {
  readonly #timers: Timers;
  #timer: Timer | null = null;
  #complete: ((elapsed: boolean) => void) | null = null;

  constructor(timers = systemTimers) {
    this.#timers = timers;
  }

  /** Resolves to false when the wait was cancelled or replaced by another one. */
  wait(ms: number): Promise<boolean> {
    this.cancel();
    return new Promise((resolve) => {
      this.#complete = resolve;
      this.#endIn(ms);
    });
  }

  /** Returns false when no wait is running. */
  expedite(ms = RECONNECT_EXPEDITE_MS): boolean {
    if (this.#complete) this.#endIn(ms);
    return this.#complete !== null;
  }

  cancel(): void {
    this.#end(false);
  }

  #endIn(ms: number): void {
    this.#timers.clearTimer(this.#timer);
    this.#timer = this.#timers.setTimer(() => this.#end(true), ms);
  }

  #end(elapsed: boolean): void {
    this.#timers.clearTimer(this.#timer);
    this.#complete?.(elapsed);
    this.#timer = this.#complete = null;
  }
}

const abortFailure = ({ reason }: AbortSignal) =>
  reason instanceof Error ? reason : new Error('session-start-cancelled');

/** Runs one connection attempt, and fails as soon as the controller is aborted: by its owner, or by the time limit. */
export async function withAttemptTimeout<Result>(
  run: (signal: AbortSignal) => Promise<Result>,
  controller: AbortController,
  timers = systemTimers,
): Promise<Result> {
  const { signal } = controller;
  const timer = timers.setTimer(
    () => controller.abort(new Error('translation-attempt-timeout')),
    TRANSLATION_ATTEMPT_TIMEOUT_MS,
  );
  async function attempt(): Promise<Result> {
    // Starts one microtask later, so that an owner who aborts at once never opens a socket.
    await Promise.resolve();
    signal.throwIfAborted();
    return run(signal);
  }
  try {
    return await unlessAborted(attempt, signal);
  } catch (error) {
    throw signal.aborted ? abortFailure(signal) : error;
  } finally {
    timers.clearTimer(timer);
  }
}
