// Notices a provider that has left out a few sentences: it wrote them down, and goes on with the translation of a later
// one.
import type { Settings } from '../../../src/shared/host/settings.ts';
import { isOneOf } from '../../../src/shared/values.ts';
import { textOfEvent, type NormalizedProviderEvent } from '../provider-events/provider-event.ts';
import { TRANSLATION_PLACE_ERROR_MS } from './assumptions.ts';
import { SENTENCES } from './stopped-translation.ts';

/** What follows such a sentence is sent again with it. After a longer pause, the next one would wait too long. */
const LONGEST_PAUSE_MS = 30_000;
/** Each new connection keeps the next sentence waiting for a second. */
const NEXT_QUESTION_MS = 60_000;
/** When more is left out before that, there is a reason for it: songs, or words that the provider refuses. */
const AFTER_REFUSAL_MS = 600_000;

const TRANSLATIONS = ['source_translation_link', 'translation_final', 'translation_cancelled'] as const;

export class LeftOutSentences {
  readonly #sentence: RegExp;
  /** Where the sentences begin that were said and written down since the last translation. */
  #dueMs: number[] = [];
  /** How much had been sent when that came. It may hold all that was said before, whichever sentence it names. */
  #translatedMs = 0;
  #mayAskFromMs = -Infinity;

  constructor({ sourceLanguage }: Settings) {
    this.#sentence = SENTENCES[sourceLanguage];
  }

  /** On a new connection, all will be written down again. */
  forget(): void {
    this.#dueMs = [];
    this.#translatedMs = 0;
  }

  /**
   * Takes an event that belongs to the sentence at `startMs`, after `sentMs` of audio. Returns true when another
   * connection is worth asking for what was left out before it.
   */
  take(event: NormalizedProviderEvent, startMs: number, sentMs: number, nowMs: number): boolean {
    const { kind } = event;
    if (kind === 'source_final' && startMs >= this.#translatedMs && this.#sentence.test(textOfEvent(event)))
      this.#dueMs.push(startMs);
    if (!isOneOf(kind, TRANSLATIONS)) return false;
    const isSkipped = this.#dueMs.some(
      (dueMs) => startMs - dueMs > TRANSLATION_PLACE_ERROR_MS && startMs - dueMs < LONGEST_PAUSE_MS,
    );
    this.#dueMs = [];
    this.#translatedMs = sentMs;
    if (!isSkipped) return false;
    const asks = nowMs >= this.#mayAskFromMs;
    this.#mayAskFromMs = nowMs + (asks ? NEXT_QUESTION_MS : AFTER_REFUSAL_MS);
    return asks;
  }
}
