// The question whether a silent provider hangs, or has nothing to say: it is told to finish, which only one that hangs does not
// answer.

/** A provider that has not answered the finish by then hangs. */
export const FINISH_ANSWER_MS = 3000;
/** Or it is only busy, and each new connection would be given up as well: so after the first, they get this long. */
const BUSY_FINISH_ANSWER_MS = 8000;

export class SignOfLife {
  #askedAtMs: number | null = null;
  #patienceMs = FINISH_ANSWER_MS;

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

  /** The connection is given up for it. */
  noteHang(): void {
    this.#patienceMs = BUSY_FINISH_ANSWER_MS;
  }

  /** A new connection has not been asked. */
  forget(): void {
    this.#askedAtMs = null;
  }
}
