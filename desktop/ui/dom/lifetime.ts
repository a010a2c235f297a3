// Lifetimes are `AbortSignal`s: a screen, dialog or request gets one, and its listeners and timers end with it.
import { systemTimers, type Timers } from '../../src/shared/timers.ts';

/** Runs `cleanUp` when the lifetime ends, or at once if it is over. Returns a function that withdraws it. */
export function whenEnded(signal: AbortSignal | undefined, cleanUp: () => void): () => void {
  if (signal?.aborted) cleanUp();
  else signal?.addEventListener('abort', cleanUp, { once: true });
  return () => signal?.removeEventListener('abort', cleanUp);
}

/** One lifetime at a time, for "the latest request wins" when that request also owns listeners or timers. */
export class LatestLifetime {
  readonly #parent: AbortSignal | undefined;
  #current: AbortController | null = null;

  /** Every lifetime also ends with `parent`. */
  constructor(parent?: AbortSignal) {
    this.#parent = parent;
  }

  /** Ends the current lifetime and begins the next. */
  renew(): AbortSignal {
    this.end();
    this.#current = new AbortController();
    return this.#parent ? AbortSignal.any([this.#parent, this.#current.signal]) : this.#current.signal;
  }

  end(): void {
    this.#current?.abort();
  }
}

interface TimerOptions {
  readonly signal: AbortSignal;
  readonly timers?: Timers;
}

export function runAfter(delayMs: number, run: () => void, { signal, timers = systemTimers }: TimerOptions): void {
  const timer = timers.setTimer(() => {
    withdraw();
    run();
  }, delayMs);
  const withdraw = whenEnded(signal, () => timers.clearTimer(timer));
}

export function runEvery(intervalMs: number, run: () => void, { signal, timers = systemTimers }: TimerOptions): void {
  const timer = timers.setRepeatingTimer(run, intervalMs);
  whenEnded(signal, () => timers.clearTimer(timer));
}
