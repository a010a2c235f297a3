// The log lines that wait for the next append. They wait as bytes outside the heap: thousands of waiting strings would
// be copied by every garbage collection, and the live sound would wait for that.

const LINE_FEED = 0x0a;

export interface Batch {
  readonly content: Buffer;
  readonly lines: number;
}

export class LineQueue {
  readonly #maxBytes: number;
  /** Twice the limit, so that a full queue is moved back to the start only once in a while. */
  readonly #space: Buffer;
  #start = 0;
  bytes = 0;
  length = 0;

  constructor(maxBytes: number) {
    this.#maxBytes = maxBytes;
    this.#space = Buffer.allocUnsafe(2 * maxBytes);
  }

  /** Takes a line that fits the limit and ends with its only line feed. Gives the number of old lines that made room. */
  add(line: string, lineBytes: number): number {
    let evicted = 0;
    for (; this.bytes + lineBytes > this.#maxBytes; evicted++) this.#evictOldest();
    if (this.#start > this.#maxBytes) {
      this.#space.copyWithin(0, this.#start, this.#start + this.bytes);
      this.#start = 0;
    }
    this.bytes += this.#space.write(line, this.#start + this.bytes);
    this.length++;
    return evicted;
  }

  takeAll(): Batch {
    const batch = { content: Buffer.copyBytesFrom(this.#space, this.#start, this.bytes), lines: this.length };
    this.#start = this.bytes = this.length = 0;
    return batch;
  }

  #evictOldest(): void {
    const next = this.#space.indexOf(LINE_FEED, this.#start) + 1;
    this.bytes -= next - this.#start;
    this.#start = next;
    this.length--;
  }
}
