// The rules that a value must pass to enter the session metrics. A value that fails becomes null; no rule throws.
import { isProviderIdentifier } from '../../identifiers.ts';
import { isSha256, isSha256Hex } from '../../sha256.ts';
import { isCount, isOneOf } from '../../values.ts';

/**
 * The input is `unknown`, so each rule has to prove the type itself before it returns the value.
 */
export type ValueRule<Value> = (value: unknown) => Value | null;

export const MAX_COUNTER = 1_000_000_000;
/**
 * One week, 604,800,000 ms. That value itself still passes; one more gives null.
 */
const MAX_EVENT_MILLISECONDS = 7 * 24 * 60 * 60 * 1000;

/**
 * A listed word counts only when a separator or an end of the text stands on both sides. So
 * `provider-token-expired` is caught, but `too-many-tokens` is not, because an "s" follows
 * "token".
 */
const SENSITIVE_IDENTIFIER_PATTERN =
  /(?:^|[-_.:])(?:sk|api[-_]?key|access[-_]?key|secret|token|bearer|password|credential)(?:$|[-_.:])/i;
/**
 * Checks the shape only: month 13 matches here and is refused later, as an invalid date. The time
 * of day is required; seconds and the offset are optional.
 */
const ISO_DATE_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d(?::\d\d(?:\.\d+)?)?(?:Z|[+-]\d\d:?\d\d)?$/;

/** Adding 0 turns -0, which JSON cannot hold, into 0. */
const withoutNegativeZero = (value: number) => value + 0;

/**
 * The limits are inclusive and apply before rounding, so a value just above the maximum is
 * refused, not rounded down into range. NaN fails both comparisons. A `scale` of 100 keeps two
 * decimals.
 */
function roundedWithin(minimum: number, maximum: number, scale: number): ValueRule<number> {
  return (value) =>
    typeof value === 'number' && value >= minimum && value <= maximum
      ? withoutNegativeZero(Math.round(value * scale) / scale)
      : null;
}

/**
 * Returns an accepted value unrounded. One above the maximum becomes null and is not lowered to
 * it, unlike in `addCounter`.
 */
function wholeWithin(minimum: number, maximum: number): ValueRule<number> {
  return (value) => (isCount(value) && value >= minimum && value <= maximum ? withoutNegativeZero(value) : null);
}

export const safeCount = wholeWithin(0, MAX_COUNTER);
export const safePositiveCount = wholeWithin(1, MAX_COUNTER);
export const safeProductReferenceCandidateCount = wholeWithin(0, 10_000);
export const safeMilliseconds = roundedWithin(0, MAX_EVENT_MILLISECONDS, 1);
export const safeDbfs = roundedWithin(-160, 0, 100);
export const safeDbRange = roundedWithin(0, 160, 100);
export const safeUnitRatio = roundedWithin(0, 1, 1000);
export const safePlaybackRate = roundedWithin(1, 1.25, 1000);
export const safeSpeechRate = roundedWithin(0.5, 2, 1000);

export const safeBoolean: ValueRule<boolean> = (value) => (typeof value === 'boolean' ? value : null);
export const safeHash: ValueRule<string> = (value) => (isSha256(value) ? value : null);
export const safeRawSha256: ValueRule<string> = (value) => (isSha256Hex(value) ? value : null);

export function allowedString<const Word extends string>(value: unknown, words: readonly Word[]): Word | null {
  return isOneOf(value, words) ? value : null;
}

export function safeIdentifier(value: unknown): string | null {
  const text = typeof value === 'string' ? value.trim() : '';
  return /^[\w.:-]{1,120}$/.test(text) ? text : null;
}

/**
 * Tests and returns the trimmed text, so outer spaces neither hide a sensitive word nor reach the
 * metrics.
 */
export function safeDiagnosticCode(value: unknown): string | null {
  const code = safeIdentifier(value);
  return code && !SENSITIVE_IDENTIFIER_PATTERN.test(code) ? code : null;
}

/**
 * Does not trim: an identifier with a leading space is refused, whereas `safeDiagnosticCode` would
 * tidy it.
 */
export function safeModelIdentifier(value: unknown): string | null {
  return typeof value === 'string' && isProviderIdentifier(value) && !SENSITIVE_IDENTIFIER_PATTERN.test(value)
    ? value
    : null;
}

/** Takes ISO 8601 text or milliseconds since 1970, and returns UTC text with milliseconds. */
export function safeTimestamp(value: unknown): string | null {
  // `Date` alone would also read texts such as "room 1" as a date.
  const readable = typeof value === 'number' || (typeof value === 'string' && ISO_DATE_TIME.test(value));
  if (!readable) return null;
  const instant = new Date(value);
  const year = instant.getUTCFullYear();
  // An invalid date has the year NaN, which fails both comparisons, so `toISOString` is not
  // reached; it would throw. Years outside 0 to 9999 would be written with a sign and six digits.
  return year >= 0 && year <= 9999 ? instant.toISOString() : null;
}

/**
 * Stops at the maximum, so a long-running total does not grow past what `safeCount` accepts.
 */
export function addCounter(current: number, increment = 1): number {
  return Math.min(MAX_COUNTER, current + increment);
}

/**
 * Null means "no value yet": null and 5 give 5, and two nulls give null. `??` keeps a 0 that `||`
 * would pass over.
 */
export function maxNullable(current: number | null, value: number | null): number | null {
  return current === null || value === null ? (current ?? value) : Math.max(current, value);
}
