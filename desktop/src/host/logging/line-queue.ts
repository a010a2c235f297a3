// The log lines waiting to be appended. They are stored as bytes outside the heap: every garbage collection would copy
// thousands of strings, and that would delay live audio.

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

  /**
   * Takes a line that fits the limit and ends with its only line feed. Returns how many old lines were dropped to make
   * room.
   */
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
