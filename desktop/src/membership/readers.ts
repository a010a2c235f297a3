// What the membership adds to the general readers: its error codes, and the service's way to spell names.
import type { MembershipErrorCode } from '../shared/membership/membership-errors.ts';
import { readOrRefuse, recordWith, type Reader } from '../shared/readers.ts';
import { failure } from './service/errors.ts';

/** The checked value, or a failure with `code`. */
export function read<Value>(reader: Reader<Value>, value: unknown, code: MembershipErrorCode = 'INVALID_REQUEST') {
  return readOrRefuse(reader, value, () => failure(code));
}

export const snakeCase = (key: string) => key.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);

/** A record of the service, which writes every name in snake_case. */
export const reply = recordWith(snakeCase);
