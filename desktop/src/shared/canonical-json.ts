// A digest of a value that does not depend on the order in which its members were written.
import { sha256 } from './sha256.ts';
import { isPlainRecord } from './values.ts';

function withSortedKeys(_key: string, value: unknown): unknown {
  if (!isPlainRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).sort(([a], [b]) => a.localeCompare(b)));
}

export function canonicalJsonSha256(value: unknown): string {
  return sha256(JSON.stringify(value, withSortedKeys));
}
