// Manages a log folder: one file per day, numbered files when that one is full, and removal of old files.
import { open, readdir, rm, stat, truncate } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { whileHeldAsync } from '../../base/held-files.ts';

const LOG_FILE_NAME = /^desktop-\d{4}-\d{2}-\d{2}(?:-(\d{3}))?\.jsonl$/;
const DAY_MS = 24 * 60 * 60 * 1000;

export interface LogFilesOptions {
  readonly directory: string;
  readonly now: () => Date;
  readonly maxFileBytes: number;
  readonly maxFiles: number;
  readonly retentionDays: number;
  readonly appendFile: (path: string, content: Buffer) => Promise<void>;
}

/** A disk that fills up in mid-write would leave half a line, and that would spoil the next record too. */
export async function appendAllOrNothing(path: string, content: Buffer): Promise<void> {
  const file = await open(path, 'a');
  try {
    const { size } = await file.stat();
    await file.appendFile(content).catch(async (error: unknown) => {
      // Report the write error, not this one.
      await truncate(path, size).catch(() => {});
      throw error;
    });
  } finally {
    await file.close();
  }
}

/** Returns null if the file does not exist. */
const inspect = (path: string) => stat(path).catch(() => null);

/** Its operations must not overlap. */
export function createLogFiles({ directory, now, maxFileBytes, maxFiles, retentionDays, appendFile }: LogFilesOptions) {
  const dayPrefix = () => `desktop-${now().toISOString().slice(0, 10)}`;
  let current: { readonly path: string; size: number } | null = null;

  async function logFileNames(): Promise<string[]> {
    // Appending may still work in a folder that cannot be listed.
    const entries = await readdir(directory, { withFileTypes: true }).catch(() => []);
    return entries.filter((entry) => entry.isFile() && LOG_FILE_NAME.test(entry.name)).map(({ name }) => name);
  }

  async function nextNumberedFile(prefix: string): Promise<string> {
    const names = (await logFileNames()).filter((name) => name.startsWith(prefix));
    const highest = Math.max(0, ...names.map((name) => Number(LOG_FILE_NAME.exec(name)?.[1] ?? 0)));
    return join(directory, `${prefix}-${String(highest + 1).padStart(3, '0')}.jsonl`);
  }

  async function fileWithRoomFor(bytes: number) {
    const prefix = dayPrefix();
    if (!current || !basename(current.path).startsWith(prefix)) {
      const path = join(directory, `${prefix}.jsonl`);
      current = { path, size: (await inspect(path))?.size ?? 0 };
    }
    if (current.size > 0 && current.size + bytes > maxFileBytes)
      current = { path: await nextNumberedFile(prefix), size: 0 };
    return current;
  }

  async function pruneAllBut(keptPath: string): Promise<void> {
    const paths = (await logFileNames()).map((name) => join(directory, name)).filter((path) => path !== keptPath);
    const files = await Promise.all(paths.map(async (path) => ({ path, at: (await inspect(path))?.mtimeMs ?? 0 })));
    const newestFirst = files.toSorted((a, b) => b.at - a.at || (a.path < b.path ? 1 : -1));
    const cutOff = now().getTime() - retentionDays * DAY_MS;
    const surplus = newestFirst.filter(({ at }, rank) => at < cutOff || rank >= maxFiles - 1);
    // A file locked by another program is deleted after a later batch.
    await Promise.allSettled(surplus.map(({ path }) => rm(path)));
  }

  return Object.freeze({
    currentPath: () => current?.path ?? join(directory, `${dayPrefix()}.jsonl`),

    async append(content: Buffer): Promise<void> {
      const file = await fileWithRoomFor(content.length);
      await whileHeldAsync(file.path, () => appendFile(file.path, content));
      file.size += content.length;
      await pruneAllBut(file.path);
    },
  });
}
