// Which files a migration backup may carry, and a search of a folder for the placeholder credential.
import { closeSync, existsSync, openSync, readdirSync, readSync } from 'node:fs';
import { join } from 'node:path';

const BLOCK_BYTES = 1024 * 1024;

/** No credential vault, membership session or history. */
export const NON_SENSITIVE_BACKUP_FILES: readonly string[] = Object.freeze([
  'settings.json',
  'presenter-profiles-v1.json',
  'memory-v1.sqlite',
  'memory-v1.sqlite-wal',
  'memory-v1.sqlite-shm',
  'product-knowledge-v1.sqlite',
  'product-knowledge-v1.sqlite-wal',
  'product-knowledge-v1.sqlite-shm',
  'market-compliance-rules-v1.json',
  'live-acceptance-v1.json',
]);

/** The list holds only bare names, so a path with either kind of slash is never in it. */
export const isAllowedBackupRelativePath = (value: string) => NON_SENSITIVE_BACKUP_FILES.includes(value);

function fileContains(path: string, markers: readonly Buffer[]): boolean {
  // The end of each block stays in front of the next one, for a marker that spans both.
  const overlap = Math.max(...markers.map(({ length }) => length)) - 1;
  const buffer = Buffer.allocUnsafe(overlap + BLOCK_BYTES);
  const file = openSync(path, 'r');
  try {
    for (let kept = 0; ;) {
      const bytesRead = readSync(file, buffer, kept, BLOCK_BYTES, null);
      if (bytesRead === 0) return false;
      const filled = buffer.subarray(0, kept + bytesRead);
      if (markers.some((marker) => filled.includes(marker))) return true;
      kept = filled.copy(buffer, 0, Math.max(0, filled.length - overlap));
    }
  } finally {
    closeSync(file);
  }
}

/** Symbolic links are neither followed nor read. */
function filesBelow(folder: string): string[] {
  return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) return filesBelow(path);
    return entry.isFile() ? [path] : [];
  });
}

/** What base64 makes of the marker within a longer text: three letters become four, so there are three ways to begin. */
const encodedForms = (marker: string) =>
  [0, 1, 2].map((before) => {
    const text = Buffer.from('.'.repeat(before) + marker);
    return text.toString('base64').slice(before && 4, Math.floor(text.length / 3) * 4);
  });

/** Returns the sorted paths of the files that contain a marker, be it in base64, as the vault keeps its keys. */
export function scanDirectoryForSensitiveMarkers(rootPath: string, sensitiveMarkers: readonly string[]): string[] {
  const markers = sensitiveMarkers
    .filter(Boolean)
    // A few letters of base64 stand in any large file by chance.
    .flatMap((marker) => [marker, ...encodedForms(marker).filter((form) => form.length >= 8)])
    .map((marker) => Buffer.from(marker));
  if (markers.length === 0 || !existsSync(rootPath)) return [];
  return filesBelow(rootPath)
    .filter((path) => fileContains(path, markers))
    .sort();
}
