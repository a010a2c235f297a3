// Tests for the details that are taken whole or not at all.
import type { PlainRecord } from '../../shared/values.ts';

type Present<Values> = { [Name in keyof Values]: NonNullable<Values[Name]> };

/** Takes the results of several value rules, and returns null if one of them failed. */
export function allPresent<const Values extends object>(values: Values): Present<Values> | null {
  return Object.values(values).includes(null) ? null : (values as Present<Values>);
}

/** Whether the detail holds each of these members with exactly this value. */
export function states(detail: PlainRecord, expected: PlainRecord): boolean {
  return Object.entries(expected).every(([name, value]) => detail[name] === value);
}

/** Whether the detail holds no member that `accepted` lacks. */
export function hasOnlyKeysOf(detail: PlainRecord, accepted: object): boolean {
  return Object.keys(detail).every((name) => Object.hasOwn(accepted, name));
}
