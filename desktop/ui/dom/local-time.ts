// A moment as the date and time of this computer's zone.

/**
 * Chinese, with hours from 0 to 23. The hour cycle stands in the tag, because with options the engine would make a new
 * formatter for each call.
 */
const LOCALE = 'zh-CN-u-hc-h23';

export function formatLocalTime(value: string | number): string {
  return new Date(value).toLocaleString(LOCALE);
}
