// Scans the gate's diagnostic file for secrets, spoken text and private paths. For whoever launched the gate.
import { readFileSync, statSync } from 'node:fs';
import { asRecord, isPlainRecord, parseJson } from '../../shared/values.ts';
import { canaryStems } from './canaries.ts';

const MAX_DIAGNOSTIC_BYTES = 2 * 1024 * 1024;

/** A blank stands for at most one character of any kind. */
const FORBIDDEN_KEYS = [
  'api key',
  'access key',
  'secret',
  'password',
  'authorization',
  'bearer',
  'token',
  'cookie',
  'raw audio',
  'audio',
  'data',
  'delta',
  'transcript',
  'translation',
  'source',
  'text',
  'source text',
  'target text',
  'provider raw',
  'provider raw error',
  'raw error',
  'message',
  'reason',
  'error',
];
const FORBIDDEN_KEY = new RegExp(`^(?:${FORBIDDEN_KEYS.join('|').replaceAll(' ', '.?')})$`, 'is');

const FORBIDDEN_TEXTS = [
  new RegExp(canaryStems().join('|'), 'i'),
  /bearer\s+[\w.~+/-]{8}/i,
  /(?:api[_-]?key|cookie|password|authorization)\s*[=:]\s*\S/i,
  /[a-z]:\\/i,
  /\\\\[^\\]+\\/,
  // Anchored at the start of a run, so that many shorter runs are each read once.
  /(?<![a-z0-9+/])[a-z0-9+/]{512}/i,
];

const PRIVACY_FLAGS = [
  'credentialsIncluded',
  'rawMemoryEntriesIncluded',
  'rawAudioIncluded',
  'fullTranscriptIncluded',
  'chatMessagesIncluded',
  'chatTranslationsIncluded',
  'manualReplyPreviewsIncluded',
  'publicChatAnswersIncluded',
];

interface Place {
  readonly path: string;
  readonly key?: string;
  readonly value: unknown;
}

function placesIn({ path, value }: Place): Place[] {
  if (Array.isArray(value)) return value.map((item, index) => ({ path: `${path}[${index}]`, value: item }));
  return Object.entries(asRecord(value)).map(([key, member]) => ({ path: `${path}.${key}`, key, value: member }));
}

/** With a stack of its own, because a small file can be nested too deeply for a recursion. */
function forbiddenContent(document: unknown): string[] {
  const errors: string[] = [];
  const waiting: Place[] = [{ path: '$', value: document }];
  for (let place = waiting.pop(); place; place = waiting.pop()) {
    const { path, key = '', value } = place;
    const isText = typeof value === 'string';
    if (FORBIDDEN_KEY.test(key) && (isText || Array.isArray(value) || isPlainRecord(value)))
      errors.push(`${path}: 禁止字段`);
    if (isText && FORBIDDEN_TEXTS.some((pattern) => pattern.test(value))) errors.push(`${path}: 禁止正文或绝对路径`);
    for (const inner of placesIn(place).reverse()) waiting.push(inner);
  }
  return errors;
}

/** Throws only when the file cannot be read. */
export function scanDiagnosticArtifact(filePath: string): { passed: boolean; errors: string[]; bytes?: number } {
  const file = statSync(filePath);
  if (!file.isFile() || file.size === 0 || file.size > MAX_DIAGNOSTIC_BYTES)
    return { passed: false, errors: ['诊断导出必须是小于 2MB 的非空普通文件'] };
  const document = parseJson(readFileSync(filePath, 'utf8'));
  if (document === undefined) return { passed: false, errors: ['诊断导出不是合法 JSON'] };

  const privacy = asRecord(asRecord(document).privacy);
  const undeclared = PRIVACY_FLAGS.filter((flag) => privacy[flag] !== false);
  const errors = [...forbiddenContent(document), ...undeclared.map((flag) => `$.privacy.${flag}: 必须明确为 false`)];
  return { passed: errors.length === 0, errors, bytes: file.size };
}
