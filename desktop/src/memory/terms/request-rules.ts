// How the term memory reads the values of a request, and the words in which it refuses them.
import { containsKeyMatching } from '../../base/secret-fields.ts';
import { SCOPE_KEYS, type MemoryScope } from '../../shared/host/settings.ts';
import { createTextRules } from '../../shared/text-rules.ts';
import { collapseWhitespace, plainString } from '../../shared/text.ts';
import { asRecord, recordOf } from '../../shared/values.ts';

export const MEMORY_ID_PATTERN = /^mem_[0-9a-f]{32}$/;
export const CANDIDATE_ID_PATTERN = /^cand_[0-9a-f]{32}$/;

/** Unlike the settings' pattern it lets "sessionId" pass, which every live request carries. */
const FORBIDDEN_KEY = /secret|password|authorization|bearer|token|credential|(?:api|access).?key/is;

/** Looks at the keys only, at every depth. */
export function refuseForbiddenKeys(request: unknown, message: string): void {
  if (containsKeyMatching(request, FORBIDDEN_KEY)) throw new Error(message);
}

const textRules = createTextRules({ normalize: 'fold', countsAsEmpty: 'blank-or-non-text' });

export const requiredText = textRules.requiredText;
export const optionalText = (value: unknown, maximum: number) => textRules.optionalText(value, '内容', maximum);

/** The form in which texts are compared. NFKC puts a blank before an accent that stands alone, as in "Rock ´n´ Roll". */
export const normalizedKey = (text: string) => collapseWhitespace(text.normalize('NFKC')).toLowerCase();

export const isMemoryId = (value: unknown): value is string =>
  typeof value === 'string' && MEMORY_ID_PATTERN.test(value);

export function normalizeLanguage(value: unknown): string {
  const language = plainString(value).toLowerCase();
  if (!/^[a-z]{2,3}(?:-[a-z0-9]{2,8})?$/.test(language)) throw new Error('目标语言格式不正确');
  return language;
}

export function normalizeSessionId(value: unknown): string {
  const sessionId = plainString(value);
  if (!/^[\w.:-]{1,120}$/.test(sessionId)) throw new Error('会话编号格式不正确');
  return sessionId;
}

export function normalizeScope(value: unknown): MemoryScope {
  return recordOf(SCOPE_KEYS, (key) => optionalText(asRecord(value)[key], 80));
}

export const scopeSpecificity = (scope: MemoryScope) => SCOPE_KEYS.filter((key) => scope[key] !== '').length;

export const isMissing = (value: unknown) => value === undefined || value === null || value === '';

/** Returns null when no time is given. A time without a zone is local time. */
export function normalizeIso(value: unknown, label: string): string | null {
  if (isMissing(value)) return null;
  const readable = typeof value === 'string' || typeof value === 'number' || value instanceof Date;
  const time = new Date(readable ? value : Number.NaN);
  if (Number.isNaN(time.getTime())) throw new Error(`${label}格式不正确`);
  return time.toISOString();
}
