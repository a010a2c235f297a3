// Tells what the seller has typed since the form was filled, and lays it over a newer record.
import { isPlainRecord } from '../../../src/shared/values.ts';

/** Returns `next` with every value in which `typed` differs from `filled`. */
export function withEdits<Value>(next: Value, filled: Value, typed: Value): Value {
  if (!isPlainRecord(next) || !isPlainRecord(filled) || !isPlainRecord(typed)) return typed === filled ? next : typed;
  const values = Object.entries(next).map(([key, value]) => [key, withEdits(value, filled[key], typed[key])]);
  return Object.fromEntries(values) as Value;
}
