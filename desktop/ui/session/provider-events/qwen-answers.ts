// Which translation a frame of Qwen belongs to when it does not say so. Hosts differ: a packet of the voice may name only
// its answer, or nothing, and a source text may be linked to its translation only by the order in which they come.
import { BoundedMap } from '../../../src/shared/bounded.ts';

const REMEMBERED_ANSWERS = 64;

export class QwenAnswers {
  /** The translation in each answer. */
  readonly #translations = new BoundedMap<string, string>(REMEMBERED_ANSWERS);
  /** For what was said and is not yet written down, oldest first: the translations that may be its own. */
  readonly #unwritten = new BoundedMap<string, Set<string>>(REMEMBERED_ANSWERS);
  #newest: { readonly answerId?: string; readonly providerUnitId?: string } = {};
  #namesLinks = false;

  /** The answer that has begun last. */
  get newest() {
    return this.#newest;
  }

  /** Qwen says itself what belongs together. */
  noteLink(): void {
    this.#namesLinks = true;
  }

  noteSpeech(sourceUnitId = ''): void {
    this.#unwritten.set(sourceUnitId, new Set());
  }

  /** Qwen works in order, so it answers the oldest speech. */
  begin(answerId: string | undefined, providerUnitId: string | undefined): void {
    if (!answerId || !providerUnitId) return;
    this.#newest = { answerId, providerUnitId };
    this.#translations.set(answerId, providerUnitId);
    const unanswered = this.#unwritten.values().find(({ size }) => size === 0);
    unanswered?.add(providerUnitId);
  }

  /** Its text is whole, and its source comes next. Older speech may be a noise, which is never written down. */
  complete(providerUnitId = ''): void {
    for (const translations of this.#unwritten.values()) translations.add(providerUnitId);
  }

  unitOf(answerId = ''): string | undefined {
    return this.#translations.get(answerId);
  }

  /** Returns the translation of a source text, unless Qwen names the links. What comes before its answer gets none. */
  translationOf(sourceUnitId: string): string | undefined {
    const [translation = ''] = this.#unwritten.get(sourceUnitId) ?? [];
    this.#unwritten.delete(sourceUnitId);
    for (const translations of this.#unwritten.values()) translations.delete(translation);
    return this.#namesLinks ? undefined : translation;
  }
}
