// Which source sentence belongs to which translation, as Qwen announces it. Units that it contradicts are remembered.
import { safeProviderId } from '../../provider-events/provider-text.ts';

export interface UnitRelation {
  readonly sourceProviderUnitId?: string;
  readonly translationProviderUnitId?: string;
}

/**
 * Also returned for a missing id, or for one id used for both units; nothing is remembered in that
 * case.
 */
const CONFLICT = { accepted: false, duplicate: false, conflict: true };

export class SourceTranslationRelationMap {
  readonly #maximumRecords: number;
  /** Oldest first. */
  readonly #sourceByTranslation = new Map<string, string>();
  readonly #conflicts: { readonly translation: string; readonly source: string }[] = [];

  constructor(maximumRecords = 20) {
    this.#maximumRecords = maximumRecords;
  }

  link(relation: UnitRelation): {
    readonly accepted: boolean;
    readonly duplicate: boolean;
    readonly conflict: boolean;
  } {
    const source = safeProviderId(relation.sourceProviderUnitId);
    const translation = safeProviderId(relation.translationProviderUnitId);
    if (!source || !translation || source === translation) return CONFLICT;
    // One blocked unit is enough to refuse, and the refusal adds nothing: the new partner of a
    // blocked source stays free for another link.
    if (this.#conflicts.some((known) => known.source === source || known.translation === translation)) return CONFLICT;
    const relations = this.#sourceByTranslation;
    if (relations.get(translation) === source) return { accepted: true, duplicate: true, conflict: false };

    // Copied to an array first, because `#invalidate` deletes from the map. At most two entries
    // match, one by translation and one by source.
    const contradicted = [...relations].filter((known) => known[0] === translation || known[1] === source);
    if (contradicted.length > 0) {
      this.#invalidate(translation, source);
      for (const known of contradicted) this.#invalidate(...known);
      return CONFLICT;
    }
    relations.set(translation, source);
    // A relation dropped here for room is not a conflict, so its units can be linked again.
    if (relations.size > this.#maximumRecords) relations.delete(relations.keys().next().value!);
    return { accepted: true, duplicate: false, conflict: false };
  }

  unlink(translationUnitId: string): void {
    this.#sourceByTranslation.delete(translationUnitId);
  }

  /** Returns the empty text when there is none. */
  sourceForTranslation(translationUnitId: string): string {
    return this.#sourceByTranslation.get(translationUnitId) ?? '';
  }

  /**
   * The map is keyed by translation, so finding a source means a scan, which the bound on
   * relations keeps short.
   */
  hasTranslationOf(sourceUnitId: string): boolean {
    return this.#sourceByTranslation.values().some((source) => source === sourceUnitId);
  }

  hasConflictForTranslation(translationUnitId: string): boolean {
    return this.#conflicts.some(({ translation }) => translation === translationUnitId);
  }

  #invalidate(translation: string, source: string): void {
    this.#sourceByTranslation.delete(translation);
    // `push` returns the new length: at the default of 20 relations the 41st conflict drops the
    // oldest, and its units can be linked again unless another entry names them.
    if (this.#conflicts.push({ translation, source }) > 2 * this.#maximumRecords) this.#conflicts.shift();
  }
}
