// Which of Qwen's translations the audience has whole. From then on a lost connection cannot take the sentence away,
// and its audio need not be kept.
import { BoundedMap } from '../../../../src/shared/bounded.ts';
import { LIVE_NOTICES } from '../../../messages/live-notices.ts';
import type { SourceTranslationRelationMap } from '../pairing/source-translation-relation-map.ts';
import type { StreamNeighbours } from '../stream-neighbours.ts';
import { QWEN_REMEMBERED_UNITS } from './qwen-native-units.ts';
import { TranslationReach } from './translation-reach.ts';

type Neighbours = Pick<StreamNeighbours, 'ctx' | 'hearing' | 'kept' | 'link'>;

export class DeliveredSentences {
  readonly #parts: Neighbours;
  readonly #relations: SourceTranslationRelationMap;
  /** Its text is final, and its voice has come. */
  readonly #isWhole: (unitId: string) => boolean;
  readonly #reach: TranslationReach;
  /** Every translation of this connection that has begun, in order, and whether it was delivered. */
  readonly #delivered = new BoundedMap<string, boolean>(QWEN_REMEMBERED_UNITS);
  #newestUnitId = '';
  /** The oldest speech whose translation Qwen has cancelled. When the seller speaks on, it often sends another. */
  #cancelledSourceUnitId = '';
  /** How much of the connection's audio has been let go of. */
  #confirmedMs = 0;

  constructor(parts: Neighbours, relations: SourceTranslationRelationMap, isWhole: (unitId: string) => boolean) {
    this.#parts = parts;
    this.#relations = relations;
    this.#isWhole = isWhole;
    this.#reach = new TranslationReach(parts);
  }

  /** The translation that was linked or has begun last. */
  get newestUnitId(): string {
    return this.#newestUnitId;
  }

  /** Qwen works in order, so all that has begun before a delivered one is over, even if its voice never came. */
  get unfinishedUnitIds(): string[] {
    const lastDelivered = [...this.#delivered.values()].lastIndexOf(true);
    return [...this.#delivered.keys()].slice(lastDelivered + 1).filter((unitId) => !this.#isWhole(unitId));
  }

  /**
   * The unit of the speech that was translated; empty when all of that has come. If the translation was broken off
   * before Qwen linked the two, it is the oldest speech that is owed.
   */
  speechBehind(translationUnitId: string): string {
    if (this.#delivered.get(translationUnitId)) return '';
    const { owedUnitIds } = this.#parts.link.lifecycle.speech;
    return this.#relations.sourceForTranslation(translationUnitId) || (owedUnitIds[0] ?? '');
  }

  noteLinked(unitId: string): void {
    if (!this.#delivered.has(unitId)) this.#newestUnitId = unitId;
  }

  noteBegun(unitId: string): void {
    this.noteLinked(unitId);
    if (!this.#delivered.has(unitId)) this.#delivered.set(unitId, false);
  }

  noteText(unitId: string): void {
    this.#reach.noteTranslation(unitId, this.#silenceMs);
  }

  noteCancelled(unitId: string): void {
    const { owedUnitIds } = this.#parts.link.lifecycle.speech;
    if (!owedUnitIds.includes(this.#cancelledSourceUnitId)) this.#cancelledSourceUnitId = this.speechBehind(unitId);
  }

  /**
   * Qwen works in order: once it translates a later sentence, no other translation of the cancelled one will come. But
   * when the seller spoke on, that later one may hold both.
   */
  tellSkipped(translatedSourceUnitId: string): void {
    const { ctx, link } = this.#parts;
    const { speech } = link.lifecycle;
    const cancelled = this.#cancelledSourceUnitId;
    if (speech.startOf(cancelled) >= speech.startOf(translatedSourceUnitId)) return;
    this.#cancelledSourceUnitId = '';
    if (speech.owedUnitIds.includes(cancelled))
      ctx.window.showWorkbenchMessage(LIVE_NOTICES.sentenceCancelled, 'error');
  }

  forget(unitId: string): void {
    this.#delivered.delete(unitId);
  }

  /** Call it whenever more of the translation has come. */
  confirmWhenWhole(unitId: string): void {
    if (!this.#isWhole(unitId)) return;
    this.#parts.hearing.noteTranslated();
    const { speech } = this.#parts.link.lifecycle;
    // The old host says only after the translation what was said, and where that has ended.
    const sourceUnitId = this.#relations.sourceForTranslation(unitId) || this.speechBehind(unitId);
    if (sourceUnitId) {
      this.recognise(sourceUnitId);
      speech.settleThrough(sourceUnitId);
    }
    this.#delivered.set(unitId, true);
    this.confirmSettled();
    const reachMs = this.#reach.endOf(unitId);
    // Each confirmation also lowers the loudness that has been learnt for the seller.
    if (reachMs > 0) this.#parts.hearing.confirm(reachMs);
  }

  confirmSettled(): void {
    this.#confirmedMs = this.#parts.link.lifecycle.speech.settledMs;
    this.#parts.hearing.confirm(this.#confirmedMs);
  }

  /** Where a sentence has ended can come out only later. */
  confirmLateEnds(): void {
    if (this.#parts.link.lifecycle.speech.settledMs > this.#confirmedMs) this.confirmSettled();
  }

  /** The text of what was said is complete. */
  recognise(sourceUnitId: string): void {
    const { ctx, link } = this.#parts;
    link.lifecycle.speech.recognise(sourceUnitId, this.#silenceMs, ctx.now());
  }

  /** The pause after which Qwen ends a sentence. */
  get #silenceMs(): number {
    const { ctx, link } = this.#parts;
    return link.qwenSilenceDurationMs ?? ctx.requestedSilenceMs;
  }
}
