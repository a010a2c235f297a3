// Keeps queued speech and subtitles in order, through every change of the connection. It drops what is queued at a stop, and
// what was queued of a sentence that is withdrawn.
import { SerialQueue } from '../../../src/shared/async.ts';
import { BoundedSet } from '../../../src/shared/bounded.ts';
import type { Timers } from '../../../src/shared/timers.ts';
import { ExpeditableWait } from '../expeditable-wait.ts';

/** More than can wait in the two queues. */
const REMEMBERED_WITHDRAWALS = 256;

type Step = () => void | Promise<void>;

export class OutputGate {
  readonly #speechGateChain = new SerialQueue();
  readonly #subtitleDisplayChain = new SerialQueue();
  readonly #withdrawn = new BoundedSet<string>(REMEMBERED_WITHDRAWALS);
  readonly #hold: ExpeditableWait;
  #stopping = false;

  constructor(timers: Timers) {
    this.#hold = new ExpeditableWait(timers);
  }

  /** The output is sealed for good. During the drain of a stop this is still false. */
  get stopping(): boolean {
    return this.#stopping;
  }

  /** No more of this sentence may reach the audience: it was wrong, or it will come again from the next connection. */
  withdraw(cueKey: string): void {
    this.#withdrawn.add(cueKey);
  }

  /** A step must ask this again after each of its waits. */
  letsThrough(cueKey = ''): boolean {
    return !this.#stopping && !this.#withdrawn.has(cueKey);
  }

  queueSpeech(step: Step): Promise<void> {
    return this.#queue(this.#speechGateChain, step);
  }

  queueDisplay(step: Step): Promise<void> {
    return this.#queue(this.#subtitleDisplayChain, step);
  }

  /** For the display step that is running. It ends early with the session. */
  async hold(durationMs: number): Promise<void> {
    if (!this.#stopping) await this.#hold.wait(durationMs);
  }

  /** A speech step may queue a display step, so the order of the two waits matters. */
  async settled(): Promise<void> {
    await this.#speechGateChain.idle();
    await this.#subtitleDisplayChain.idle();
  }

  seal(): void {
    this.#stopping = true;
    this.#hold.cancel();
  }

  #queue(chain: SerialQueue, step: Step): Promise<void> {
    return chain.run(() => (this.#stopping ? undefined : step()));
  }
}
