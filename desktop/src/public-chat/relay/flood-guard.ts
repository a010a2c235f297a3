// Holds the relay to a pace that the host can take: its event loop also carries the voice.

const SECOND_MS = 1000;
/** More than anybody could read. */
const COMMENTS_A_SECOND = 50;
/** For all frames together. Likes and gifts come in crowds, and must not crowd out the comments. */
const BYTES_A_SECOND = 512 * 1024;

export class FloodGuard {
  readonly #now: () => number;
  #since = -Infinity;
  #bytes = 0;
  #comments = 0;

  constructor(now: () => number) {
    this.#now = now;
  }

  /** To be asked before a frame is read, because the reading is work too. */
  admitsFrame({ length }: Buffer): boolean {
    const time = this.#now();
    if (time - this.#since >= SECOND_MS) {
      this.#since = time;
      this.#bytes = this.#comments = 0;
    }
    this.#bytes += length;
    return this.#bytes <= BYTES_A_SECOND;
  }

  admitsComment(): boolean {
    return ++this.#comments <= COMMENTS_A_SECOND;
  }
}
