// Detects from its key names whether a value may contain a secret.
import { isPlainRecord, type PlainRecord } from '../shared/values.ts';

export const SECRET_FIELD_PATTERN =
  /api.?key|access.?key|secret|password|authorization|bearer|token|cookie|session.?id|tt.?target.?idc/i;

/** Looks at every depth. */
export function containsKeyMatching(value: unknown, pattern: RegExp): boolean {
  // The set grows during the loop, so deep nesting cannot overflow the stack and a cycle is visited only once.
  const reached = new Set([value]);
  for (const item of reached) {
    if (typeof item !== 'object' || item === null) continue;
    for (const [key, inner] of Object.entries(item)) {
      if (pattern.test(key)) return true;
      reached.add(inner);
    }
  }
  return false;
}

export function containsForbiddenSecretFields(value: unknown): boolean {
  return containsKeyMatching(value, SECRET_FIELD_PATTERN);
}

/** What may be kept in a file that is not encrypted. */
export function isSecretFreeRecord(value: unknown): value is PlainRecord {
  return isPlainRecord(value) && !containsForbiddenSecretFields(value);
}
