// A text and a digest of a value that do not depend on the order in which its members were written. Digests that others
// compare rest on both, so each keeps its own way of sorting.
import { sha256 } from './sha256.ts';
import { isPlainRecord } from './values.ts';

function sortedJson(value: unknown, compareKeys: (a: string, b: string) => number): string {
  return JSON.stringify(value, (_key, member: unknown) =>
    isPlainRecord(member) ? Object.fromEntries(Object.entries(member).sort(([a], [b]) => compareKeys(a, b))) : member,
  );
}

/** Sorts the keys by code unit. */
export function stableStringify(value: unknown): string {
  return sortedJson(value, (a, b) => (a < b ? -1 : 1));
}

/** Sorts the keys by locale. */
export function canonicalJsonSha256(value: unknown): string {
  return sha256(sortedJson(value, (a, b) => a.localeCompare(b)));
}
