// Joins a source final and a translation final exactly once, when both and their relation have arrived, in any order.
import { BoundedMap, BoundedSet } from '../../../../src/shared/bounded.ts';
import type { ProviderId } from '../../../../src/shared/providers/provider-types.ts';
import { normalizeProviderText, safeProviderId } from '../../provider-events/provider-text.ts';
import type { UnitRelation } from './source-translation-relation-map.ts';

export interface ProviderFinalText {
  readonly provider: ProviderId;
  readonly providerUnitId?: string;
  readonly text: string;
}

interface Relation {
  readonly provider: ProviderId;
  readonly sourceProviderUnitId: string;
  readonly translationProviderUnitId: string;
}

export interface SentencePair extends Relation {
  readonly sourceText: string;
  readonly translatedText: string;
}

/**
 * `result` derives `accepted` from this list, so a reason added here counts as a refusal at once.
 * "already-emitted" is not in it: a repeat is accepted, but brings no pair.
 */
const REFUSALS = ['invalid-relation', 'invalid-record', 'relation-conflict'] as const;

export interface SentencePairResult {
  readonly accepted: boolean;
  readonly duplicate: boolean;
  readonly revised: boolean;
  readonly conflict: boolean;
  readonly reason:
    | (typeof REFUSALS)[number]
    | 'already-emitted'
    | 'pair-ready'
    | `waiting-for-${'relation' | 'source-final' | 'translation-final'}`;
  readonly conflictedTranslationProviderUnitIds?: readonly string[];
  readonly pair?: SentencePair;
  readonly evictedRecords: number;
  readonly sessionAction: 'continue';
}

function result(reason: SentencePairResult['reason'], facts: Partial<SentencePairResult> = {}): SentencePairResult {
  const accepted = !REFUSALS.some((refusal) => refusal === reason);
  const conflict = reason === 'relation-conflict';
  return {
    accepted,
    duplicate: false,
    revised: false,
    conflict,
    reason,
    evictedRecords: 0,
    sessionAction: 'continue',
    ...facts,
  };
}

/**
 * The NUL keeps the two parts apart: without it "a" with "bc" and "ab" with "c" would give the
 * same key.
 */
const pairKey = (provider: ProviderId, unitId: string) => `${provider}\0${unitId}`;
const sourceKey = (relation: Relation) => pairKey(relation.provider, relation.sourceProviderUnitId);
const translationKey = (relation: Relation) => pairKey(relation.provider, relation.translationProviderUnitId);

/** What is known of the source units, or of the translation units. */
class Side {
  /**
   * Texts stay after the pair is made, so that a later final can be told apart as a repeat or a
   * revision.
   */
  readonly finals: BoundedMap<string, string>;
  /**
   * This map has no bound of its own: `link` removes the oldest relation. A relation stays here
   * after its pair is made.
   */
  readonly live = new Map<string, Relation>();
  readonly emitted: BoundedMap<string, Relation>;
  readonly conflicted: BoundedSet<string>;

  constructor(records: number, historyRecords: number) {
    this.finals = new BoundedMap(records);
    this.emitted = new BoundedMap(historyRecords);
    this.conflicted = new BoundedSet(historyRecords);
  }

  /**
   * The emitted history is asked too, because it can outlive `live`: a link repeated after its
   * relation was pushed out is still known.
   */
  relationOf(key: string): Relation | undefined {
    return this.emitted.get(key) ?? this.live.get(key);
  }

  /**
   * Leaves `emitted` and `conflicted` as they are, so that a dropped unit is still known as paired
   * or in conflict.
   */
  forget(key: string): void {
    this.live.delete(key);
    this.finals.delete(key);
  }
}

export class SentenceFinalPairMatcher {
  readonly #maximumRecords: number;
  readonly #maximumHistoryRecords: number;
  readonly #source: Side;
  readonly #translation: Side;
  readonly #finalizedTranslations: BoundedSet<string>;

  constructor(maximumRecords = 20, maximumHistoryRecords = 10_000) {
    this.#maximumRecords = maximumRecords;
    this.#maximumHistoryRecords = maximumHistoryRecords;
    this.#source = new Side(maximumRecords, maximumHistoryRecords);
    this.#translation = new Side(maximumRecords, maximumHistoryRecords);
    this.#finalizedTranslations = new BoundedSet(maximumHistoryRecords);
  }

  link(announced: UnitRelation & { readonly provider: ProviderId }): SentencePairResult {
    const source = safeProviderId(announced.sourceProviderUnitId);
    const translation = safeProviderId(announced.translationProviderUnitId);
    if (!source || !translation || source === translation) return result('invalid-relation');
    const relation = {
      provider: announced.provider,
      sourceProviderUnitId: source,
      translationProviderUnitId: translation,
    };
    // Looks from both ends, since a unit may belong to one relation. With s–t known, s2–t finds it
    // by the translation and s–t2 by the source; a plain repeat finds it twice.
    const known = [
      this.#translation.relationOf(translationKey(relation)),
      this.#source.relationOf(sourceKey(relation)),
    ].filter((other) => other !== undefined);
    const contradicts =
      this.#source.conflicted.has(sourceKey(relation)) ||
      this.#translation.conflicted.has(translationKey(relation)) ||
      known.some((other) => other.sourceProviderUnitId !== source || other.translationProviderUnitId !== translation);
    if (contradicts) return this.#rejectConflict([relation, ...known]);
    if (known.length > 0) return this.#attemptPair(relation, { duplicate: true });

    const { live } = this.#translation;
    live.set(translationKey(relation), relation);
    this.#source.live.set(sourceKey(relation), relation);
    const overflows = live.size > this.#maximumRecords;
    // A Map keeps the order of insertion and the new relation stands last, so the first is the
    // oldest. At the default of 20, the 21st relation drops the first one together with its stored
    // texts.
    if (overflows) this.#remove(live.values().next().value!);
    return this.#attemptPair(relation, { evictedRecords: Number(overflows) });
  }

  /** Both units stay, and the source can be linked to another translation. */
  unlink(provider: ProviderId, translationUnitId: string): void {
    // Just the live relation is undone. Once the pair has been made, the history still holds it,
    // and linking that source to another translation is a conflict.
    const relation = this.#translation.live.get(pairKey(provider, translationUnitId));
    if (!relation) return;
    this.#translation.live.delete(translationKey(relation));
    this.#source.live.delete(sourceKey(relation));
  }

  pushSourceFinal(final: ProviderFinalText): SentencePairResult {
    return this.#pushFinal(this.#source, final);
  }

  pushTranslationFinal(final: ProviderFinalText): SentencePairResult {
    return this.#pushFinal(this.#translation, final);
  }

  translationState(provider: ProviderId, unitId: string): 'conflict' | 'completed' | 'final' | 'open' {
    const key = pairKey(provider, unitId);
    // Conflict is asked first, because a pair withdrawn after it was made stays in `emitted` and
    // would otherwise read as completed.
    if (this.#translation.conflicted.has(key)) return 'conflict';
    if (this.#translation.emitted.has(key)) return 'completed';
    return this.#finalizedTranslations.has(key) ? 'final' : 'open';
  }

  #pushFinal(side: Side, final: ProviderFinalText): SentencePairResult {
    const unitId = safeProviderId(final.providerUnitId);
    const text = normalizeProviderText(final.text);
    if (!unitId || !text) return result('invalid-record');
    const key = pairKey(final.provider, unitId);
    if (side.conflicted.has(key)) return result('relation-conflict');
    if (side === this.#translation) this.#finalizedTranslations.add(key);
    // The old text is read before it is replaced. If "Hello" was paired and "Hello there" comes,
    // the result is revised but has no pair, and "Hello" stays stored. When the stored text has
    // been dropped, a final for a pair already made counts as a duplicate, whatever it says.
    const stored = side.finals.get(key);
    const revised = stored !== undefined && stored !== text;
    if (side.emitted.has(key)) return result('already-emitted', { revised, duplicate: !revised });

    // Counted before `set` changes the size. With 20 texts held, a new unit counts one eviction,
    // and a new text for a held unit counts none.
    const evictedRecords = Number(stored === undefined && side.finals.size >= this.#maximumRecords);
    side.finals.set(key, text);
    const facts = { revised, duplicate: stored === text, evictedRecords };
    const relation = side.live.get(key);
    return relation ? this.#attemptPair(relation, facts) : result('waiting-for-relation', facts);
  }

  /**
   * Reached from `link` and from both kinds of final, so whichever comes last makes the pair. When
   * both texts are missing, the source is the one reported.
   */
  #attemptPair(relation: Relation, facts: Partial<SentencePairResult>): SentencePairResult {
    const { emitted } = this.#translation;
    if (emitted.has(translationKey(relation))) return result('already-emitted', facts);
    const sourceText = this.#source.finals.get(sourceKey(relation));
    if (!sourceText) return result('waiting-for-source-final', facts);
    const translatedText = this.#translation.finals.get(translationKey(relation));
    if (!translatedText) return result('waiting-for-translation-final', facts);

    // The step before may already have dropped a record, so the counts add up: 1 from there and 1
    // from a full history give 2.
    const evictedRecords = (facts.evictedRecords ?? 0) + Number(emitted.size >= this.#maximumHistoryRecords);
    emitted.set(translationKey(relation), relation);
    this.#source.emitted.set(sourceKey(relation), relation);
    return result('pair-ready', { ...facts, evictedRecords, pair: { ...relation, sourceText, translatedText } });
  }

  #remove(relation: Relation): void {
    this.#source.forget(sourceKey(relation));
    this.#translation.forget(translationKey(relation));
  }

  /**
   * Nothing here tells which relation holds, so both units of each one are taken out. With s–t and
   * s2–t2 known, s–t2 puts s, s2, t and t2 in conflict and reports t2 and t.
   */
  #rejectConflict(relations: readonly Relation[]): SentencePairResult {
    for (const relation of relations) {
      this.#remove(relation);
      this.#source.conflicted.add(sourceKey(relation));
      this.#translation.conflicted.add(translationKey(relation));
    }
    const withdrawn = new Set(relations.map((relation) => relation.translationProviderUnitId));
    return result('relation-conflict', { conflictedTranslationProviderUnitIds: [...withdrawn] });
  }
}
