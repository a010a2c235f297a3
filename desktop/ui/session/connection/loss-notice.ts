// The news that speech was lost. An outage hides it, and it is shown for the rest of its time afterwards.

/** The seller may be busy with a customer. */
const SHOWN_FOR_MS = 60_000;

export class LossNotice {
  #sinceMs = -Infinity;
  #hiddenAtMs: number | null = null;

  isShown(nowMs: number): boolean {
    return nowMs - this.#sinceMs < SHOWN_FOR_MS;
  }

  begin(nowMs: number): void {
    this.#sinceMs = nowMs;
    this.#hiddenAtMs = null;
  }

  hide(nowMs: number): void {
    if (this.isShown(nowMs)) this.#hiddenAtMs ??= nowMs;
  }

  goOn(nowMs: number): void {
    this.#sinceMs += nowMs - (this.#hiddenAtMs ?? nowMs);
    this.#hiddenAtMs = null;
  }
}
