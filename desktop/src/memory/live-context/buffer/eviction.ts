// Shrinks a list until it fits its limits, with few tries: each try costs a count of the whole list.

/** The order of eviction: what belongs to the current product goes last. */
export function otherProductsFirst<Item>(items: readonly Item[], isCurrent: (item: Item) => boolean): Item[] {
  return [...items.filter((item) => !isCurrent(item)), ...items.filter(isCurrent)];
}

export interface Eviction<Item> {
  /** All the items, in the order in which they go. */
  readonly victims: readonly Item[];
  /** How many will probably have to go. A good guess saves tries; the result does not depend on it. */
  readonly guess: number;
  /** Taken to hold for the empty list. */
  readonly fits: (kept: readonly Item[]) => boolean;
}

/** Evicts as few as possible: searches outwards from the guess in doubling steps, and then by bisection. */
export function evictUntilFits<Item>(items: readonly Item[], { victims, guess, fits }: Eviction<Item>): Item[] {
  function without(count: number): Item[] {
    const evicted = new Set(victims.slice(0, count));
    return items.filter((item) => !evicted.has(item));
  }

  let tooFew = -1;
  let enough = items.length;
  let next = Math.min(guess, enough - 1);
  for (let step = 1; enough - tooFew > 1; step *= 2) {
    const count = next > tooFew && next < enough ? next : Math.floor((tooFew + enough) / 2);
    if (fits(without(count))) [enough, next] = [count, count - step];
    else [tooFew, next] = [count, count + step];
  }
  return without(enough);
}
