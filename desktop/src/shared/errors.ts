// Helpers for reading a caught error.
import { asRecord, textOf } from './values.ts';

export function errorMessage(error: unknown): string {
  const { message } = asRecord(error);
  return typeof message === 'string' ? message : textOf(error);
}

/** The machine code of an error, such as "ENOENT" or "WALLET_INSUFFICIENT"; empty when it has none. */
export function errorCode(error: unknown): string {
  const { code } = asRecord(error);
  return typeof code === 'string' ? code : '';
}

/** Creates an error with a machine-readable code. The message, if given, is meant for the seller. */
export function codedError(code: string, message = code): Error & { readonly code: string } {
  return Object.assign(new Error(message), { code });
}
