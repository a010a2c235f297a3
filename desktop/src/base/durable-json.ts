// JSON files that survive a crash, a full disk and damage: written atomically, read with a fall-back to their backup.
import fs from 'node:fs';
import { readFile } from 'node:fs/promises';
import { basename, dirname, resolve } from 'node:path';
import { errorCode } from '../shared/errors.ts';
import { NO_RECOVERY, type JsonRecovery } from '../shared/host/json-recovery.ts';
import { DATA_FILE_LOCKED_MESSAGE, DATA_FILE_NEWER_MESSAGE } from '../shared/host/storage-messages.ts';
import { isCount } from '../shared/values.ts';
import { whileHeld } from './held-files.ts';
import { replaceFile, temporaryPathFor, type ReplaceOptions } from './replace-file.ts';

type Check = (content: unknown) => boolean;

export interface WriteJsonOptions {
  /** Keeps the previous content, byte for byte, under the file's name followed by ".bak". */
  readonly backup?: boolean;
  readonly validatePrevious?: Check;
  /** Fails the write when the previous content cannot be kept. */
  readonly requireValidPrevious?: boolean;
}

const readText = (path: string) => whileHeld(path, () => fs.readFileSync(path, 'utf8'));

function parseAndValidateJson(text: string, validate?: Check): unknown {
  const content: unknown = JSON.parse(text);
  if (validate && !validate(content)) throw new Error('JSON 内容未通过校验');
  return content;
}

export function fsyncDirectoryBestEffort(folder: string): void {
  try {
    const descriptor = fs.openSync(folder, 'r');
    try {
      fs.fsyncSync(descriptor);
    } finally {
      fs.closeSync(descriptor);
    }
  } catch {
    // Windows does not always let a folder be opened; the file itself is already flushed.
  }
}

interface DurableWriteOptions {
  readonly temporary?: string;
  readonly beforeRename?: () => void;
}

/** The old file stays until the new one is completely on disk, so a crash loses only the last change. */
export function writeFileDurably(path: string, content: string | Uint8Array, options: DurableWriteOptions = {}): void {
  const { temporary = temporaryPathFor(path), beforeRename } = options;
  try {
    fs.writeFileSync(temporary, content, { flag: 'wx', mode: 0o600, flush: true });
    beforeRename?.();
    whileHeld(path, () => fs.renameSync(temporary, path));
  } catch (error) {
    try {
      fs.rmSync(temporary, { force: true });
    } catch {
      // Report the write error, not this one. A leftover temporary file is harmless.
    }
    throw error;
  }
}

function keepBackup(path: string, { validatePrevious, requireValidPrevious }: WriteJsonOptions): void {
  if (!fs.existsSync(path)) return;
  const previous = readText(path);
  try {
    parseAndValidateJson(previous, validatePrevious);
    writeFileDurably(`${path}.bak`, previous);
  } catch (error) {
    // Otherwise the older backup stays, which is better than a damaged newer one.
    if (requireValidPrevious) throw error;
  }
}

/** The text that `writeJsonAtomic` writes, for files that are written in another way. */
export function jsonText(value: unknown): string {
  const json: string | undefined = JSON.stringify(value, null, 2);
  if (json === undefined) throw new TypeError('The value cannot be rendered as JSON');
  return `${json}\n`;
}

/** Returns the absolute path. After a failure the file is unchanged. */
export function writeJsonAtomic(filePath: string, value: unknown, options: WriteJsonOptions = {}): string {
  const path = resolve(filePath);
  const text = jsonText(value);
  // Windows refuses to create the top folder of a drive, although it is there.
  if (!fs.existsSync(dirname(path))) fs.mkdirSync(dirname(path), { recursive: true });
  writeFileDurably(path, text, options.backup ? { beforeRename: () => keepBackup(path, options) } : {});
  fsyncDirectoryBestEffort(dirname(path));
  return path;
}

/** Writes and keeps a backup without blocking the host, whose sound a busy disk would hold up for seconds. */
export async function replaceJsonWithBackup(path: string, value: unknown, options?: ReplaceOptions): Promise<void> {
  try {
    const previous = await readFile(path, 'utf8');
    parseAndValidateJson(previous);
    await replaceFile(`${path}.bak`, previous, options);
  } catch {
    // There is no previous content, or the older backup stays, which is better than a damaged newer one.
  }
  await replaceFile(path, jsonText(value), options);
}

/** What a store says of a file's content. "newer": a later version of the application wrote it. */
export type ContentState = 'good' | 'newer' | 'damaged';
type Judge = (content: unknown) => ContentState;

export const isNewerVersion = (version: unknown, latest: number) => isCount(version) && version > latest;

/** `read` throws for damaged content. */
export function versionedContentState(version: unknown, latest: number, read: () => unknown): ContentState {
  if (isNewerVersion(version, latest)) return 'newer';
  try {
    read();
    return 'good';
  } catch {
    return 'damaged';
  }
}

/** "held": it exists, but cannot be read now. */
export type FileState = ContentState | 'missing' | 'held';

type Reading =
  | { readonly state: 'good'; readonly value: unknown }
  | { readonly state: Exclude<FileState, 'good'>; readonly value?: undefined };

function inspect(path: string, judge: Judge = () => 'good'): Reading {
  try {
    const value: unknown = JSON.parse(readText(path));
    const state = judge(value);
    return state === 'good' ? { state, value } : { state };
  } catch (error) {
    // Only file system errors have a code, and they do not mean that the content is damaged.
    const code = errorCode(error);
    if (!code) return { state: 'damaged' };
    return { state: code === 'ENOENT' ? 'missing' : 'held' };
  }
}

export const fileState = (path: string, judge: Judge): FileState => inspect(path, judge).state;

function tryRestoreFile(path: string, value: unknown): boolean {
  try {
    writeJsonAtomic(path, value);
    return true;
  } catch {
    // The backup's value is still returned, and `repairPending` tells the caller to read again later.
    return false;
  }
}

interface ReadJsonOptions {
  /** Without it any JSON value passes. */
  readonly validate?: Check;
  /** Such a file is left as it is. */
  readonly isNewer?: Check;
}

/**
 * Reads the file, else its backup, else returns the fallback, and repairs the file if needed. A file locked by another
 * program may be valid, so nothing is written while either file is locked.
 */
export function readJsonWithBackup<Value>(
  filePath: string,
  fallback: Value,
  { validate = () => true, isNewer = () => false }: ReadJsonOptions = {},
): { value: Value; recovery: JsonRecovery } {
  const path = resolve(filePath);
  const judge = (content: unknown) => (isNewer(content) ? 'newer' : validate(content) ? 'good' : 'damaged');
  const result = (value: unknown, recovery: JsonRecovery) => ({
    value: value as Value,
    recovery: Object.freeze(recovery),
  });

  const primary = inspect(path, judge);
  if (primary.state === 'good') return result(primary.value, NO_RECOVERY);

  const backup = inspect(`${path}.bak`, judge);
  if (primary.state === 'newer')
    return result(backup.value ?? fallback, {
      kind: 'newer',
      performed: false,
      source: 'default',
      warning: DATA_FILE_NEWER_MESSAGE,
    });
  if (backup.state === 'good')
    return result(backup.value, {
      kind: 'backup-restored',
      performed: primary.state !== 'held' && tryRestoreFile(path, backup.value),
      source: `${basename(path)}.bak`,
      warning: '设置主文件损坏，已从上一版备份恢复',
    });

  const held = primary.state === 'held' || backup.state === 'held';
  if (primary.state === 'missing' && !held)
    return result(fallback, { kind: 'missing', performed: false, source: 'default', warning: '' });

  return result(fallback, {
    kind: 'defaulted-after-corruption',
    performed: !held && tryRestoreFile(path, fallback),
    source: 'default',
    warning: '设置主文件和备份均无法读取，已恢复安全默认值',
  });
}

/** Whether the read could not repair the files. The caller must then read again before its next write. */
export function repairPending({ kind, performed }: JsonRecovery): boolean {
  return !performed && kind !== 'none' && kind !== 'missing';
}

/** Throws if a write would be based on a backup or fallback value instead of the file's real content. */
export function requireRepaired(recovery: JsonRecovery): void {
  if (recovery.kind === 'newer') throw new Error(DATA_FILE_NEWER_MESSAGE);
  if (repairPending(recovery)) throw new Error(DATA_FILE_LOCKED_MESSAGE);
}

/** The content of a JSON file without a backup, or the fallback when it is missing, unreadable or not JSON. */
export function readJson(filePath: string, fallback: unknown): unknown {
  const reading = inspect(filePath);
  return reading.state === 'good' ? reading.value : fallback;
}
