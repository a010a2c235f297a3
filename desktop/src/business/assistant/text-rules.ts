// How the assistant and its checks read a text, and the key by which they compare questions.
import { createTextRules } from '../../shared/text-rules.ts';
import { collapseWhitespace } from '../../shared/text.ts';
import { textOf } from '../../shared/values.ts';

export const { requiredText, optionalText } = createTextRules({ normalize: 'trim', countsAsEmpty: 'blank' });

/** "Ｓｉｚｅ？", "size" and "SIZE!!" have the same key. */
export function normalizeKey(value: unknown): string {
  const text = textOf(value).normalize('NFKC').toLowerCase();
  return collapseWhitespace(text.replace(/[\p{P}\p{S}]+/gu, ' '));
}

/** English, unless a text names another language. */
export function targetLanguageOf(value: unknown): string {
  return (typeof value === 'string' && value.trim().toLowerCase()) || 'en';
}
