// The guard against a late answer: "did the account change while I waited?", and "the latest request wins".

/** Taken before a wait and asked after it. */
export interface GenerationMark {
  /** False from the next `advance` on, and never true again: not even when the same account signs in again. */
  isCurrent(): boolean;
}

/** Its owner advances it; everybody else is handed only a way to take a mark. */
export class Generation {
  #count = 0;

  mark(): GenerationMark {
    const count = this.#count;
    return { isCurrent: () => count === this.#count };
  }

  /** Makes every earlier mark stale. Returns a fresh one, for a request that replaces those before it. */
  advance(): GenerationMark {
    this.#count++;
    return this.mark();
  }
}
