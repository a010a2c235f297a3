// The checklist's time values: accepted with any zone, stored in UTC.

export interface ClockOption {
  /** An instant, or a function that returns one. The default is the system clock. */
  readonly now?: string | (() => string);
}

const INSTANT = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d{1,9})?(?:Z|[+-]\d\d:\d\d)$/;

/** Null for text that is no valid time. */
const inUtc = (text: string): string | null => new Date(text).toJSON();

export function normalizeInstant(value: unknown, label: string): string {
  const text = typeof value === 'string' ? value.trim() : '';
  if (!INSTANT.test(text)) throw new Error(`${label}必须是带时区的 ISO 时间`);
  const day = text.slice(0, 10);
  const instant = inUtc(text);
  // `Date` carries 30 February into March, and an offset can lead to a year that would not be accepted when read back.
  if (!instant || !inUtc(day)?.startsWith(day) || !INSTANT.test(instant)) throw new Error(`${label}不是有效时间`);
  return instant;
}

export function currentInstant({ now = () => new Date().toISOString() }: ClockOption): string {
  return normalizeInstant(typeof now === 'function' ? now() : now, '验收更新时间');
}
