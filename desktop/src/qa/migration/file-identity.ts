// Size and digest of a file. Those of the credential vault show that an upgrade left it untouched.
import { lstatSync, readFileSync } from 'node:fs';
import { sha256Digest } from '../../base/digest.ts';
import { isSha256Hex } from '../../shared/sha256.ts';
import { asRecord, isCount } from '../../shared/values.ts';

export interface FileIdentity {
  readonly sizeBytes: number;
  readonly sha256: string;
}

/**
 * lstat does not follow a symbolic link, so a link is refused, as are a folder, an absent file and
 * an empty one.
 */
export function readMigrationVaultIdentity(filePath: string): FileIdentity {
  const entry = lstatSync(filePath, { throwIfNoEntry: false });
  if (!entry?.isFile() || entry.size === 0) throw new Error('迁移审计凭据仓必须是非空普通文件');
  const content = readFileSync(filePath);
  // The size is that of the bytes that were hashed, so both fields describe one reading.
  return { sizeBytes: content.length, sha256: sha256Digest(content) };
}

export function isValidIdentity(value: unknown): value is FileIdentity {
  const { sizeBytes, sha256 } = asRecord(value);
  return isCount(sizeBytes) && sizeBytes > 0 && isSha256Hex(sha256);
}

/**
 * Two invalid identities are not the same file, so evidence missing on both sides cannot pass as a
 * match.
 */
export const isSameFile = (one: unknown, other: unknown) =>
  isValidIdentity(one) && isValidIdentity(other) && one.sizeBytes === other.sizeBytes && one.sha256 === other.sha256;
