// Notices a provider that goes on writing down what is said, and translates none of it.
import type { Settings } from '../../../src/shared/host/settings.ts';
import { textOfEvent, textSideOf, type NormalizedProviderEvent } from '../provider-events/provider-event.ts';
import { ANSWERS_WITHIN_MS } from './assumptions.ts';
import { LONGEST_TIMEOUT_MS } from './response-stall-detector.ts';

/** What needs a translation: no "嗯", and no song in the language that the audience speaks. */
export const SENTENCES: Record<Settings['sourceLanguage'], RegExp> = {
  zh: /(?:(?![嗯啊呃哦哈])\p{Script=Han}\P{Script=Han}*){4}/u,
  en: /[a-z]+\W+[a-z]+\W+[a-z]+/i,
};

/** Volcengine names a sentence only by its time. */
type SentenceId = string | number;

/**
 * Also a part of one, and one that is broken off. But Volcengine's partial texts reach no audience, and an empty answer
 * may open and close a voice without any sound.
 */
function isTranslation(event: NormalizedProviderEvent): boolean {
  if (event.kind === 'audio' || event.kind === 'translation_cancelled') return true;
  const reachesAudience = event.kind === 'translation_final' || Boolean(event.providerUnitId);
  return reachesAudience && textSideOf(event) === 'translation' && textOfEvent(event) !== '';
}

export class StoppedTranslation {
  readonly #sentence: RegExp;
  /** When each sentence was written down since the last translation, in their order. */
  readonly #waiting = new Map<SentenceId, number>();
  /** The sentence that Qwen translates. */
  #linked: string | undefined;
  /** How far Volcengine has translated this connection's audio; infinite when it does not say. */
  #translatedMs = 0;
  /** The connections in a row that were given up for it. */
  #givenUp = 0;

  constructor({ sourceLanguage }: Settings) {
    this.#sentence = SENTENCES[sourceLanguage];
  }

  /** Another connection has not helped either. */
  get lasts(): boolean {
    return this.#givenUp > 1;
  }

  /** One sentence alone may have been left out for a reason. */
  get isOwed(): boolean {
    return this.#waiting.size > 1;
  }

  /** On a new connection, all will be written down again. */
  forget(): void {
    this.#waiting.clear();
    this.#linked = undefined;
    this.#translatedMs = 0;
  }

  noteGivenUp(): void {
    this.#givenUp++;
  }

  /** Before the first translation they may all be songs, which are worth one new connection and no more. */
  isOverdue(nowMs: number, knowsVoice: boolean): boolean {
    if (!knowsVoice && this.#givenUp > 0) return false;
    const [, secondAtMs = Infinity] = this.#waiting.values();
    return nowMs - secondAtMs >= Math.min(ANSWERS_WITHIN_MS * 2 ** this.#givenUp, LONGEST_TIMEOUT_MS);
  }

  /**
   * Returns false when a provider that has translated nothing for long goes on with a later sentence: it will never
   * translate those before it.
   */
  take(event: NormalizedProviderEvent, nowMs: number): boolean {
    if (event.kind === 'source_final') this.#noteWritten(event, nowMs);
    if (event.kind === 'source_translation_link') this.#linked = event.sourceProviderUnitId;
    return !isTranslation(event) || this.#noteTranslation(event);
  }

  #noteWritten(event: NormalizedProviderEvent, nowMs: number): void {
    const { providerUnitId, startTimeMs } = event;
    if (providerUnitId === undefined && (startTimeMs ?? 0) < this.#translatedMs) return;
    if (this.#sentence.test(textOfEvent(event))) this.#waiting.set(providerUnitId ?? startTimeMs ?? nowMs, nowMs);
  }

  #noteTranslation({ kind, startTimeMs, endTimeMs = Infinity }: NormalizedProviderEvent): boolean {
    if (kind === 'translation_final') this.#translatedMs = endTimeMs;
    const [oldest] = this.#waiting.keys();
    const leavesOut = this.#givenUp > 0 && oldest !== undefined && oldest !== (this.#linked ?? startTimeMs);
    this.#waiting.clear();
    this.#givenUp = 0;
    return !leavesOut;
  }
}
