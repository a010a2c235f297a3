// Counts how often something happened within the last minute.

const MINUTE_MS = 60_000;

export class MinuteWindow {
  #times: number[] = [];

  /** What is exactly one minute old no longer counts. */
  countAt(now: number): number {
    while (this.#times.length > 0 && now - this.#times[0]! >= MINUTE_MS) this.#times.shift();
    return this.#times.length;
  }

  add(time: number): void {
    this.#times.push(time);
  }

  clear(): void {
    this.#times = [];
  }
}
