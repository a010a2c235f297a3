// Qwen also ends the text and the voice of an answer that it has broken off. Only its "response.done" tells whether they
// are whole, so both ends wait for that.
import type { Timer } from '../../../../src/shared/timers.ts';
import { JUDGES_ANSWER_WITHIN_MS } from '../../hearing/assumptions.ts';
import type { NormalizedProviderEvent } from '../../provider-events/provider-event.ts';
import type { SessionContext } from '../../session-context.ts';

interface HeldEnds {
  readonly accepts: (() => void)[];
  readonly timer: Timer;
}

export class AnswerEnds {
  readonly #timers: SessionContext['timers'];
  readonly #held = new Map<string, HeldEnds>();

  constructor({ timers }: Pick<SessionContext, 'timers'>) {
    this.#timers = timers;
  }

  /** Calls `accept` as soon as the event counts, and never for the end of a broken-off answer. */
  take({ answerId = '', kind }: NormalizedProviderEvent, accept: () => void): void {
    const isEnd = kind === 'translation_final' || kind === 'audio_done';
    if (answerId && isEnd) return this.#hold(answerId, accept);
    if (kind === 'session_finished') this.acceptAll();
    // Qwen works in order, and a sentence must not be listed or read before the last one.
    if (kind === 'ignored' && this.#held.has(answerId)) this.#acceptThrough(answerId);
    this.#remove(answerId);
    accept();
  }

  /** Nothing will tell any more. */
  acceptAll(): void {
    this.#acceptThrough();
  }

  #acceptThrough(lastId?: string): void {
    for (const answerId of [...this.#held.keys()]) {
      this.#acceptHeld(answerId);
      if (answerId === lastId) return;
    }
  }

  #hold(answerId: string, accept: () => void): void {
    const held = this.#held.get(answerId);
    if (held) return void held.accepts.push(accept);
    const timer = this.#timers.setTimer(() => this.#acceptHeld(answerId), JUDGES_ANSWER_WITHIN_MS);
    this.#held.set(answerId, { accepts: [accept], timer });
  }

  #acceptHeld(answerId: string): void {
    for (const accept of this.#remove(answerId)) accept();
  }

  #remove(answerId: string): readonly (() => void)[] {
    const { accepts = [], timer } = this.#held.get(answerId) ?? {};
    this.#timers.clearTimer(timer);
    this.#held.delete(answerId);
    return accepts;
  }
}
