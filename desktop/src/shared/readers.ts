// Field tables for outside data that is refused when it is wrong: only the listed fields pass, each checked for type
// and length. Data that is repaired instead is read with `values.ts`.
import { isLoopbackHostname } from './loopback.ts';
import { isOneOf, isPlainRecord, type PlainRecord } from './values.ts';

/** Gives the value in its checked form, or raises `Malformed`. */
export type Reader<Value> = (value: unknown) => Value;

type Fields<Shape> = { readonly [Key in keyof Shape]-?: Reader<Shape[Key]> };

class Malformed extends Error {}

function malformed(): never {
  throw new Malformed();
}

export function orElse<Value, const Fallback>(reader: Reader<Value>, fallback: Fallback): Reader<Value | Fallback> {
  return (value) => {
    try {
      return reader(value);
    } catch (error) {
      if (error instanceof Malformed) return fallback;
      throw error;
    }
  };
}

/** The checked value, or the error that `refusal` makes. */
export function readOrRefuse<Value>(reader: Reader<Value>, value: unknown, refusal: () => Error): Value {
  try {
    return reader(value);
  } catch (error) {
    throw error instanceof Malformed ? refusal() : error;
  }
}

export function where<Value>(reader: Reader<Value>, holds: (value: Value) => boolean): Reader<Value> {
  return (value) => {
    const result = reader(value);
    return holds(result) ? result : malformed();
  };
}

export function optional<Value, const Missing>(reader: Reader<Value>, missing: Missing): Reader<Value | Missing> {
  return (value) => (value == null ? missing : reader(value));
}

export const nullable = <Value>(reader: Reader<Value>) => optional(reader, null);

export function text(maximum: number, minimum = 1): Reader<string> {
  return (value) =>
    typeof value === 'string' && value.length >= minimum && value.length <= maximum ? value : malformed();
}

export function trimmed(reader: Reader<string>): Reader<string> {
  return (value) => reader(typeof value === 'string' ? value.trim() : value);
}

export function matching(pattern: RegExp): Reader<string> {
  return (value) => (typeof value === 'string' && pattern.test(value) ? value : malformed());
}

export function oneOf<const Choice>(choices: readonly Choice[]): Reader<Choice> {
  return (value) => (isOneOf(value, choices) ? value : malformed());
}

export const finite: Reader<number> = (value) => (Number.isFinite(value) ? Number(value) : malformed());

export function whole(minimum = 0, maximum = Number.MAX_SAFE_INTEGER): Reader<number> {
  return where(finite, (number) => Number.isInteger(number) && number >= minimum && number <= maximum);
}

export function list<Item>(reader: Reader<Item>, maximum: number): Reader<Item[]> {
  return (value) => (Array.isArray(value) && value.length <= maximum ? Array.from(value, reader) : malformed());
}

/** Whether the address is safe to open in the default browser, which would also open a `file:` address. */
function isWebAddress(text: string): boolean {
  const url = URL.parse(text);
  if (!url || url.username || url.password) return false;
  return url.protocol === 'https:' || (url.protocol === 'http:' && isLoopbackHostname(url.hostname));
}

export const anyRecord: Reader<PlainRecord> = (value) => (isPlainRecord(value) ? value : malformed());
export const flag = oneOf([true, false]);
export const time = where(text(40), (value) => !Number.isNaN(Date.parse(value)));
export const webAddress = where(text(2048), isWebAddress);
/** Safe as a segment of a path. */
export const identifier = matching(/^[\w-]{8,96}$/);

/** For a peer that spells the fields in its own way: `keyOf` turns our name into its name. */
export function recordWith(keyOf: (key: string) => string) {
  return <Shape>(fields: Fields<Shape>): Reader<Shape> =>
    (value) => {
      const source = anyRecord(value);
      const entries = Object.entries<Reader<unknown>>(fields).map(([key, reader]) => [key, reader(source[keyOf(key)])]);
      return Object.fromEntries(entries) as Shape;
    };
}

/** A record of a page or of a file. */
export const record = recordWith((key) => key);
