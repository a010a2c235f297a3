// The sentence whose translation is arriving.
import type { NormalizedProviderEvent, ProviderTimes } from '../provider-events/provider-event.ts';
import { mergeOverlappingText } from '../provider-events/provider-text.ts';
import { resolveProviderUnitContinuity } from '../provider-events/unit-continuity.ts';

export class CurrentUnit {
  readonly #nextId: () => string;
  #id = '';
  #providerUnitId = '';
  #times: ProviderTimes = {};
  #text = '';
  #sourceText = '';
  /**
   * Starting closed makes the first event open a sentence, whether or not it brings a provider id.
   */
  #closed = true;

  constructor(nextId: () => string) {
    this.#nextId = nextId;
  }

  get id(): string {
    return this.#id;
  }

  get providerUnitId(): string {
    return this.#providerUnitId;
  }

  get times(): ProviderTimes {
    return this.#times;
  }

  get text(): string {
    return this.#text;
  }

  /** Empty until its source sentence has been claimed. */
  get sourceText(): string {
    return this.#sourceText;
  }

  /** After `advance` this is true only when the event revised a sentence that was already finished. */
  get closed(): boolean {
    return this.#closed;
  }

  advance(event: NormalizedProviderEvent): void {
    // The event's own provider is passed as the current one, so only the id and the closed state
    // decide here.
    const current = { provider: event.provider, providerUnitId: this.#providerUnitId, unitClosed: this.#closed };
    const { startsNewUnit, providerUnitId } = resolveProviderUnitContinuity(event, current);
    // Opening must come before the id is stored, because it clears the id. A closed sentence whose
    // id comes again is not reopened, so it keeps its own id and stays closed.
    if (startsNewUnit) this.#open();
    if (providerUnitId) this.#providerUnitId = providerUnitId;
    // A bound the event lacks keeps its earlier value: a start of 1000 from one event and an end
    // of 2400 from a later one give 1000 to 2400.
    const { startTimeMs = this.#times.startTimeMs, endTimeMs = this.#times.endTimeMs } = event;
    this.#times = { startTimeMs, endTimeMs };
    this.#text = this.#textAfter(event);
  }

  bindSource(text: string): void {
    this.#sourceText = text;
  }

  /**
   * The id and text stay, so that a later event with the same provider id can still revise this
   * sentence.
   */
  close(): void {
    this.#closed = true;
  }

  #open(): void {
    this.#id = this.#nextId();
    this.#providerUnitId = this.#text = this.#sourceText = '';
    this.#times = {};
    this.#closed = false;
  }

  /**
   * Qwen's text is rebuilt from each event alone. Volcengine's grows: "Good" and " morning" give
   * "Good morning", until a final replaces it; an empty final keeps the collected pieces, trimmed.
   */
  #textAfter({ provider, kind, stableText, provisionalText = '' }: NormalizedProviderEvent): string {
    if (provider === 'qwen') return mergeOverlappingText(stableText, provisionalText);
    // Volcengine's pieces bring their own spaces.
    return kind === 'translation_final' ? stableText || this.#text.trim() : (this.#text + provisionalText).trimStart();
  }
}
