// What a lost connection left unfinished is translated again on the next. Here the new translation gets the name of the old
// one, and so takes its place in the transcript instead of standing beside it.
import { BoundedMap } from '../../../src/shared/bounded.ts';

export interface SentenceId {
  readonly generation: number;
  readonly unitId: string;
}

const REMEMBERED_SENTENCES = 256;

/** After an outage of two minutes, so many may be recognised before the first of them is translated. */
export const MAX_REPEATED_SENTENCES = 100;

const keyOf = ({ generation, unitId }: SentenceId) => `${generation}:${unitId}`;

export class RepeatedSentences {
  /** Whether audio is being translated again. Without that, an unfinished sentence is never coming back. */
  readonly #isRepeating: () => boolean;
  readonly #firstIds = new BoundedMap<string, SentenceId>(REMEMBERED_SENTENCES);
  #unfinished: SentenceId[] = [];

  constructor(isRepeating: () => boolean) {
    this.#isRepeating = isRepeating;
  }

  /** The provider translates that sentence once more, on the same connection. */
  replace(id: SentenceId, next: SentenceId): void {
    this.#firstIds.set(keyOf(next), this.firstIdOf(id));
  }

  /** Returns the id under which the sentence was first translated. */
  firstIdOf(id: SentenceId): SentenceId {
    const key = keyOf(id);
    const known = this.#firstIds.get(key);
    if (known) return known;
    if (!this.#isRepeating()) this.#unfinished = [];
    const first = this.#unfinished.shift() ?? id;
    this.#firstIds.set(key, first);
    return first;
  }

  /** Takes the sentences in their order. */
  expectAgain(sentences: readonly SentenceId[]): void {
    this.#unfinished = [...sentences.map((id) => this.firstIdOf(id)), ...this.#unfinished];
  }
}
