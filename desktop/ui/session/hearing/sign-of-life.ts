// The question whether a silent provider hangs, or has nothing to say: it is told to finish, which only one that hangs does not
// answer.
import { BUSY_FINISHES_WITHIN_MS, FINISHES_WITHIN_MS } from './assumptions.ts';

export class SignOfLife {
  #askedAtMs: number | null = null;
  #patienceMs = FINISHES_WITHIN_MS;

  get isAwaited(): boolean {
    return this.#askedAtMs !== null;
  }

  /** From then on it has nothing else to do. */
  awaitFrom(atMs: number): void {
    this.#askedAtMs = atMs;
  }

  /** The answer has not come in time. */
  isOverdue(nowMs: number): boolean {
    return this.#askedAtMs !== null && nowMs - this.#askedAtMs >= this.#patienceMs;
  }

  /** The connection is given up for it. It may only have been busy, and then the next ones are as well. */
  noteHang(): void {
    this.#patienceMs = BUSY_FINISHES_WITHIN_MS;
  }

  /** A new connection has not been asked. */
  forget(): void {
    this.#askedAtMs = null;
  }
}
