// Helpers for reading untrusted values: a page's request, a file, a peer's frame.

export type PlainRecord = Record<string, unknown>;

export function isPlainRecord(value: unknown): value is PlainRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** The value when it is a record, else an empty one, so that its fields can be read without a check. */
export function asRecord(value: unknown): PlainRecord {
  return isPlainRecord(value) ? value : {};
}

export function isOneOf<const Choice>(value: unknown, choices: readonly Choice[]): value is Choice {
  return choices.includes(value as Choice);
}

export function clamp(value: number, minimum: number, maximum: number): number {
  return Math.min(maximum, Math.max(minimum, value));
}

/**
 * Null, false and "" count as 0 and so give the lower bound; only a value that is not a number at all gives the
 * fallback.
 */
export function finiteBetween(value: unknown, minimum: number, maximum: number, fallback: number): number {
  const number = numberOf(value);
  return Number.isFinite(number) ? clamp(number, minimum, maximum) : fallback;
}

/** A whole number for a limit or a budget. A missing value, 0 and what is no number give the fallback. */
export function roundedBetween(value: unknown, minimum: number, maximum: number, fallback: number): number {
  return clamp(Math.round(numberOf(value) || fallback), minimum, maximum);
}

/** Like `Number`, which would throw on parsed JSON that carries a `toString` of its own. */
export function numberOf(value: unknown): number {
  return isPlainRecord(value) ? Number.NaN : Number(Array.isArray(value) ? textOf(value) : value);
}

/** Any value as text; a missing one is empty. */
export function textOf(value: unknown): string {
  try {
    // oxlint-disable-next-line typescript/no-base-to-string -- "[object Object]" is the wanted text of a record
    return String(value ?? '');
  } catch {
    // Parsed JSON can carry a `toString` that is not a function.
    return '[object Object]';
  }
}

/** Returns the parsed value, or undefined if the text is not JSON. Valid JSON never parses to undefined. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** Freezes a table with everything in it. */
export function deepFreeze<const Table>(table: Table): Table {
  if (typeof table === 'object' && table !== null) Object.values(table).forEach(deepFreeze);
  return Object.freeze(table);
}

/** A record with one value for each key, in the order of the keys. */
export function recordOf<Key extends string, Value>(
  keys: readonly Key[],
  valueOf: (key: Key) => Value,
): Record<Key, Value> {
  return Object.fromEntries(keys.map((key) => [key, valueOf(key)])) as Record<Key, Value>;
}

/** A safe integer that is not negative. */
export function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0;
}
