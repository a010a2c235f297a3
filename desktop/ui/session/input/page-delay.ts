// How long sound, and all else that comes for this page, had to wait for it: long only on a computer that is too busy.
import type { Timer } from '../../../src/shared/timers.ts';
import type { SessionContext } from '../session-context.ts';

/** Late sound comes all at once, and the last of it is on time again. */
const REMEMBERED_MS = 10_000;
/** The browser keeps half a minute of sound for a busy page. What is older has slept with the computer. */
const LONGEST_MS = 60_000;
const CHECK_MS = 1000;

export class PageDelay {
  readonly #ctx: Pick<SessionContext, 'now' | 'timers'>;
  /** Those of the last seconds without a longer one after them, so the first is the longest. */
  #delays: readonly { readonly ms: number; readonly atMs: number }[] = [];
  #checks: Timer | null = null;
  #checkedAtMs = 0;

  constructor(ctx: Pick<SessionContext, 'now' | 'timers'>) {
    this.#ctx = ctx;
  }

  /** Of the last seconds. */
  get longestMs(): number {
    return Math.max(this.#delays[0]?.ms ?? 0, this.#timerLateMs);
  }

  /** A busy page may still hear the microphone in time, and a provider's answers many seconds late, like its timers. */
  get #timerLateMs(): number {
    const lateMs = this.#ctx.now() - this.#checkedAtMs - CHECK_MS;
    return this.#checks && lateMs > 0 && lateMs < LONGEST_MS ? lateMs : 0;
  }

  start(): void {
    const { now, timers } = this.#ctx;
    this.#checkedAtMs = now();
    this.#checks ??= timers.setRepeatingTimer(() => {
      this.note(this.#timerLateMs);
      this.#checkedAtMs = now();
    }, CHECK_MS);
  }

  stop(): void {
    this.#ctx.timers.clearTimer(this.#checks);
    this.#checks = null;
  }

  /** Only the next one ends those that are over: while the page stands still, it is as busy as before. */
  note(ms: number): void {
    if (ms >= LONGEST_MS) return;
    const atMs = this.#ctx.now();
    const longer = this.#delays.filter((delay) => delay.ms > ms && atMs - delay.atMs < REMEMBERED_MS);
    this.#delays = [...longer, { ms, atMs }];
  }
}
