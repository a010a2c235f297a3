// The rules for single values of the library and of a rule package. Each refusal names the field.
import { randomUUID } from 'node:crypto';
import { createTextRules } from '../../shared/text-rules.ts';
import { plainString } from '../../shared/text.ts';
import { isCount, isOneOf, isPlainRecord, type PlainRecord } from '../../shared/values.ts';

export const { requiredText, optionalText } = createTextRules({
  normalize: 'fold',
  countsAsEmpty: 'nothing-else',
  forbidden: { test: (text) => /\p{C}/u.test(text), ending: '不能包含控制字符' },
});

const IDENTIFIER_FORMS = {
  rule: /^rule_[a-z0-9][a-z0-9_-]{2,63}$/,
  package: /^pack_[a-z0-9][a-z0-9_.-]{2,}$/,
  /** A category or a market. */
  name: /^[a-z][a-z0-9_-]{1,31}$/,
  language: /^[a-z]{2,3}(?:-[a-z0-9]{2,8})*$/,
};

const INSTANT_FORM = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d{1,9})?(?:Z|[+-]\d\d:\d\d)$/;

export function normalizeIdentifier(value: unknown, label: string, form: keyof typeof IDENTIFIER_FORMS): string {
  const identifier = requiredText(value, label, 80).toLowerCase();
  if (!IDENTIFIER_FORMS[form].test(identifier)) throw new Error(`${label}格式不正确`);
  return identifier;
}

/** Returns the same instant in UTC, with milliseconds. */
export function normalizeIso(value: unknown, label: string): string {
  const text = plainString(value);
  if (!INSTANT_FORM.test(text)) throw new Error(`${label}必须是带时区的 ISO 时间`);
  if (Number.isNaN(Date.parse(text))) throw new Error(`${label}不是有效时间`);
  return new Date(text).toISOString();
}

export function optionalIso(value: unknown, label: string): string | null {
  return value === undefined || value === null || value === '' ? null : normalizeIso(value, label);
}

/** An instant, or a function that returns one. Without either, the system clock counts. */
export type Clock = string | (() => string) | undefined;

export function currentInstant(now: Clock): string {
  return normalizeIso(typeof now === 'function' ? now() : (now ?? new Date().toISOString()), '当前时间');
}

export function choiceOf<Choice extends string>(
  value: unknown,
  label: string,
  maximum: number,
  choices: readonly Choice[],
): Choice {
  const choice = requiredText(value, label, maximum).toLowerCase();
  if (!isOneOf(choice, choices)) throw new Error(`${label}只允许 ${choices.join('/')}`);
  return choice;
}

export function countFrom(minimum: number, value: unknown, refusal: string): number {
  if (!isCount(value) || value < minimum) throw new Error(refusal);
  return value;
}

export function listOf(value: unknown, [fewest, most]: readonly [number, number], refusal: string): unknown[] {
  if (!Array.isArray(value) || value.length < fewest || value.length > most) throw new Error(refusal);
  return value;
}

/** `fields` are the allowed names, with spaces between them. */
export function exactRecord(value: unknown, label: string, fields: string): PlainRecord {
  if (!isPlainRecord(value)) throw new Error(`${label}必须是对象`);
  const allowed = fields.split(' ');
  const foreign = Object.keys(value).filter((field) => !allowed.includes(field));
  if (foreign.length > 0) throw new Error(`${label}包含不允许的字段：${foreign.join('、')}`);
  return value;
}

export function cleanUuid(uuid: string): string {
  return (
    uuid
      .toLowerCase()
      .replace(/[^a-z0-9]/g, '')
      .slice(0, 32) || cleanUuid(randomUUID())
  );
}
