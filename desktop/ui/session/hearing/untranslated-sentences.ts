// Notices what a provider has heard or written down and not translated: all that is said, or a few sentences before it
// goes on with a later one. It is not silent, and would answer any question. But another connection may translate them.
import type { Settings } from '../../../src/shared/host/settings.ts';
import { isOneOf } from '../../../src/shared/values.ts';
import type { ProviderLink } from '../connection/provider-link.ts';
import { textOfEvent, textSideOf, type NormalizedProviderEvent } from '../provider-events/provider-event.ts';
import type { SessionContext } from '../session-context.ts';
import { ANSWERS_WITHIN_MS, TRANSLATION_BEGINS_WITHIN_MS, TRANSLATION_PLACE_ERROR_MS } from './assumptions.ts';
import type { KeptSpeech } from './kept-speech.ts';
import { LONGEST_TIMEOUT_MS } from './response-stall-detector.ts';

/** What follows such a sentence is sent again with it. After a longer pause, the next one would wait too long. */
const LONGEST_PAUSE_MS = 30_000;
/** Each new connection keeps the next sentence waiting for a second. */
const NEXT_QUESTION_MS = 60_000;
/** When more is left out before that, there is a reason for it: songs, or words that the provider refuses. */
const AFTER_REFUSAL_MS = 600_000;
/** What needs a translation: no "嗯", and no song in the language that the audience speaks. */
const SENTENCES: Record<Settings['sourceLanguage'], RegExp> = {
  zh: /(?:(?![嗯啊呃哦哈])\p{Script=Han}\P{Script=Han}*){4}/u,
  en: /[a-z]+\W+[a-z]+\W+[a-z]+/i,
};
const ENDS = ['source_translation_link', 'translation_final', 'translation_cancelled'] as const;

/** Volcengine names a sentence only by its time. */
type SentenceId = string | number;

interface Neighbours {
  readonly ctx: SessionContext;
  readonly kept: KeptSpeech;
  readonly link: ProviderLink;
}

/**
 * Also a part of one, and one that is broken off. But Volcengine's partial texts reach no audience, and an empty answer
 * may open and close a voice without any sound.
 */
function isTranslation(event: NormalizedProviderEvent): boolean {
  if (event.kind === 'audio' || event.kind === 'translation_cancelled') return true;
  const reachesAudience = event.kind === 'translation_final' || Boolean(event.providerUnitId);
  return reachesAudience && textSideOf(event) === 'translation' && textOfEvent(event) !== '';
}

export class UntranslatedSentences {
  readonly #parts: Neighbours;
  /** When each sentence was heard or written down since the last translation, in their order. */
  readonly #waiting = new Map<SentenceId, number>();
  /** The sentence that Qwen translates. */
  #linked: string | undefined;
  /** How far Volcengine has translated this connection's audio; infinite when it does not say. */
  #translatedMs = 0;
  /** The connections in a row that were given up because they translated nothing. */
  #givenUp = 0;
  /** Where the sentences begin that were said since the last translation, and from when on it is clear that each is one. */
  readonly #due = new Map<SentenceId, { readonly startMs: number; readonly clearAtMs: number }>();
  /** How much had been sent when that came. It may hold all that was said before, whichever sentence it names. */
  #sentMs = 0;
  #mayAskFromMs = -Infinity;

  constructor(parts: Neighbours) {
    this.#parts = parts;
  }

  /** Another connection has not helped either. */
  get lasts(): boolean {
    return this.#givenUp > 1 || (this.#givenUp > 0 && this.#haveWaitedLong);
  }

  /** One sentence alone may have been left out for a reason. */
  get areOwed(): boolean {
    return this.#waiting.size > 1;
  }

  /** Before the first translation they may be songs, which are worth one new connection only. */
  get areOverdue(): boolean {
    return this.#haveWaitedLong && (this.#parts.kept.knowsVoice || this.#givenUp === 0);
  }

  get #haveWaitedLong(): boolean {
    const [, secondAtMs = Infinity] = this.#waiting.values();
    const patienceMs = Math.min(ANSWERS_WITHIN_MS * 2 ** this.#givenUp, LONGEST_TIMEOUT_MS);
    return this.#parts.ctx.now() - secondAtMs >= patienceMs;
  }

  /** The connection is given up because they are overdue. */
  noteGivenUp(): void {
    this.#givenUp++;
  }

  /** On a new connection, all will be written down again. */
  forget(): void {
    this.#waiting.clear();
    this.#linked = undefined;
    this.#translatedMs = this.#sentMs = 0;
    this.#due.clear();
  }

  /** Returns true when another connection is worth asking for what this one has left out. */
  take(event: NormalizedProviderEvent): boolean {
    const { ctx, kept, link } = this.#parts;
    const { speech } = link.lifecycle;
    const { kind, sourceProviderUnitId = '', providerUnitId = sourceProviderUnitId } = event;
    const { startTimeMs = speech.startOf(providerUnitId) } = event;
    // It may also hear the songs in the room, or write a sentence down only after its translation.
    const isOwed = () => !speech.isSettled(providerUnitId) && kept.isSellerAt(startTimeMs);
    // What Qwen has heard it also writes down, unless the rest of it hangs.
    if (kind === 'speech_stopped' && isOwed()) {
      this.#waiting.set(providerUnitId, ctx.now());
      this.#noteDue(providerUnitId, startTimeMs, TRANSLATION_BEGINS_WITHIN_MS);
    }
    if (kind === 'source_final') {
      this.#waiting.delete(providerUnitId);
      this.#due.delete(providerUnitId);
      if (isOwed()) this.#noteWritten(event, startTimeMs);
      return false;
    }
    if (kind === 'source_translation_link') this.#linked = event.sourceProviderUnitId;
    const skipsSome = isOneOf(kind, ENDS) && this.#skipsSome(startTimeMs);
    const skipsAll = isTranslation(event) && this.#skipsAll(event);
    return (skipsSome || skipsAll) && kept.knowsVoice;
  }

  #noteWritten(event: NormalizedProviderEvent, startMs: number): void {
    const { ctx } = this.#parts;
    const { providerUnitId, startTimeMs } = event;
    if (!SENTENCES[ctx.settings.sourceLanguage].test(textOfEvent(event))) return;
    this.#noteDue(providerUnitId ?? startMs, startMs, 0);
    const isTranslated = providerUnitId === undefined && (startTimeMs ?? 0) < this.#translatedMs;
    if (!isTranslated) this.#waiting.set(providerUnitId ?? startTimeMs ?? ctx.now(), ctx.now());
  }

  #noteDue(id: SentenceId, startMs: number, clearAfterMs: number): void {
    const clearAtMs = this.#parts.ctx.now() + clearAfterMs;
    if (startMs >= this.#sentMs) this.#due.set(id, { startMs, clearAtMs });
  }

  /** The provider goes on with the sentence at `startMs`, and has not translated one before it. */
  #skipsSome(startMs: number): boolean {
    const { ctx, link } = this.#parts;
    const skipsSome = this.#due
      .values()
      .filter(({ clearAtMs }) => clearAtMs <= ctx.now())
      .map((due) => startMs - due.startMs)
      .some((aheadMs) => aheadMs > TRANSLATION_PLACE_ERROR_MS && aheadMs < LONGEST_PAUSE_MS);
    this.#due.clear();
    this.#sentMs = link.lifecycle.speech.transmittedMs;
    if (!skipsSome) return false;
    const asks = ctx.now() >= this.#mayAskFromMs;
    this.#mayAskFromMs = ctx.now() + (asks ? NEXT_QUESTION_MS : AFTER_REFUSAL_MS);
    return asks;
  }

  /** The provider has translated nothing for long, and goes on with a later sentence. */
  #skipsAll({ kind, startTimeMs, endTimeMs = Infinity }: NormalizedProviderEvent): boolean {
    if (kind === 'translation_final') this.#translatedMs = endTimeMs;
    const [oldest] = this.#waiting.keys();
    const skipsAll = this.#givenUp > 0 && oldest !== undefined && oldest !== (this.#linked ?? startTimeMs);
    this.#waiting.clear();
    this.#givenUp = 0;
    return skipsAll;
  }
}
