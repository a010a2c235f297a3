// The checklist's file and its store. Nothing is kept in memory: every operation reads the file again.
import { randomUUID as systemUUID } from 'node:crypto';
import fs from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { jsonText, writeFileDurably } from '../../base/durable-json.ts';
import { whileHeld } from '../../base/held-files.ts';
import { errorMessage } from '../../shared/errors.ts';
import type {
  LiveAcceptanceRecovery,
  LiveAcceptanceSnapshot,
  LiveAcceptanceState,
} from '../../shared/qa/live-acceptance.ts';
import { isPlainRecord } from '../../shared/values.ts';
import { currentInstant, type ClockOption } from './instants.ts';
import {
  createDefaultLiveAcceptanceState,
  normalizeStateForSave,
  updateLiveAcceptanceCheckpoint,
  type AccountOption,
} from './state-rules.ts';
import { migrateLoadedState, type LoadedAcceptance } from './stored-file-repair.ts';
import { summarizeLiveAcceptance } from './summary.ts';

/**
 * 262,144 bytes, applied to reading and writing alike: a larger file would save but load as
 * defaults the next time.
 */
export const MAX_LIVE_ACCEPTANCE_FILE_BYTES = 256 * 1024;

interface WriteOptions extends ClockOption {
  readonly randomUUID?: () => string;
}

const reasonOf = (error: unknown) => errorMessage(error) || '未知错误';
const unreadable = (cause: unknown) => new Error(`验收状态文件无法读取：${reasonOf(cause)}`, { cause });

/**
 * Trimming is only a test for blank text; the path itself is used untrimmed. Resolving makes it
 * absolute, so a later change of working directory cannot move the file.
 */
function checkedPath(filePath: unknown): string {
  if (typeof filePath !== 'string' || !filePath.trim()) throw new Error('验收状态文件路径不能为空');
  if (filePath.includes('\0')) throw new Error('验收状态文件路径无效');
  return resolve(filePath);
}

/** Before an update, a file that cannot be read must not count as corrupt: the update would replace all its checkpoints. */
function load(path: string, now: string, purpose: 'show' | 'update'): LoadedAcceptance {
  // `performed` follows from the warnings: 'missing' passes none and gives false, since a new
  // installation has nothing to repair.
  const defaults = (kind: LiveAcceptanceRecovery['kind'], ...warnings: string[]): LoadedAcceptance => ({
    state: createDefaultLiveAcceptanceState({ now }),
    recovery: { kind, performed: warnings.length > 0, warnings },
  });

  let document: unknown;
  try {
    // A missing file returns undefined here, while other failures, such as denied access, still
    // throw and reach the catch below.
    const entry = fs.statSync(path, { throwIfNoEntry: false });
    if (!entry) return defaults('missing');
    if (!entry.isFile()) throw new Error('验收状态路径不是普通文件');
    if (entry.size > MAX_LIVE_ACCEPTANCE_FILE_BYTES)
      return defaults('oversized', `验收状态文件超过 ${MAX_LIVE_ACCEPTANCE_FILE_BYTES} 字节，已安全恢复默认状态`);
    document = JSON.parse(whileHeld(path, () => fs.readFileSync(path, 'utf8')));
  } catch (error) {
    // A `SyntaxError` means the text was read but is not JSON, so nothing in it can be kept and an
    // update may start from defaults. Any other error, such as EBUSY, says nothing about the
    // content, so an update stops here.
    if (purpose === 'update' && !(error instanceof SyntaxError)) throw unreadable(error);
    return defaults('corrupt', `验收状态文件已损坏，已安全恢复默认状态：${reasonOf(error)}`);
  }
  // Valid JSON can still be a list, a number or null, none of which the migration can take.
  if (!isPlainRecord(document)) return defaults('corrupt', '验收状态文件顶层格式无效，已安全恢复默认状态');
  return migrateLoadedState(document, now);
}

/** Never writes: a repaired state reaches the disk only with the next update. */
export function readLiveAcceptanceState(filePath: string, clock: ClockOption = {}): LoadedAcceptance {
  return load(checkedPath(filePath), currentInstant(clock), 'show');
}

function temporaryPathBeside(path: string, uuid: string): string {
  // Dropping all but word characters and hyphens keeps separators out of the file name: '../a'
  // becomes 'a'. If nothing is left, a fresh UUID is used.
  const suffix = uuid.replace(/[^\w-]/g, '').slice(0, 64) || systemUUID();
  // The temporary file sits in the target's folder because a rename is atomic only within one file
  // system.
  return join(dirname(path), `.${basename(path)}.${process.pid}.${suffix}.tmp`);
}

/** Returns the state as it was read back. */
export function writeLiveAcceptanceStateAtomic(
  filePath: string,
  state: unknown,
  { randomUUID = systemUUID, ...clock }: WriteOptions = {},
): LiveAcceptanceState {
  const path = checkedPath(filePath);
  // Taken once and used again for the read-back, so a time filled in from the clock cannot make
  // the two states differ.
  const now = currentInstant(clock);
  const normalized = normalizeStateForSave(state, now);
  const text = jsonText(normalized);
  // Counts bytes, not characters: a Chinese character takes three bytes in UTF-8.
  if (Buffer.byteLength(text) > MAX_LIVE_ACCEPTANCE_FILE_BYTES)
    throw new Error('验收状态内容超过安全大小上限，拒绝保存');
  try {
    fs.mkdirSync(dirname(path), { recursive: true });
    writeFileDurably(path, text, { temporary: temporaryPathBeside(path, randomUUID()) });
  } catch (cause) {
    throw new Error(`验收状态无法原子保存：${reasonOf(cause)}`, { cause });
  }
  const written = readLiveAcceptanceState(path, { now });
  // Comparing as JSON text also compares key order, so loading and normalizing must build their
  // objects in the same order. A read failure shows up here too, as a performed recovery.
  if (written.recovery.performed || JSON.stringify(written.state) !== JSON.stringify(normalized))
    throw new Error('验收状态写入后读回校验失败');
  return written.state;
}

export function createLiveAcceptanceStore({ filePath, ...options }: WriteOptions & { readonly filePath: string }) {
  // Checked once on creation, so a bad path fails before the first operation.
  const path = checkedPath(filePath);
  const save = (state: unknown) => writeLiveAcceptanceStateAtomic(path, state, options);
  return Object.freeze({
    load: () => readLiveAcceptanceState(path, options),
    save,
    updateCheckpoint(checkpointId: string, update: unknown, account: AccountOption = {}): LiveAcceptanceState {
      // Read and save run without an await between them, so no other call in this process can slip
      // in and lose its change. Any repair made while loading is saved along with the update.
      const { state } = load(path, currentInstant(options), 'update');
      return save(updateLiveAcceptanceCheckpoint(state, checkpointId, update, { ...options, ...account }));
    },
    summarize(account: AccountOption = {}): LiveAcceptanceSnapshot {
      const loaded = readLiveAcceptanceState(path, options);
      return { ...loaded, summary: summarizeLiveAcceptance(loaded.state, account) };
    },
  });
}

export type LiveAcceptanceStore = ReturnType<typeof createLiveAcceptanceStore>;
