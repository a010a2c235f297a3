// Amounts, times and names as the screens write them.
import type { SelectOption } from '../../dom/update.ts';
import { SHELL_TEXT } from '../../messages/shell-text.ts';

/**
 * Turns raw numbers, previews and ids into the Chinese text shown on screen. Each function is pure
 * and has a fallback for input it can't express, so a caller gets a string and not an exception
 * for a missing amount or an unknown id. The two clocks share one routine for minutes and seconds.
 */
const UNKNOWN_AMOUNT = '待核对';
const PREVIEW_LENGTH = 100;
const PREVIEW_SHORTEST_CUT = 60;

export const MEMBERSHIP_STATUS_LABELS: Readonly<Record<string, string>> = {
  NONE: '尚未开通会员',
  尚未开通会员: '尚未开通会员',
  ACTIVE: '会员有效',
  有效会员: '会员有效',
  会员有效: '会员有效',
  EXPIRED: '会员已到期',
  会员已到期: '会员已到期',
  PAUSED: '会员已暂停',
  会员已暂停: '会员已暂停',
  FROZEN: '账号已冻结',
  账号已冻结: '账号已冻结',
};

const twoDigits = (value: number) => String(value).padStart(2, '0');

export function formatYuan(value: number | null): string {
  return value !== null && Number.isFinite(value) ? `¥${value.toFixed(2)}` : UNKNOWN_AMOUNT;
}

/**
 * Rounds down to whole minutes: 3900 seconds are 65 minutes, shown as 1 hour 5 minutes.
 */
export function formatApproxDuration(seconds: number): string {
  if (!Number.isFinite(seconds) || seconds < 0) return UNKNOWN_AMOUNT;
  const minutes = Math.floor(seconds / 60);
  if (minutes === 0) return '不足 1 分钟';
  return minutes < 60 ? `约 ${minutes} 分钟` : `约 ${Math.floor(minutes / 60)} 小时 ${minutes % 60} 分钟`;
}

export function formatClock(seconds = 0): string {
  // NaN and negative values become 0. For 3725, the remainder 125 gives "02:05", and the hour is
  // put before it: "1:02:05".
  const whole = Math.max(0, Math.floor(seconds) || 0);
  const withinHour = formatEntryClock((whole % 3600) * 1000);
  return whole < 3600 ? withinHour : `${Math.floor(whole / 3600)}:${withinHour}`;
}

/** Unlike `formatClock`, the minutes go on past 59. */
export function formatEntryClock(milliseconds: number): string {
  const seconds = Math.floor(milliseconds / 1000);
  return `${twoDigits(Math.floor(seconds / 60))}:${twoDigits(seconds % 60)}`;
}

/** The host cuts a preview at 100 UTF-16 code units, often inside a word and at times inside an emoji. */
export function shortenPreview(text: string): string {
  // A text of exactly 100 units counts as cut, since a whole one can't be told apart.
  if (text.length < PREVIEW_LENGTH) return text;
  const lastSpace = text.lastIndexOf(' ');
  // With the `u` flag this matches only a lone surrogate, so a complete emoji at the end stays.
  const shortened = lastSpace >= PREVIEW_SHORTEST_CUT ? text.slice(0, lastSpace) : text.replace(/\p{Surrogate}$/u, '');
  return `${shortened.trimEnd()}…`;
}

export function shellMembershipStatusLabel(status: string): string {
  // `hasOwn` keeps a status such as "constructor" from finding an inherited property.
  return Object.hasOwn(MEMBERSHIP_STATUS_LABELS, status) ? MEMBERSHIP_STATUS_LABELS[status]! : '状态待确认';
}

export function choiceLabel(choices: readonly SelectOption[], id: string): string {
  return choices.find((choice) => choice.id === id)?.label ?? SHELL_TEXT.unknown;
}
