// The library's file. It has no backup, and a damaged one is reported and left as it is until a person replaces it.
import fs from 'node:fs';
import { resolve } from 'node:path';
import { jsonText, writeJsonAtomic } from '../../base/durable-json.ts';
import { whileHeld } from '../../base/held-files.ts';
import type { MarketRuleStoreRecovery } from '../../shared/business/market-rules.ts';
import { errorCode, errorMessage } from '../../shared/errors.ts';
import { stableStringify } from '../../shared/sorted-json.ts';
import { decodeStrictUtf8 } from '../../shared/utf8.ts';
import { deepFreeze } from '../../shared/values.ts';
import { emptyState, readState, type MarketRuleStoreState } from './library-state.ts';
import { currentInstant, type Clock } from './value-rules.ts';

export const MAX_FILE_BYTES = 4 * 1024 * 1024;

/** Frozen with everything in it. */
export interface LibraryRead {
  readonly state: MarketRuleStoreState;
  readonly recovery: MarketRuleStoreRecovery;
}

interface ReadOptions {
  readonly now?: Clock;
  /** Returned as it is when the file's bytes have not changed, which saves validating up to 4 MiB. */
  readonly previous?: LibraryRead;
}

const bytesOfRead = new WeakMap<LibraryRead, Buffer>();

export const isDamaged = ({ recovery }: LibraryRead) => recovery.kind === 'corrupt' || recovery.kind === 'oversized';

function absolutePath(filePath: string): string {
  if (typeof filePath !== 'string' || !filePath.trim() || filePath.includes('\0'))
    throw new Error('规则库文件路径无效');
  return resolve(filePath);
}

/** Returns undefined for a missing file. */
function statOf(path: string): fs.Stats | undefined {
  try {
    return fs.statSync(path);
  } catch (cause) {
    if (errorCode(cause) === 'ENOENT') return undefined;
    throw new Error(`规则库无法读取：${errorMessage(cause) || '未知错误'}`, { cause });
  }
}

function parseLibrary(bytes: Buffer): LibraryRead {
  // Read leniently, a file in another encoding would lose its Chinese terms, and the next change would save the loss.
  const text = decodeStrictUtf8(bytes);
  if (text === undefined) throw new Error('文件不是 UTF-8 编码');
  const read = deepFreeze({ state: readState(JSON.parse(text)), recovery: { kind: 'current', warnings: [] } });
  bytesOfRead.set(read, bytes);
  return read;
}

export function readRuleState(filePath: string, { now, previous }: ReadOptions = {}): LibraryRead {
  const empty = (kind: MarketRuleStoreRecovery['kind'], ...warnings: string[]): LibraryRead =>
    deepFreeze({ state: emptyState(currentInstant(now)), recovery: { kind, warnings } });

  const path = absolutePath(filePath);
  try {
    const stats = statOf(path);
    if (!stats) return empty('missing');
    if (!stats.isFile()) throw new Error('规则库路径不是普通文件');
    if (stats.size > MAX_FILE_BYTES) return empty('oversized', '规则库文件超过安全大小上限，未加载');
    const bytes = whileHeld(path, () => fs.readFileSync(path));
    return previous && bytesOfRead.get(previous)?.equals(bytes) ? previous : parseLibrary(bytes);
  } catch (error) {
    return empty('corrupt', `规则库格式无效，未加载：${errorMessage(error)}`);
  }
}

/** Returns the library as it was read back. */
export function writeRuleStateAtomic(filePath: string, next: MarketRuleStoreState, now: Clock): LibraryRead {
  const state = readState(next);
  if (Buffer.byteLength(jsonText(state)) > MAX_FILE_BYTES) throw new Error('规则库内容超过安全大小上限，拒绝保存');
  try {
    writeJsonAtomic(filePath, state);
  } catch (cause) {
    throw new Error(`规则库无法原子保存：${errorMessage(cause)}`, { cause });
  }
  const read = readRuleState(filePath, { now });
  if (read.recovery.kind !== 'current' || stableStringify(read.state) !== stableStringify(state))
    throw new Error('规则库写入后读回校验失败');
  return read;
}
