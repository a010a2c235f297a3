// Building blocks for patterns that run on strangers' text. None may take quadratic time: the same thread relays the sound.

/** Where two alternatives begin at the same place, the one listed first wins. */
export const anyOf = (...rows: RegExp[]) => new RegExp(rows.map(({ source }) => source).join('|'), 'i');

export const wholeWords = (...rows: RegExp[]) => new RegExp(String.raw`\b(?:${anyOf(...rows).source})\b`, 'i');

/** A template tag: `pattern('i')` joins patterns (each as one group) and plain pieces of source into a new pattern. */
export function pattern(flags = '') {
  return (pieces: TemplateStringsArray, ...parts: (RegExp | string)[]): RegExp => {
    const sources = parts.map((part) => (typeof part === 'string' ? part : `(?:${part.source})`));
    return new RegExp(String.raw(pieces, ...sources), flags);
  };
}

/** Finds all matches of a pattern, from left to right. */
export class Search {
  readonly plain: RegExp;
  readonly #skipping: RegExp | undefined;

  /**
   * A pattern that begins with a run (of digits, say) is tried again at every character of a run that it does not
   * match. Name that `run`, and it is skipped whole. This is right only if a failure at one place of the run means
   * a failure at all its later places.
   */
  constructor({ source, flags }: RegExp, run?: RegExp) {
    this.plain = new RegExp(source, `${flags}g`);
    this.#skipping = run && new RegExp(`${source}|(${run.source})`, `${flags}g`);
  }

  *matchesIn(text: string): Generator<RegExpExecArray, void> {
    if (!this.#skipping) return yield* text.matchAll(this.plain);
    for (const match of text.matchAll(this.#skipping)) if (match.at(-1) === undefined) yield match;
  }
}

/** In UTF-16 code units; the end is exclusive. */
export interface Span {
  readonly start: number;
  readonly end: number;
}

export const spanOf = ({ index, 0: text }: RegExpExecArray): Span => ({ start: index, end: index + text.length });

/** Keeps the text's length, so that every span stays valid. */
export function blankSpan(text: string, { start, end }: Span): string {
  return text.slice(0, start) + ' '.repeat(end - start) + text.slice(end);
}
