// Which translation a frame of Qwen belongs to when it does not say so. Hosts differ: a packet of the voice may name only
// its answer, or nothing, and a source text may be linked to its translation only by the order in which they come.
import { BoundedMap, BoundedSet } from '../../../src/shared/bounded.ts';

const REMEMBERED_ANSWERS = 64;

export class QwenAnswers {
  /** The translation in each answer. */
  readonly #translations = new BoundedMap<string, string>(REMEMBERED_ANSWERS);
  readonly #whole = new BoundedSet<string>(REMEMBERED_ANSWERS);
  /** For what was said and is not yet written down, oldest first: the translations that have begun since. */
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

  noteSpeech(sourceUnitId: string | undefined): void {
    if (sourceUnitId) this.#unwritten.set(sourceUnitId, new Set());
  }

  begin(answerId: string | undefined, providerUnitId: string | undefined): void {
    if (!answerId || !providerUnitId) return;
    this.#newest = { answerId, providerUnitId };
    this.#translations.set(answerId, providerUnitId);
    for (const begun of this.#unwritten.values()) begun.add(providerUnitId);
  }

  complete(providerUnitId = ''): void {
    this.#whole.add(providerUnitId);
  }

  unitOf(answerId = ''): string | undefined {
    return this.#translations.get(answerId);
  }

  /**
   * Gives a source text its translation, which no other one gets then, unless Qwen names the links. That is the first
   * whole one that has begun since it was said, or for the oldest speech one that still grows. A remark may have none.
   */
  takeTranslation(sourceUnitId: string): string | undefined {
    if (this.#namesLinks) return undefined;
    // Where Qwen does not say that it hears speech, only the newest answer can be meant.
    if (this.#unwritten.size === 0) return this.#newest.providerUnitId;
    const begun = [...(this.#unwritten.get(sourceUnitId) ?? [])];
    const [oldest] = this.#unwritten.keys();
    const growing = sourceUnitId === oldest ? begun[0] : undefined;
    const translation = begun.find((unitId) => this.#whole.has(unitId)) ?? growing ?? '';
    this.#unwritten.delete(sourceUnitId);
    for (const others of this.#unwritten.values()) others.delete(translation);
    return translation;
  }
}
