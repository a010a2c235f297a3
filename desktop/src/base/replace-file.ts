// Replacing a private file without blocking the host: afterwards it holds the old content or the new one, never a part.
import { randomBytes } from 'node:crypto';
import { access, mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { whileHeldAsync } from './held-files.ts';

export interface ReplaceOptions {
  readonly wait?: (delayMs: number) => Promise<void>;
  readonly renameFile?: (source: string, destination: string) => Promise<void>;
}

/** A name beside `path` that no other write, of this process or another, uses. */
export function temporaryPathFor(path: string): string {
  return `${path}.${process.pid}-${randomBytes(8).toString('hex')}.tmp`;
}

export async function replaceFile(
  path: string,
  content: string | Uint8Array | Iterable<string>,
  { wait, renameFile = rename }: ReplaceOptions = {},
): Promise<void> {
  const temporary = temporaryPathFor(path);
  // Windows refuses to create the top folder of a drive, although it is there.
  await access(dirname(path)).catch(() => mkdir(dirname(path), { recursive: true }));
  try {
    await writeFile(temporary, content, { flag: 'wx', mode: 0o600, flush: true });
    await whileHeldAsync(path, () => renameFile(temporary, path), wait);
  } catch (error) {
    // Report the write error, not this one. A leftover temporary file is harmless.
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}
