// A time as the value of a local date-and-time input.

/** Empty for no time, or one that cannot be read. The zone's offset is that of the time itself, not of today. */
export function toDateTimeLocalValue(isoTime: string | null): string {
  const time = new Date(isoTime ?? NaN);
  if (Number.isNaN(time.getTime())) return '';
  return new Date(time.getTime() - time.getTimezoneOffset() * 60_000).toISOString().slice(0, 16);
}
