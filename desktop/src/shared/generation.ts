// The guard against a late answer: "did the account change while I waited?", and "the latest request wins".

/** Taken before a wait and asked after it. */
export interface Mark {
  isCurrent(): boolean;
}

/** Current while `read` returns what it returns now: for work that may go on if the same account signs in again. */
export function markValue(read: () => string): Mark {
  const value = read();
  return { isCurrent: () => read() === value };
}

/** Its marks never become current again after an `advance`. Only its owner advances it; others just take marks. */
export class Generation {
  #count = 0;

  mark(): Mark {
    const count = this.#count;
    return { isCurrent: () => count === this.#count };
  }

  /** Makes every earlier mark stale. Returns a fresh one, for a request that replaces those before it. */
  advance(): Mark {
    this.#count++;
    return this.mark();
  }
}
