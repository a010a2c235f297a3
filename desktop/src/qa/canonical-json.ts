// The one JSON text of a value, for digests that must come out the same in every version and locale.
import { sha256Digest } from '../base/digest.ts';
import { isPlainRecord } from '../shared/values.ts';

/**
 * Compact, with the keys in the order of their UTF-16 code units. `JSON.stringify` cannot do that: it puts keys that
 * look like numbers first. A member without a value is left out.
 */
export function canonicalJson(value: unknown): string {
  if (Array.isArray(value)) return `[${Array.from(value, canonicalJson).join(',')}]`;
  if (isPlainRecord(value)) {
    const keys = Object.keys(value).filter((key) => value[key] !== undefined);
    const members = keys.sort().map((key) => `${JSON.stringify(key)}:${canonicalJson(value[key])}`);
    return `{${members.join(',')}}`;
  }
  if (typeof value === 'number' && !Number.isFinite(value)) throw new Error('规范化 JSON 不接受非有限数字');
  return JSON.stringify(value ?? null);
}

/** In lower-case hex. A text is digested with its quotation marks. */
export const sha256Canonical = (value: unknown) => sha256Digest(canonicalJson(value));
