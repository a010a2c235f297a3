// Counts the tokens of whole lists. A full buffer takes milliseconds, so a list that has not changed is counted once.
import { sha256Digest } from '../../../base/digest.ts';
import { BoundedMap } from '../../../shared/bounded.ts';
import { isWholeUpTo } from './limits.ts';

const MAX_TOKEN_COUNT = 100_000_000;
const REMEMBERED_COUNTS = 32;

/** The counting function failed or gave no count. */
export class CountingFault extends Error {}

export type CountList = (list: readonly object[]) => number;

export function checkedCount(countTokens: (text: string) => unknown, text: string): number {
  let count: unknown;
  try {
    count = countTokens(text);
  } catch (cause) {
    throw new CountingFault('Counting tokens failed', { cause });
  }
  if (isWholeUpTo(count, MAX_TOKEN_COUNT)) return count;
  // A promise is no count. Should it fail later, that must not end the host as an unhandled rejection.
  Promise.resolve(count).catch(() => {});
  throw new CountingFault('Counting tokens gave no count');
}

/** Keeps digests and numbers, never text. An empty list counts 0, so a buffer that is off needs no tokenizer. */
export function createListCounter(countTokens: (text: string) => unknown): CountList {
  const counts = new BoundedMap<string, number>(REMEMBERED_COUNTS);
  return (list) => {
    if (list.length === 0) return 0;
    const json = JSON.stringify(list);
    const digest = sha256Digest(json);
    const count = counts.get(digest) ?? checkedCount(countTokens, json);
    // Moves it to the end, so that the lists which are asked for all the time stay.
    counts.delete(digest);
    counts.set(digest, count);
    return count;
  };
}
