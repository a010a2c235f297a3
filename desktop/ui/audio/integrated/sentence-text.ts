// The texts of one sentence, and the provider's unit of translation that they belong to.
import type { IntegratedSentenceItem, SentenceTextUpdate, TextUnit } from './player-options.ts';

export const unitIdOf = ({ textUnitId }: TextUnit) => textUnitId?.trim() || null;

export class SentenceText {
  #item: IntegratedSentenceItem;
  #unitId: string | null;
  #isFinal: boolean;
  #isFrozen = false;

  constructor(item: IntegratedSentenceItem, unit: TextUnit) {
    this.#item = { ...item, translatedText: item.translatedText.trim(), sourceText: item.sourceText.trim() };
    this.#unitId = unitIdOf(unit);
    this.#isFinal = Boolean(unit.translationFinal && this.#unitId && this.#item.translatedText);
  }

  get item(): IntegratedSentenceItem {
    return this.#item;
  }

  get unitId(): string | null {
    return this.#unitId;
  }

  /** A final sentence always has a unit id and a translated text. */
  get isFinal(): boolean {
    return this.#isFinal;
  }

  /** Sequential presentation has shown it as a subtitle. */
  get isFrozen(): boolean {
    return this.#isFrozen;
  }

  freeze(): void {
    this.#isFrozen = true;
  }

  /** Returns false when the update is refused: a sentence without a unit accepts only a final text. */
  update(update: SentenceTextUpdate): boolean {
    const translatedText = update.translatedText?.trim();
    const sourceText = update.sourceText?.trim();
    const isFinal = update.translationFinal && translatedText;
    if (!this.#unitId && !isFinal) return false;
    if (sourceText) this.#item = { ...this.#item, sourceText };
    if (translatedText && (isFinal || !this.#isFinal)) this.#item = { ...this.#item, translatedText };
    if (isFinal) {
      this.#unitId = unitIdOf(update);
      this.#isFinal = true;
    }
    return true;
  }
}
