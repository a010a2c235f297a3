// Whether the session's end has begun. Many parts then take nothing new, but still finish what was said.
import { START_CANCELLED } from '../session-context.ts';
import { FinishDrain, type DrainClock, type DrainedFigures } from './finish-drain.ts';

export class SessionEnding {
  readonly #begun = new AbortController();
  #drain: FinishDrain | null = null;

  /** True from the first call of `stop` on, also while the last sentences are still being translated. */
  get begun(): boolean {
    return this.signal.aborted;
  }

  get signal(): AbortSignal {
    return this.#begun.signal;
  }

  /** Null unless the stop finishes the last sentences. */
  get drain(): FinishDrain | null {
    return this.#drain;
  }

  begin(): void {
    this.#begun.abort();
  }

  beginDrain(clock: DrainClock, figures: DrainedFigures): FinishDrain {
    this.#drain = new FinishDrain(clock, figures);
    return this.#drain;
  }

  assertStartAllowed(): void {
    if (this.begun) throw new Error(START_CANCELLED);
  }
}
