// Keeps queued speech and subtitles in order, and makes all that is queued stale at a handoff, a fault or a stop.
import { SerialQueue } from '../../../src/shared/async.ts';
import type { Timers } from '../../../src/shared/timers.ts';
import { ExpeditableWait } from '../../audio/upload/reconnect-tools.ts';

type Step = () => void | Promise<void>;

/** The queued output of one provider stream. A step must check `current` again after each of its waits. */
class OutputEpoch {
  readonly number: number;
  readonly #speechGateChain = new SerialQueue();
  readonly #subtitleDisplayChain = new SerialQueue();
  readonly #hold: ExpeditableWait;
  #current = true;
  #waitingSteps = 0;

  constructor(number: number, timers: Timers) {
    this.number = number;
    this.#hold = new ExpeditableWait(timers);
  }

  get current(): boolean {
    return this.#current;
  }

  /** A step is queued and has not begun, so the audience would miss it if the epoch ended now. */
  get hasWaitingSteps(): boolean {
    return this.#waitingSteps > 0;
  }

  queueSpeech(step: Step): Promise<void> {
    return this.#queue(this.#speechGateChain, step);
  }

  queueDisplay(step: Step): Promise<void> {
    return this.#queue(this.#subtitleDisplayChain, step);
  }

  /** For the display step that is running. It ends early with the epoch. */
  async hold(durationMs: number): Promise<void> {
    if (this.#current) await this.#hold.wait(durationMs);
  }

  /** A speech step may queue a display step, so the order of the two waits matters. */
  async settled(): Promise<void> {
    await this.#speechGateChain.idle();
    await this.#subtitleDisplayChain.idle();
  }

  end(): void {
    this.#current = false;
    this.#hold.cancel();
  }

  #queue(chain: SerialQueue, step: Step): Promise<void> {
    this.#waitingSteps++;
    return chain.run(() => {
      this.#waitingSteps--;
      return this.#current ? step() : undefined;
    });
  }
}

export class OutputGate {
  readonly #timers: Timers;
  #epoch: OutputEpoch;
  #stopping = false;

  constructor(timers: Timers) {
    this.#timers = timers;
    this.#epoch = new OutputEpoch(0, timers);
  }

  get epoch(): OutputEpoch {
    return this.#epoch;
  }

  /** The output is sealed for good. During the drain of a stop this is still false. */
  get stopping(): boolean {
    return this.#stopping;
  }

  advance(): void {
    this.#epoch.end();
    this.#epoch = new OutputEpoch(this.#epoch.number + 1, this.#timers);
  }

  seal(): void {
    this.#stopping = true;
    this.#epoch.end();
  }
}
