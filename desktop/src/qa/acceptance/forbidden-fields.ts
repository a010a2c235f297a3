// Finds fields whose names suggest a key, a password, a session, raw chat or a raw transcript.
import { walkMembers } from '../member-walk.ts';

const FORBIDDEN_FIELD_TOKENS = [
  'apikey',
  'accesskey',
  'appkey',
  'token',
  'secret',
  'password',
  'passwd',
  'pwd',
  'cookie',
  'session',
  'credential',
  'authorization',
  'rawchat',
  'rawmessage',
  'rawtranscript',
  'rawtranscription',
  'chattext',
  'chatcontent',
  'chatmessage',
  'transcript',
  'transcription',
  'originaltext',
  'sourcetext',
  '密钥',
  '密码',
  '原始聊天',
  '原始公屏',
  '原始转写',
  '原始转录',
];

// A small file of nested forbidden names has gigabytes of paths.
const MAX_LISTED_PATHS = 100;
const MAX_PATH_LENGTH = 500;

function isForbidden(name: string): boolean {
  const normalized = name.toLowerCase().replace(/[^a-z0-9\u4e00-\u9fff]/g, '');
  return FORBIDDEN_FIELD_TOKENS.some((token) => normalized.includes(token));
}

/** Their paths as one text for a message; empty when there are none. */
export function listForbiddenFields(root: unknown): string {
  const seen = new Set([root]);
  const paths: string[] = [];
  for (const { key, value, path } of walkMembers(root)) {
    if (paths.length < MAX_LISTED_PATHS && isForbidden(key)) paths.push(path.slice(0, MAX_PATH_LENGTH));
    if (typeof value !== 'object' || value === null) continue;
    if (seen.has(value)) throw new Error('验收状态包含循环引用，无法安全保存');
    seen.add(value);
  }
  return paths.join('、');
}
