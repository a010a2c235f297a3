// The digest of a list of source files, as a source freeze records it.
import { sha256Digest } from '../base/digest.ts';

export interface SourceInventoryEntry {
  readonly path: string;
  readonly bytes: number;
  /** Not read for a deleted file. */
  readonly sha256?: string;
  readonly deleted?: boolean;
}

export function sourceInventoryDigest(files: readonly SourceInventoryEntry[]): string {
  const fields = files.flatMap(({ path, deleted, sha256, bytes }) => [path, deleted ? 'deleted' : sha256, bytes]);
  return sha256Digest(fields.join('\0'));
}
