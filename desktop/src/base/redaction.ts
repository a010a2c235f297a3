// What every log detail and every report passes through, so that no secret and no local path leaves the machine.
import { isPlainRecord, textOf } from '../shared/values.ts';
import { SECRET_FIELD_PATTERN } from './secret-fields.ts';

const MAX_DEPTH = 6;
const MAX_ITEMS = 100;
const MAX_TEXT_LENGTH = 4000;

type Rule = readonly [pattern: RegExp, mask: string];

const pathCharacter = String.raw`[^\r\n,;"'<>|)}\]]`;
const pathRules: readonly Rule[] = [
  [new RegExp(String.raw`\bfile://${pathCharacter}+`, 'gi'), '[LOCAL_PATH]'],
  [new RegExp(String.raw`\\\\[^\\/\s"'<>|]+[\\/]${pathCharacter}*`, 'g'), '[LOCAL_PATH]'],
  [new RegExp(String.raw`\b[a-z]:[\\/]${pathCharacter}*`, 'gi'), '[LOCAL_PATH]'],
  [new RegExp(String.raw`(^|[\s(=:{])/(?!/)${pathCharacter}+`, 'g'), '$1[LOCAL_PATH]'],
];
const secretRules: readonly Rule[] = [
  [/bearer\s+[a-z0-9._~+/-]+=*/gi, 'Bearer [REDACTED]'],
  [/(cookie\s*:\s*)[^\r\n]*/gi, '$1[REDACTED]'],
  [/((?:(?:api|access)[_-]?key|secret|password|token|sessionid|tt-target-idc)\s*[=:]\s*)[^\s,;]+/gi, '$1[REDACTED]'],
];

function applyRules(rules: readonly Rule[], text: string): string {
  return rules.reduce((rest, [pattern, mask]) => rest.replace(pattern, mask), text);
}

/** For text that stays on this machine. Paths are kept: masking one also removes the words that follow it. */
export function redactSecrets(text: string): string {
  return applyRules(secretRules, text);
}

function redactText(text: string): string {
  return redactSecrets(applyRules(pathRules, text)).slice(0, MAX_TEXT_LENGTH);
}

function redact(value: unknown, depth: number): unknown {
  if (depth > MAX_DEPTH) return '[TRUNCATED]';
  if (typeof value === 'string') return redactText(value);
  if (typeof value === 'number' || typeof value === 'boolean' || value === null) return value;
  if (Array.isArray(value)) return value.slice(0, MAX_ITEMS).map((item) => redact(item, depth + 1));
  if (!isPlainRecord(value)) return textOf(value);
  return Object.fromEntries(
    Object.keys(value)
      .slice(0, MAX_ITEMS)
      .map((key) => [key, SECRET_FIELD_PATTERN.test(key) ? '[REDACTED]' : redact(value[key], depth + 1)]),
  );
}

/** A redacted copy of bounded size. */
export function redactForLog(value: unknown): unknown {
  return redact(value, 0);
}
