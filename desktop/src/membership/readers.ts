// What the membership adds to the general readers: its error codes, and the service's way to spell names.
import type { MembershipErrorCode } from '../shared/membership/membership-errors.ts';
import { list, oneOf, orElse, readOrRefuse, recordWith, text, type Reader } from '../shared/readers.ts';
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

/** One of the known words. The service may have more of them than this version. */
export function knownWord<const Word, const Other>(words: readonly Word[], other: Other): Reader<Word | Other> {
  const known = orElse(oneOf(words), other);
  return (value) => known(text(80)(value));
}

/** Leaves out the rows that this version cannot read. */
export function readableRows<Row>(reader: Reader<Row>, maximum: number): Reader<Row[]> {
  const rows = list(orElse(reader, null), maximum);
  return (value) => rows(value).filter((row) => row !== null) as Row[];
}
