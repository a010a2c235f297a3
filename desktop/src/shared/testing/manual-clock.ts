// A clock that moves only when a test says so. Pass it as `timers`, and its `now` as `now`.
import { setImmediate as promisesSettled } from 'node:timers/promises';
import type { Timer, Timers } from '../timers.ts';

interface PendingTimer {
  dueAt: number;
  readonly intervalMs: number | null;
  readonly run: () => void;
}

export class ManualClock implements Timers {
  #time: number;
  readonly #pending = new Set<PendingTimer>();

  constructor(startMs = 0) {
    this.#time = startMs;
  }

  readonly now = () => this.#time;

  get pendingTimers(): number {
    return this.#pending.size;
  }

  setTimer(run: () => void, delayMs: number): Timer {
    return this.#add({ dueAt: this.#time + Math.max(0, delayMs), intervalMs: null, run });
  }

  setRepeatingTimer(run: () => void, intervalMs: number): Timer {
    return this.#add({ dueAt: this.#time + intervalMs, intervalMs, run });
  }

  clearTimer(timer: Timer | null | undefined): void {
    this.#pending.delete(timer as PendingTimer);
  }

  /** Runs every timer that falls due, each at its own time. */
  tick(durationMs: number): void {
    const end = this.#time + durationMs;
    while (this.#runNext(end));
    this.#time = end;
  }

  /** Like `tick`, and lets waiting promises go on before and after each timer. */
  async advance(durationMs: number): Promise<void> {
    const end = this.#time + durationMs;
    do await promisesSettled();
    while (this.#runNext(end));
    this.#time = end;
  }

  /** The computer stands still. Every timer that fell due meanwhile runs once, with the next `tick` or `advance`. */
  freeze(durationMs: number): void {
    this.#time += durationMs;
    for (const timer of this.#pending) timer.dueAt = Math.max(timer.dueAt, this.#time);
  }

  #add(timer: PendingTimer): Timer {
    this.#pending.add(timer);
    return timer;
  }

  #runNext(end: number): boolean {
    let next: PendingTimer | undefined;
    for (const timer of this.#pending) if (timer.dueAt <= end && (!next || timer.dueAt < next.dueAt)) next = timer;
    if (!next) return false;
    this.#time = next.dueAt;
    if (next.intervalMs === null) this.#pending.delete(next);
    else next.dueAt += next.intervalMs;
    next.run();
    return true;
  }
}
