// What the membership adds to the general readers: its error codes, and the service's way to spell names.
import type { MembershipErrorCode } from '../shared/membership/membership-errors.ts';
import {
  identifier,
  list,
  matching,
  nullable,
  oneOf,
  orElse,
  readOrRefuse,
  recordWith,
  text,
  whole,
  type Reader,
} from '../shared/readers.ts';
import { isCount } from '../shared/values.ts';
import { failure } from './service/errors.ts';

/** The checked value, or a failure with `code`. */
export function read<Value>(reader: Reader<Value>, value: unknown, code: MembershipErrorCode = 'INVALID_REQUEST') {
  return readOrRefuse(reader, value, () => failure(code));
}

export const snakeCase = (key: string) => key.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);

/**
 * A record of the service, which writes every name in snake_case. Demand only what is used, and give the rest a fallback:
 * an answer that is refused for a field that nobody needs can bar a sale.
 */
export const reply = recordWith(snakeCase);

/** A service may count what it keeps, and then names it by a number. It gets the number back as a text. */
export function orCount(reader: Reader<string>): Reader<string> {
  return (value) => reader(isCount(value) ? String(value) : value);
}

/** Safe as a segment of a path, and as short as the service likes: one that counts what it keeps begins with 1. */
export const pathSegment = matching(/^[\w-]{1,96}$/);

/** What the service calls a thing of its own. */
export const serviceId = orCount(pathSegment);

/** The requests about an order take no shorter id, and nobody may pay for an order that cannot be asked about. */
export const orderId = orCount(identifier);

/** An amount of money. A session's reports write theirs as decimal texts, so the service may do so here too. */
export function amount(minimum = 0): Reader<number> {
  const number = whole(minimum);
  return (value) => number(typeof value === 'string' && /^-?\d{1,16}$/.test(value) ? Number(value) : value);
}

// Where there is nothing, a service may write null or an empty text, also in place of a word or a list. That must not bar
// whatever needs the rest of the answer. A field that is left out is still refused: the answer may not be the service's own.

/** What there is, or null. */
export function ifAny<Value>(reader: Reader<Value>): Reader<Value | null> {
  return (value) => nullable(reader)(value === '' ? null : value);
}

/** One of the known words. The service may have more of them than this version. */
export function knownWord<const Word, const Other>(words: readonly Word[], other: Other): Reader<Word | Other> {
  const known = orElse(oneOf(words), other);
  return (value) => known(value === null ? '' : text(80, 0)(value));
}

export function rows<Row>(reader: Reader<Row>, maximum: number): Reader<Row[]> {
  return (value) => list(reader, maximum)(value === null ? [] : value);
}

/** Leaves out the rows that this version cannot read. */
export function readableRows<Row>(reader: Reader<Row>, maximum: number): Reader<Row[]> {
  const all = rows(orElse(reader, null), maximum);
  return (value) => all(value).filter((row) => row !== null) as Row[];
}
