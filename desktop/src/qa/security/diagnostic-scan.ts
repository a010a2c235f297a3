// Scans the gate's diagnostic file for secrets, spoken text and private paths. For whoever launched the gate.
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { join, relative } from 'node:path';
import { asRecord, isPlainRecord, parseJson } from '../../shared/values.ts';
import { walkMembers } from '../member-walk.ts';
import { scanDirectoryForSensitiveMarkers } from '../migration/marker-scan.ts';
import { CANARY_RECORD, canaryStems, credentialStems, secretStems } from './canaries.ts';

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

const pathOf = (parent: string, key: string, inList: boolean) => (inList ? `${parent}[${key}]` : `${parent}.${key}`);

const isForbiddenText = (text: string) => FORBIDDEN_TEXTS.some((pattern) => pattern.test(text));

function forbiddenContent(document: unknown): string[] {
  const errors: string[] = [];
  for (const { path, key, value } of [{ path: '$', key: '', value: document }, ...walkMembers(document, pathOf)]) {
    const isText = typeof value === 'string';
    if (FORBIDDEN_KEY.test(key) && (isText || Array.isArray(value) || isPlainRecord(value)))
      errors.push(`${path}: 禁止字段`);
    // A name is a text too: a report that counts by some value has that value as a member's name.
    if (isForbiddenText(key) || (isText && isForbiddenText(value))) errors.push(`${path}: 禁止正文或绝对路径`);
  }
  return errors;
}

/** Returns what the folder's logs hold in the clear of the gate's canaries. */
export function scanLogs(folder: string): string[] {
  const logs = readdirSync(folder).map((name) => readFileSync(join(folder, name), 'utf8'));
  // Without the record there is nothing to find, whatever the log does with a secret.
  if (!logs.some((text) => text.includes(CANARY_RECORD))) return ['运行日志缺少脱敏检查记录'];
  const found = secretStems().filter((stem) => logs.some((text) => text.includes(stem)));
  return found.map((stem) => `运行日志未脱敏：${stem}`);
}

/** Returns the files of the gate's folder that hold a key in the clear. The vault must be there, or none was stored. */
export function scanProfile(folder: string): string[] {
  if (!existsSync(join(folder, 'credentials.vault.json'))) return ['没有写入检查用的接口密钥'];
  const files = scanDirectoryForSensitiveMarkers(folder, credentialStems());
  return files.map((file) => `文件含有明文密钥：${relative(folder, file)}`);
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
