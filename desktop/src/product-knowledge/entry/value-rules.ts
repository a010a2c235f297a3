// The rules for single values of a product: texts, numbers, times, and the key by which names are compared.
import { createTextRules } from '../../shared/text-rules.ts';
import { isOneOf } from '../../shared/values.ts';
import { isCredentialText } from './secret-material.ts';

/** The store, the maintenance policy and the import adapter differ only in how they word a credential's refusal. */
export const productTextRules = (credentialEnding: string) =>
  createTextRules({
    normalize: 'trim',
    countsAsEmpty: 'blank',
    forbidden: { test: isCredentialText, ending: credentialEnding },
  });

export const { requiredText, optionalText } = productTextRules('疑似包含密钥或凭证，已拒绝保存');

export const productIdArgument = (id: unknown) => requiredText(id, '商品编号', 80);

export function inForm(text: string, form: RegExp, refusal: string): string {
  if (!form.test(text)) throw new Error(refusal);
  return text;
}

/** Takes the choice in any letter case. */
export function choiceOf<const Choice>(text: string, choices: readonly Choice[], refusal: string): Choice {
  const choice = text.toLowerCase();
  if (!isOneOf(choice, choices)) throw new Error(refusal);
  return choice;
}

/** A number, or a text that is a plain decimal number. Anything else gives NaN, also null and a blank text. */
export function readNumber(value: unknown): number {
  if (typeof value === 'number') return value;
  return typeof value === 'string' && /^[+-]?\d+(?:\.\d+)?$/.test(value.trim()) ? Number(value) : Number.NaN;
}

export function wholeNumber(value: unknown, minimum: number, refusal: string): number {
  const number = readNumber(value);
  if (!Number.isSafeInteger(number) || number < minimum) throw new Error(refusal);
  return number;
}

export function positiveInteger(value: unknown, label: string, maximum: number, fallback: number): number {
  if (value === undefined) return fallback;
  const refusal = `${label}必须是 1 到 ${maximum} 之间的整数`;
  const number = wholeNumber(value, 1, refusal);
  if (number > maximum) throw new Error(refusal);
  return number;
}

export const ENDS_WITH_ZONE = /(?:Z|[+-]\d\d:?\d\d)$/;

/** Returns the same instant in UTC, with milliseconds. */
export function normalizeIso(value: unknown, label: string): string {
  const text = requiredText(value, label, 80);
  if (Number.isNaN(Date.parse(text))) throw new Error(`${label}必须是带时区的有效时间`);
  return new Date(inForm(text, ENDS_WITH_ZONE, `${label}必须明确时区`)).toISOString();
}

/** "A-1", "ａ1" and "a 1" have the same key. */
export function normalizeKey(text = ''): string {
  return text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[\p{P}\p{S}\s]/gu, '');
}
