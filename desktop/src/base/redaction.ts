// What every log detail and every report passes through, so that no secret and no local path leaves the machine.
import { isPlainRecord, textOf } from '../shared/values.ts';
import { SECRET_FIELD_PATTERN } from './secret-fields.ts';

const MAX_DEPTH = 6;
const MAX_ITEMS = 100;
const MAX_TEXT_LENGTH = 4000;

type Rule = readonly [pattern: RegExp, mask: string];

const pathCharacter = String.raw`[^\r\n,;"'<>|)}\]]`;
const pathPatterns = [
  new RegExp(String.raw`\bfile://${pathCharacter}+`, 'gi'),
  new RegExp(String.raw`\\\\[^\\/\s"'<>|]+[\\/]${pathCharacter}*`, 'g'),
  new RegExp(String.raw`\b[a-z]:[\\/]${pathCharacter}*`, 'gi'),
  new RegExp(String.raw`(?<=^|[\s(=:{：])/(?!/)${pathCharacter}+`, 'g'),
];

/** The extensions of the application's own files. Any other dot may be part of a name, as in "li.wei home". */
const OWN_FILE_END = /^.*\.(?:jsonl?|sqlite|bak|tmp|html|[cm]?js|ts)(?=[\s:：，。；])/;

const secretRules: readonly Rule[] = [
  [/bearer\s+[a-z0-9._~+/-]+=*/gi, 'Bearer [REDACTED]'],
  [/(cookie\s*:\s*)[^\r\n]*/gi, '$1[REDACTED]'],
  [/((?:(?:api|access)[_-]?key|secret|password|token|sessionid|tt-target-idc)\s*[=:]\s*)[^\s,;]+/gi, '$1[REDACTED]'],
];

/** A path may contain spaces, so the words behind it are kept only where it is certain to have ended. */
function maskPath(pathAndWords: string): string {
  const words = pathAndWords.slice(OWN_FILE_END.exec(pathAndWords)?.[0].length ?? Infinity);
  return /[\\/]/.test(words) ? '[LOCAL_PATH]' : `[LOCAL_PATH]${words}`;
}

/** For text that stays on this machine, and so may keep its paths. */
export function redactSecrets(text: string): string {
  return secretRules.reduce((rest, [pattern, mask]) => rest.replace(pattern, mask), text);
}

function redactText(text: string): string {
  const withoutPaths = pathPatterns.reduce((rest, pattern) => rest.replace(pattern, maskPath), text);
  return redactSecrets(withoutPaths).slice(0, MAX_TEXT_LENGTH);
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
