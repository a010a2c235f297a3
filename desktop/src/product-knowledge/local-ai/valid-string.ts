// The texts that may go into the local programs and come out of them: no control character but tab and line breaks.
import { text, where, type Reader } from '../../shared/readers.ts';

// oxlint-disable-next-line no-control-regex -- control characters are what it looks for
const CONTROL_CHARACTER = /[\0-\x08\x0b\x0c\x0e-\x1f\x7f]/;

export const validOrBlank = (maximum: number): Reader<string> =>
  where(text(maximum, 0), (value) => !CONTROL_CHARACTER.test(value));

export const validString = (maximum: number): Reader<string> =>
  where(validOrBlank(maximum), (value) => value.trim() !== '');
