// Reads command-line switches of the form `--name=value`. A prefix is the name with its "=".
import { resolve } from 'node:path';

/** Windows shortcuts leave a pair of quotes around a value. */
export const unquoted = (value: string) => value.replace(/^"|"$/g, '');

export const countFlag = (argv: readonly string[], flag: string) => argv.filter((given) => given === flag).length;

/** The value of every argument with that prefix, unchanged. */
export const valuesOf = (argv: readonly string[], prefix: string) =>
  argv.filter((given) => given.startsWith(prefix)).map((given) => given.slice(prefix.length));

/** Empty when the switch is missing. */
export const firstValue = (argv: readonly string[], prefix: string) => unquoted(valuesOf(argv, prefix)[0] ?? '');

/** Absolute; null when the switch is missing or empty. */
export function firstPath(argv: readonly string[], prefix: string): string | null {
  const value = firstValue(argv, prefix);
  return value ? resolve(value) : null;
}

/** Throws `refusal` unless the switch is given exactly once. */
export function onlyValue(argv: readonly string[], prefix: string, refusal: string): string {
  if (valuesOf(argv, prefix).length !== 1) throw new Error(refusal);
  return firstValue(argv, prefix);
}
