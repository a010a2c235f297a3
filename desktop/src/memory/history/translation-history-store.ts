// Keeps the transcript of every translated session, encrypted, in a folder of the signed-in account.
import { randomUUID } from 'node:crypto';
import { readdir, rm, stat } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { sha256Digest } from '../../base/digest.ts';
import type { ProtectedStringCodec } from '../../base/protected-string-codec.ts';
import { SerialQueue } from '../../shared/async.ts';
import { errorCode } from '../../shared/errors.ts';
import { markValue } from '../../shared/generation.ts';
import { isUuidV4 } from '../../shared/identifiers.ts';
import {
  MAX_HISTORY_APPEND_ENTRIES,
  MAX_HISTORY_ENTRY_CHARS,
  type TranslationHistoryDetail,
  type TranslationHistoryEntry,
  type TranslationHistoryMetadata,
} from '../../shared/memory/translation-history.ts';
import * as read from '../../shared/readers.ts';
import { isCount } from '../../shared/values.ts';
import { ActiveHistoryRecord } from './active-history-record.ts';
import { createHistoryFiles, historyError, METADATA_FILE, type RecordPlace } from './history-files.ts';

/**
 * One at a time, the records of a year take seconds on a busy computer. All at once, they would hold up the live sound.
 */
const READ_AT_ONCE = 16;

export interface TranslationHistoryOptions {
  readonly directory: string;
  readonly codec: ProtectedStringCodec;
  /** Empty while signed out. */
  readonly getScope: () => string;
  /** Told of the records that cannot be read. */
  readonly onUnreadableRecords?: (ids: readonly string[]) => void;
  /** As ISO text. */
  readonly now?: () => string;
}

export interface RecordedSession {
  readonly startedAt?: string;
  readonly sourceLanguage?: string;
  readonly targetLanguage?: string;
  readonly rehearsal?: boolean;
}

const appendedEntries = read.list(
  read.record<TranslationHistoryEntry>({
    id: read.text(512),
    kind: read.oneOf(['source', 'translation']),
    text: read.text(MAX_HISTORY_ENTRY_CHARS, 0),
    final: read.flag,
    atMs: read.where(read.finite, (atMs) => atMs >= 0),
  }),
  MAX_HISTORY_APPEND_ENTRIES,
);

const isRecordId = (id: unknown): id is string => isUuidV4(id) && id === id.toLowerCase();

function recordId(id: unknown): string {
  if (!isRecordId(id)) throw historyError('请选择有效的翻译记录。');
  return id;
}

async function recordIdsIn(folder: string): Promise<string[]> {
  try {
    const children = await readdir(folder, { withFileTypes: true });
    return children.filter((child) => child.isDirectory() && isRecordId(child.name)).map(({ name }) => name);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return [];
    throw historyError('翻译记录暂时无法打开。');
  }
}

/** A record without metadata is not listed, so a page that could not be deleted would stay on the disk for good. */
async function removeWithMetadataLast(recordFolder: string): Promise<void> {
  const all = { recursive: true, force: true };
  // Whatever keeps the folder from being read makes its removal fail, too, unless it is gone already.
  const names = await readdir(recordFolder).catch(() => []);
  // On Windows a virus scanner may hold a page for some seconds. These retries last 4.5.
  for (const name of names)
    if (name !== METADATA_FILE) await rm(resolve(recordFolder, name), { ...all, maxRetries: 9 });
  // Here each retry also repeats those of the file inside, so fewer last as long.
  await rm(recordFolder, { ...all, maxRetries: 4 });
}

async function unreadableRecord({ folder, id }: RecordPlace): Promise<TranslationHistoryMetadata> {
  const { mtime } = await stat(resolve(folder, id));
  const languages = { sourceLanguage: 'zh', targetLanguage: 'en' } as const;
  const nothing = { entryCount: 0, pageCount: 0, sourceCount: 0, translationCount: 0, preview: '', rehearsal: false };
  return {
    version: 1,
    id,
    startedAt: mtime.toISOString(),
    endedAt: null,
    status: 'unreadable',
    ...languages,
    ...nothing,
  };
}

export function createTranslationHistoryStore(options: TranslationHistoryOptions) {
  const { directory, getScope, now = () => new Date().toISOString() } = options;
  const files = createHistoryFiles(options.codec);
  const writes = new SerialQueue();
  /** By live session id. */
  const openRecords = new Map<string, ActiveHistoryRecord>();

  /** The account that makes this call. `check` follows every wait. */
  function currentOwner() {
    const scope = getScope();
    if (!scope) throw historyError('请先登录账号，再查看翻译记录。');
    const account = markValue(getScope);
    function check(): void {
      if (!account.isCurrent()) throw historyError('登录账号已变化，请重新打开翻译记录。');
    }
    return { folder: resolve(directory, sha256Digest(scope)), check };
  }

  /** Runs `job` in its turn, on the folder of the account that is signed in now. */
  function writeAsOwner<Result>(owner: ReturnType<typeof currentOwner>, job: (folder: string) => Promise<Result>) {
    return writes.run(async () => {
      owner.check();
      const result = await job(owner.folder);
      owner.check();
      return result;
    });
  }

  const isRecording = ({ folder, id }: RecordPlace) =>
    openRecords.values().some(({ place }) => place.folder === folder && place.id === id);

  async function begin(sessionId: string, session: RecordedSession = {}): Promise<string> {
    const owner = currentOwner();
    return writeAsOwner(owner, async (folder) => {
      if (openRecords.has(sessionId)) throw historyError('本场翻译记录已建立。');
      const record = new ActiveHistoryRecord(
        { folder, id: randomUUID() },
        {
          startedAt: session.startedAt || now(),
          sourceLanguage: session.sourceLanguage === 'en' ? 'en' : 'zh',
          targetLanguage: (session.targetLanguage || 'en').slice(0, 16),
          rehearsal: session.rehearsal === true,
        },
      );
      // Open although this save may fail: the next one makes up for it, as when the seller cleans the full disk in mid-sale.
      openRecords.set(sessionId, record);
      await record.save(files);
      return record.place.id;
    });
  }

  async function append(sessionId: string, given: unknown) {
    const owner = currentOwner();
    const entries = read.readOrRefuse(appendedEntries, given, () => historyError('翻译记录片段格式无效。'));
    await writeAsOwner(owner, async (folder) => {
      const record = openRecords.get(sessionId);
      if (record?.place.folder !== folder) throw historyError('本场已结束，旧片段不会写入新的翻译记录。');
      await record.append(files, entries);
    });
    return { saved: true } as const;
  }

  /** Needs no sign-in: the record is closed in the folder in which it began, also when its last save fails. */
  function end(sessionId: string, reason = 'user'): Promise<void> {
    return writes.run(async () => {
      const record = openRecords.get(sessionId);
      openRecords.delete(sessionId);
      await record?.save(files, { status: reason === 'user' ? 'ended' : 'interrupted', endedAt: now() });
    });
  }

  /** Latest first, without the record that is being recorded. */
  async function list(): Promise<TranslationHistoryMetadata[]> {
    const { folder, check } = currentOwner();
    await writes.idle();
    check();
    const records: TranslationHistoryMetadata[] = [];
    const ids = await recordIdsIn(folder);
    // Otherwise every record would seem lost.
    if (ids.length > 0) await files.requireEncryption();
    async function readListed(id: string): Promise<TranslationHistoryMetadata[]> {
      const metadata = await files.readMetadata({ folder, id }).catch((error: unknown) => {
        // One damaged record must not hide the others. A folder without metadata is what a crash inside `begin` leaves.
        return errorCode(error) === 'ENOENT' ? undefined : unreadableRecord({ folder, id });
      });
      return metadata && !isRecording({ folder, id }) ? [metadata] : [];
    }
    for (let next = 0; next < ids.length; next += READ_AT_ONCE) {
      const read = await Promise.all(ids.slice(next, next + READ_AT_ONCE).map(readListed));
      check();
      records.push(...read.flat());
    }
    check();
    const unreadable = records.filter(({ status }) => status === 'unreadable');
    if (unreadable.length > 0) options.onUnreadableRecords?.(unreadable.map(({ id }) => id));
    return records.sort((a, b) => Date.parse(b.startedAt) - Date.parse(a.startedAt));
  }

  async function readPage(place: RecordPlace, index: number): Promise<TranslationHistoryEntry[]> {
    try {
      return await files.readPage(place, index);
    } catch (error) {
      options.onUnreadableRecords?.([place.id]);
      throw error;
    }
  }

  async function get(givenId: unknown, pageIndex: unknown = 0): Promise<TranslationHistoryDetail> {
    const id = recordId(givenId);
    if (!isCount(pageIndex)) throw historyError('翻译记录页码无效。');
    const { folder, check } = currentOwner();
    await writes.idle();
    check();
    const metadata = await files.readMetadata({ folder, id });
    check();
    const entries = pageIndex < metadata.pageCount ? await readPage({ folder, id }, pageIndex) : [];
    check();
    return { ...metadata, pageIndex, entries };
  }

  async function remove(givenId: unknown): Promise<void> {
    const id = recordId(givenId);
    await writeAsOwner(currentOwner(), async (folder) => {
      if (isRecording({ folder, id })) throw historyError('请结束本场后再删除记录。');
      const recordFolder = resolve(folder, id);
      if (dirname(recordFolder) !== folder) throw historyError('翻译记录位置无效。');
      await removeWithMetadataLast(recordFolder);
    });
  }

  return Object.freeze({ begin, append, end, list, get, remove });
}

export type TranslationHistoryStore = ReturnType<typeof createTranslationHistoryStore>;
