// Notices a provider that has left out a few sentences: it wrote them down, and goes on with the translation of a later one.
import type { Settings } from '../../../src/shared/host/settings.ts';
import { isOneOf } from '../../../src/shared/values.ts';
import { textOfEvent, type NormalizedProviderEvent } from '../provider-events/provider-event.ts';
import { SENTENCES } from './untranslated-speech.ts';

/** All since then is sent again, and the next sentence would wait until a longer pause is over once more. */
const LONGEST_PAUSE_MS = 30_000;
/** Each new connection keeps the next sentence waiting for a second. */
const NEXT_QUESTION_MS = 60_000;
/** When more is left out before that, there is a reason for it: songs, or words that the provider refuses. */
const AFTER_REFUSAL_MS = 600_000;

const TRANSLATIONS = ['source_translation_link', 'translation_final', 'translation_cancelled'] as const;

export class SkippedSentences {
  readonly #sentence: RegExp;
  /** Where the sentences end that were said and written down since the last translation. */
  #dueEndsMs: number[] = [];
  /** How much had been sent when that came. It may hold all that was said before, whichever sentence it names. */
  #translatedMs = 0;
  #mayAskFromMs = -Infinity;

  constructor({ sourceLanguage }: Settings) {
    this.#sentence = SENTENCES[sourceLanguage];
  }

  /** On a new connection, all will be written down again. */
  forget(): void {
    this.#dueEndsMs = [];
    this.#translatedMs = 0;
  }

  /**
   * Takes an event that belongs to the sentence at `startMs`, after `sentMs` of audio. Returns true when another connection is
   * worth asking for what was left out before it.
   */
  take(event: NormalizedProviderEvent, startMs: number, sentMs: number, nowMs: number): boolean {
    const { kind, endTimeMs = startMs } = event;
    if (kind === 'source_final' && startMs >= this.#translatedMs && this.#sentence.test(textOfEvent(event)))
      this.#dueEndsMs.push(endTimeMs);
    if (!isOneOf(kind, TRANSLATIONS)) return false;
    const isSkipped = this.#dueEndsMs.some((endMs) => endMs < startMs && startMs - endMs < LONGEST_PAUSE_MS);
    this.#dueEndsMs = [];
    this.#translatedMs = sentMs;
    if (!isSkipped) return false;
    const asks = nowMs >= this.#mayAskFromMs;
    this.#mayAskFromMs = nowMs + (asks ? NEXT_QUESTION_MS : AFTER_REFUSAL_MS);
    return asks;
  }
}
