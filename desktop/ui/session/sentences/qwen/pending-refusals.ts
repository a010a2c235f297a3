// Speech that Qwen could not write down. A model of its own does that, and the translation mostly comes all the same.
// Only where none comes has the sentence been refused.
import type { Timer } from '../../../../src/shared/timers.ts';
import { TRANSLATION_BEGINS_WITHIN_MS } from '../../hearing/assumptions.ts';
import type { SourceTranslationRelationMap } from '../pairing/source-translation-relation-map.ts';
import type { StreamNeighbours } from '../stream-neighbours.ts';

type Neighbours = Pick<StreamNeighbours, 'ctx' | 'link'>;

/** Another sentence is translated, so the provider is in good order. */
type Refuse = (goesOn: boolean) => void;

export class PendingRefusals {
  readonly #parts: Neighbours;
  readonly #relations: SourceTranslationRelationMap;
  readonly #undecided = new Map<string, { readonly refuse: Refuse; timer: Timer }>();

  constructor(parts: Neighbours, relations: SourceTranslationRelationMap) {
    this.#parts = parts;
    this.#relations = relations;
  }

  /** Calls `refuse` as soon as it is clear that no translation comes. */
  add(unitId: string, refuse: Refuse): void {
    if (!this.#undecided.has(unitId)) this.#undecided.set(unitId, { refuse, timer: this.#startTimer(unitId) });
    if (this.#isTranslated(unitId)) this.#decide(unitId);
  }

  /** After an outage Qwen may write down, or refuse, many sentences while it still translates and speaks the first. */
  noteTranslating(): void {
    for (const [unitId, undecided] of this.#undecided) {
      this.#parts.ctx.timers.clearTimer(undecided.timer);
      undecided.timer = this.#startTimer(unitId);
    }
  }

  /** Qwen works in order, so a translation of what was said before this would have begun. */
  decideUntil(sourceUnitId: string): void {
    const { speech } = this.#parts.link.lifecycle;
    const startMs = speech.startOf(sourceUnitId);
    for (const unitId of [...this.#undecided.keys()]) if (speech.startOf(unitId) <= startMs) this.#decide(unitId, true);
  }

  /** No translation begins any more. */
  decideAll(): void {
    for (const unitId of [...this.#undecided.keys()]) this.#decide(unitId);
  }

  /** The speech needs no decision: what is still owed of it will be sent again. */
  end(): void {
    for (const { timer } of this.#undecided.values()) this.#parts.ctx.timers.clearTimer(timer);
    this.#undecided.clear();
  }

  #startTimer(unitId: string): Timer {
    return this.#parts.ctx.timers.setTimer(() => this.#decide(unitId), TRANSLATION_BEGINS_WITHIN_MS);
  }

  #isTranslated(unitId: string): boolean {
    return this.#parts.link.lifecycle.speech.isSettled(unitId) || this.#relations.hasTranslationOf(unitId);
  }

  /** A refusal may end the connection, and with it all that is undecided. */
  #decide(unitId: string, goesOn = false): void {
    const undecided = this.#undecided.get(unitId);
    if (!undecided) return;
    this.#parts.ctx.timers.clearTimer(undecided.timer);
    this.#undecided.delete(unitId);
    if (!this.#isTranslated(unitId)) undecided.refuse(goesOn);
  }
}
