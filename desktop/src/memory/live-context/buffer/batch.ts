// One call of the organizer over the sources that have gathered. It ends once, and possibly before the call does.
import type { LiveContextOutcome } from '../../../shared/memory/session-memory-types.ts';
import type { Timer, Timers } from '../../../shared/timers.ts';
import type { LiveContextSource, Organize } from './records.ts';

export interface BatchOptions {
  readonly timeoutMs: number;
  readonly timers: Timers;
  readonly onEnd: (outcome: LiveContextOutcome) => void;
}

export class LiveContextBatch {
  readonly sources: readonly LiveContextSource[];
  readonly #options: BatchOptions;
  readonly #timer: Timer;
  readonly #call = new AbortController();
  readonly #completion = Promise.withResolvers<{ readonly outcome: LiveContextOutcome }>();
  #ended = false;

  constructor(sources: readonly LiveContextSource[], options: BatchOptions) {
    this.sources = sources;
    this.#options = options;
    this.#timer = options.timers.setTimer(() => this.abort('timeout'), options.timeoutMs);
  }

  get ended(): boolean {
    return this.#ended;
  }

  get completion() {
    return this.#completion.promise;
  }

  /** Begins after the current step, unless the batch has ended by then. Returns undefined when there is no result. */
  async call(organize: Organize): Promise<{ readonly result: unknown } | undefined> {
    await Promise.resolve();
    if (this.#ended) return undefined;
    try {
      const sources = this.sources.map((source) => ({ ...source }));
      return { result: await organize({ sources, signal: this.#call.signal }) };
    } catch {
      // The outcome "failed" is all that is reported: the error may quote what the seller said.
      return undefined;
    }
  }

  end(outcome: LiveContextOutcome): void {
    if (this.#ended) return;
    this.#ended = true;
    this.#options.timers.clearTimer(this.#timer);
    this.#options.onEnd(outcome);
    this.#completion.resolve({ outcome });
  }

  abort(outcome: 'timeout' | 'cancelled'): void {
    this.end(outcome);
    this.#call.abort();
  }
}
