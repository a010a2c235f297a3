// Cuts a growing translation into phrases as soon as each is safe to speak, so that synthesis starts mid-sentence.
import { collapseWhitespace } from '../../../src/shared/text.ts';
import { boundariesOf, countWords, isSpeakable, standsAlone, thresholdCut } from './phrase-rules.ts';

const defaults = {
  maxWords: 8,
  maxChars: 42,
  minWeakBoundaryWords: 4,
  minWeakBoundaryChars: 18,
  /** The first phrase of a turn is taken from the live text, before the provider has confirmed it. */
  emitProvisionalOpening: true,
  emitThresholdCuts: true,
  emitWeakBoundaries: true,
  /** A safe run of confirmed words is released before any boundary: as the opening only, or anywhere. */
  emitConfirmedOpening: false,
  emitConfirmedPhrases: false,
};

export type TtsPhraseSegmenterOptions = Readonly<Partial<typeof defaults>>;

const afterSpace = (text: string, position: number) => (text[position] === ' ' ? position + 1 : position);

/** What gives no sound stays with the phrase before it, or is left out. */
function joinSilentPieces(pieces: readonly string[]): string[] {
  const phrases: string[] = [];
  for (const piece of pieces)
    if (isSpeakable(piece)) phrases.push(piece.trim());
    else if (phrases.length > 0) phrases[phrases.length - 1] += piece.trimEnd();
  return phrases;
}

export class TtsPhraseSegmenter {
  readonly #options: typeof defaults;
  /** Everything before this position of the stable text has been released. */
  #emittedStable = 0;
  /** Where a phrase ends that was released from live text and that the stable text has not reached yet. */
  #provisionalEnd: number | null = null;
  #provisionalOpeningAllowed = true;

  constructor(options: TtsPhraseSegmenterOptions = {}) {
    this.#options = { ...defaults, ...options };
  }

  /** Takes the whole text so far, and returns the phrases that this call releases. */
  push(stableText: string, liveText = stableText, final = false): string[] {
    const stable = collapseWhitespace(stableText);
    const pieces = [this.#provisionalOpening(collapseWhitespace(liveText))];
    if (this.#provisionalEnd !== null && stable.length >= this.#provisionalEnd) {
      this.#emittedStable = this.#provisionalEnd;
      this.#provisionalEnd = null;
    }
    if (stable.length >= this.#emittedStable) {
      pieces.push(...this.#cutAtBoundaries(stable, !final));
      pieces.push(...(final ? [this.#take(stable, stable.length)] : this.#cutRemainder(stable)));
    }
    const phrases = joinSilentPieces(pieces);
    if (phrases.length > 0) this.#provisionalOpeningAllowed = false;
    return phrases;
  }

  beginTurn(): void {
    this.#provisionalEnd = null;
    this.#provisionalOpeningAllowed = true;
  }

  reset(): void {
    this.#emittedStable = 0;
    this.beginTurn();
  }

  #provisionalOpening(live: string): string {
    if (!this.#options.emitProvisionalOpening || !this.#provisionalOpeningAllowed) return '';
    const [boundary] = boundariesOf(live, this.#emittedStable, true);
    if (!boundary) return '';
    const phrase = live.slice(this.#emittedStable, boundary.end).trim();
    if (!boundary.strong && (countWords(phrase) < 2 || phrase.length < 10)) return '';
    this.#provisionalEnd = boundary.end;
    return phrase;
  }

  *#cutAtBoundaries(stable: string, growing: boolean): Generator<string> {
    const { emitWeakBoundaries, minWeakBoundaryWords, minWeakBoundaryChars, emitConfirmedPhrases } = this.#options;
    // The punctuation that closes a confirmed phrase can arrive after that phrase was released.
    const releasesPunctuation = emitConfirmedPhrases && this.#emittedStable > 0;
    const isWorthSpeaking = (piece: string) =>
      countWords(piece) >= minWeakBoundaryWords ||
      piece.length >= minWeakBoundaryChars ||
      (releasesPunctuation && !isSpeakable(piece));
    for (const { end, strong } of boundariesOf(stable, this.#emittedStable, growing)) {
      const piece = stable.slice(this.#emittedStable, end).trim();
      if (strong || (emitWeakBoundaries && isWorthSpeaking(piece))) yield this.#take(stable, end);
    }
  }

  *#cutRemainder(stable: string): Generator<string> {
    const { emitThresholdCuts, maxWords, maxChars } = this.#options;
    if (this.#endsInSafePhrase(stable)) yield this.#take(stable, stable.length);
    if (!emitThresholdCuts) return;
    for (;;) {
      const start = afterSpace(stable, this.#emittedStable);
      const cut = thresholdCut(stable.slice(start), maxWords, maxChars);
      if (cut === 0) return;
      yield this.#take(stable, afterSpace(stable, start + cut));
    }
  }

  #endsInSafePhrase(stable: string): boolean {
    const phrase = stable.slice(this.#emittedStable).trim();
    const words = countWords(phrase);
    if (this.#options.emitConfirmedPhrases) {
      const startsClause = /(?:^|[.!?,:;。！？；，：]\s*)$/.test(stable.slice(0, this.#emittedStable));
      return words >= 3 && phrase.length >= 18 && standsAlone(startsClause ? phrase.replace(/^if /i, '') : phrase);
    }
    const isOpening = this.#options.emitConfirmedOpening && this.#emittedStable === 0;
    return isOpening && words >= 8 && words <= 12 && standsAlone(phrase);
  }

  #take(stable: string, end: number): string {
    const piece = stable.slice(this.#emittedStable, end);
    this.#emittedStable = end;
    return piece;
  }
}
