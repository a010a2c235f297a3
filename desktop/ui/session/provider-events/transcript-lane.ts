// One side of a connection's transcript. It grows for hours, so an event only ever touches its end.
import { textOfEvent, timingKey, type NormalizedProviderEvent } from './provider-event.ts';
import { joinedAddition, normalizeProviderText, overlapAddition } from './provider-text.ts';

interface FinalTextUnit {
  /** It has a key, or came piece by piece. Any other unit may repeat the end of the text before it. */
  readonly ownSentence: boolean;
  text: string;
  /** What the unit adds to the units before it. The stable text is all additions in a row. */
  addition: string;
}

function keyOf(event: NormalizedProviderEvent): string {
  if (event.providerUnitId) return `unit\0${event.providerUnitId}`;
  const timing = event.provider === 'volcengine' && event.kind === 'translation_final' && timingKey(event);
  return timing ? `timing\0${timing}` : '';
}

export class TranscriptLane {
  readonly #units: FinalTextUnit[] = [];
  readonly #indexByKey = new Map<string, number>();
  #provisional = '';
  #safeEnd = '';
  #liveEnd = '';

  /** What the confirmed text of the open sentence adds to the stable text. */
  get safeEnd(): string {
    return this.#safeEnd;
  }

  /** What the whole open sentence adds to the stable text. */
  get liveEnd(): string {
    return this.#liveEnd;
  }

  /** The text of all final units. Its cost grows with the transcript. */
  get stable(): string {
    return this.#units.map((unit) => unit.addition).join('');
  }

  applyPartial({ stableText = '', provisionalText = '', provisionalMode }: NormalizedProviderEvent): void {
    this.#provisional = provisionalMode === 'append' ? this.#provisional + provisionalText : provisionalText;
    const provisional = normalizeProviderText(this.#provisional);
    const stableEnd = this.#endOf(this.#units.length, stableText.length + provisional.length + 1);
    this.#safeEnd = overlapAddition(stableEnd, stableText);
    this.#liveEnd = this.#safeEnd + overlapAddition(stableEnd + this.#safeEnd, provisional);
  }

  /** Returns what the final put into the stable text: the empty text when that knew all of it already. */
  applyFinal(event: NormalizedProviderEvent): string {
    const endsPieces = this.#provisional !== '';
    this.#provisional = this.#safeEnd = this.#liveEnd = '';
    const text = normalizeProviderText(textOfEvent(event));
    if (!text) return '';
    const key = keyOf(event);
    const index = this.#indexByKey.get(key);
    if (index !== undefined) return this.#revise(index, text);

    const unit = { ownSentence: key !== '' || endsPieces, text, addition: '' };
    unit.addition = this.#additionOf(unit, this.#units.length);
    if (!unit.addition) return '';
    if (key) this.#indexByKey.set(key, this.#units.length);
    this.#units.push(unit);
    return unit.addition.trim();
  }

  #revise(index: number, text: string): string {
    const revised = this.#units[index]!;
    if (revised.text === text) return '';
    revised.text = text;
    for (const [offset, unit] of this.#units.slice(index).entries())
      unit.addition = this.#additionOf(unit, index + offset);
    return text;
  }

  #additionOf({ ownSentence, text }: FinalTextUnit, index: number): string {
    const before = this.#endOf(index, text.length);
    return ownSentence ? joinedAddition(before, text) : overlapAddition(before, text);
  }

  /** At least `length` characters from the end of the first `count` units, or all that they have. */
  #endOf(count: number, length: number): string {
    let text = '';
    for (let index = count - 1; index >= 0 && text.length < length; index--) text = this.#units[index]!.addition + text;
    return text;
  }
}
