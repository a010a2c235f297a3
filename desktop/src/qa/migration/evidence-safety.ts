// Keeps stored texts and the placeholder credential out of the migration's evidence.
import { errorMessage } from '../../shared/errors.ts';
import { walkMembers } from '../member-walk.ts';

/**
 * Refused only as a whole key, so credentialStatuses and credentialMarkerHashes may pass.
 */
const FORBIDDEN_KEYS = [
  'credentials',
  'sourcetext',
  'targettext',
  'terms',
  'aliases',
  'knowledgeitems',
  'outwardphrases',
];
/**
 * Refused anywhere inside a key.
 */
const FORBIDDEN_KEY_PARTS = [
  'apikey',
  'appkey',
  'accesskey',
  'sessioncookie',
  'password',
  'token',
  'secret',
  'ciphertext',
];
const MAX_ERROR_LENGTH = 1000;

function isForbiddenKey(key: string): boolean {
  // Case and separators do not count: source_text becomes sourcetext, and qwenApiKeyLength
  // contains apikey.
  const bare = key.toLowerCase().replace(/[^a-z0-9]/g, '');
  return FORBIDDEN_KEYS.includes(bare) || FORBIDDEN_KEY_PARTS.some((part) => bare.includes(part));
}

/** With quoted keys, a path begins with another path only when it leads through that member. */
const quotedPath = (parentPath: string, key: string) => parentPath + JSON.stringify(key);

export function assertMigrationEvidenceSafe(evidence: unknown, sensitiveMarkers: readonly string[]): true {
  const markers = sensitiveMarkers.filter(Boolean);
  // The root starts with the empty path, which begins every other path, so meeting the root again
  // is a cycle wherever it happens.
  const lastPaths = new Map<unknown, string>([[evidence, '']]);
  for (const { key, value, path } of walkMembers(evidence, quotedPath)) {
    if (isForbiddenKey(key)) throw new Error(`迁移证据包含禁止字段：${key}`);
    if (typeof value === 'string' && markers.some((marker) => value.includes(marker)))
      throw new Error('迁移证据包含占位凭证明文');
    if (typeof value !== 'object' || value === null) continue;
    const lastPath = lastPaths.get(value);
    // An object met again beside its first place is only shared; met below itself, it is a cycle.
    // The throw comes before the walker resumes and would go down into it.
    if (lastPath !== undefined && path.startsWith(lastPath)) throw new Error('迁移证据不能包含循环结构');
    lastPaths.set(value, path);
  }
  return true;
}

export function redactMigrationError(error: unknown, sensitiveMarkers: readonly string[]): string {
  let text = errorMessage(error) || '迁移门失败';
  // An empty marker would put the placeholder between all characters.
  for (const marker of sensitiveMarkers.filter(Boolean))
    text = text.replaceAll(marker, '[REDACTED_MIGRATION_CREDENTIAL]');
  // Cutting first could leave part of a marker at the end, which the replacement would no longer
  // recognise.
  return text.slice(0, MAX_ERROR_LENGTH);
}
