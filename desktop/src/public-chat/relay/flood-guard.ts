// Holds the relay to a pace that the host can take: its event loop also carries the voice.

const SECOND_MS = 1000;
/** Comments, and changes of the room. Nobody could read more. */
const EVENTS_A_SECOND = 50;
/** For all frames together: likes and gifts come in crowds, and must not crowd out the comments. */
const BYTES_A_SECOND = 512 * 1024;

export class FloodGuard {
  readonly #now: () => number;
  #since = -Infinity;
  #bytes = 0;
  #events = 0;

  constructor(now: () => number) {
    this.#now = now;
  }

  /** To be asked before a frame is read, because the reading is work too. */
  admitsFrame({ length }: Buffer): boolean {
    const time = this.#now();
    if (time - this.#since >= SECOND_MS) {
      this.#since = time;
      this.#bytes = this.#events = 0;
    }
    this.#bytes += length;
    return this.#bytes <= BYTES_A_SECOND;
  }

  admitsEvent(): boolean {
    return ++this.#events <= EVENTS_A_SECOND;
  }
}
