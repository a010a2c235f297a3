// Holds a translation final for a moment until the source final with the same times has come, and passes each on only once.
import { BoundedSet } from '../../../../src/shared/bounded.ts';
import type { Timer } from '../../../../src/shared/timers.ts';
import type { NormalizedProviderEvent } from '../../provider-events/provider-event.ts';
import type { SessionContext } from '../../session-context.ts';
import { TIMED_FINAL_TOMBSTONE_LIMIT, TIMED_FINAL_WAIT_CAPACITY, TIMED_FINAL_WAIT_MS } from '../../session-policy.ts';

const boundedCapacity = TIMED_FINAL_WAIT_CAPACITY;
/** After so many waits in vain, the provider does not give a sentence and its translation the same times. */
const MOST_IN_VAIN = 3;

export class TimedFinals {
  readonly #ctx: SessionContext;
  readonly #passOn: (final: NormalizedProviderEvent) => void;
  /** By timing key, oldest first. */
  readonly #held = new Map<string, { readonly final: NormalizedProviderEvent; readonly timer: Timer }>();
  readonly #passedKeys = new BoundedSet<string>(TIMED_FINAL_TOMBSTONE_LIMIT);
  /** The waits in a row that no source has ended. */
  #inVain = 0;

  constructor(ctx: SessionContext, passOn: (final: NormalizedProviderEvent) => void) {
    this.#ctx = ctx;
    this.#passOn = passOn;
  }

  get holding(): boolean {
    return this.#held.size > 0;
  }

  accept(key: string, final: NormalizedProviderEvent, sourceHasCome: boolean): void {
    const { events } = this.#ctx;
    if (this.#passedKeys.has(key)) return events.record('provider.timed_translation_final_replay_ignored');
    if (this.#held.has(key)) return events.record('provider.timed_translation_final_wait_duplicate_ignored');
    if (sourceHasCome) this.#inVain = 0;
    else if (this.#inVain < MOST_IN_VAIN) return this.#hold(key, final);
    this.end();
    this.#pass(key, final);
  }

  /** A source has come. Its translation may wait for it, or may have gone first. */
  noteSource(key: string): void {
    if (this.#held.has(key) || this.#passedKeys.has(key)) this.#inVain = 0;
    this.release(key);
  }

  /** The finals before it go first. Sources come in order, so theirs are missing, or were cut at other places. */
  release(key: string): void {
    if (!this.#held.has(key)) return;
    for (const [heldKey, { final, timer }] of this.#held) {
      this.#held.delete(heldKey);
      this.#ctx.timers.clearTimer(timer);
      this.#pass(heldKey, final);
      if (heldKey === key) return;
    }
  }

  /** No source will come any more for what waits. */
  end(): void {
    for (const key of [...this.#held.keys()]) this.release(key);
  }

  /** The finals that are held are never passed on. */
  discard(): void {
    for (const [key, { timer }] of this.#held) {
      this.#ctx.timers.clearTimer(timer);
      this.#passedKeys.add(key);
    }
    this.#held.clear();
  }

  #pass(key: string, final: NormalizedProviderEvent): void {
    this.#passedKeys.add(key);
    this.#passOn(final);
  }

  #hold(key: string, final: NormalizedProviderEvent): void {
    const { events, timers } = this.#ctx;
    if (this.#held.size >= boundedCapacity) {
      this.release(this.#held.keys().next().value!);
      events.record('provider.timed_translation_final_wait_capacity_fallback', { boundedCapacity });
    }
    const timer = timers.setTimer(() => {
      this.#inVain++;
      this.release(key);
      events.record('provider.timed_translation_final_wait_expired');
    }, TIMED_FINAL_WAIT_MS);
    this.#held.set(key, { final, timer });
    events.record('provider.timed_translation_final_wait_started', { boundedCapacity, timeoutMs: TIMED_FINAL_WAIT_MS });
  }
}
