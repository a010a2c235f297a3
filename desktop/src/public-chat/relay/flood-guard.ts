// Holds the relay to a pace that the host can take: its event loop also carries the voice.
import { MAX_FRAME_BYTES } from './relay-frames.ts';

export const SECOND_MS = 1000;
/** Comments, and changes of the room. Nobody could read more. */
const EVENTS_A_SECOND = 50;
/** So many known comments cost little. The relay repeats them after a reconnect, before those that were missed. */
const REPEATS_A_SECOND = 200;
/** For all frames together: likes and gifts come in crowds, and must not crowd out the comments. */
const BYTES_A_SECOND = 512 * 1024;
/** Pings and empty frames carry nothing to count, but a million of them keeps the host busy for a second. */
const FRAMES_A_SECOND = 5000;

export class FloodGuard {
  readonly #now: () => number;
  #since = -Infinity;
  #frames = 0;
  #bytes = 0;
  #events = 0;
  #repeats = 0;

  constructor(now: () => number) {
    this.#now = now;
  }

  /** So many frames came in this second that no more should be taken from the line. */
  get isSwamped(): boolean {
    return this.#frames > FRAMES_A_SECOND;
  }

  /** To be asked before a frame is read, because the reading is work too. */
  admitsFrame({ length }: Buffer): boolean {
    const time = this.#now();
    if (time - this.#since >= SECOND_MS) {
      this.#since = time;
      this.#frames = this.#bytes = this.#events = this.#repeats = 0;
    }
    this.#frames++;
    // An oversize frame is never read.
    if (length <= MAX_FRAME_BYTES) this.#bytes += length;
    return this.#bytes <= BYTES_A_SECOND && !this.isSwamped;
  }

  admitsEvent(): boolean {
    return ++this.#events <= EVENTS_A_SECOND;
  }

  /** The admitted comment was known, and leaves its place to a new one. */
  noteRepeat(): void {
    if (++this.#repeats <= REPEATS_A_SECOND) this.#events--;
  }
}
