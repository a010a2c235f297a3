// Random numbers that repeat for the same seed, so that a failing run can be run again.

/** Returns a whole number below `limit`. */
export type Random = (limit: number) => number;

export function seededRandom(seed: number): Random {
  let state = Math.imul(seed, 0x9e37_79b1);
  return (limit) => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return (state >>> 12) % limit;
  };
}
