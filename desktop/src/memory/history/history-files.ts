// The history's encrypted files: a folder for each record, with its metadata and its pages.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { whileHeldAsync } from '../../base/held-files.ts';
import type { ProtectedStringCodec } from '../../base/protected-string-codec.ts';
import { replaceFile } from '../../base/replace-file.ts';
import { codedError, errorCode } from '../../shared/errors.ts';
import type { TranslationHistoryEntry, TranslationHistoryMetadata } from '../../shared/memory/translation-history.ts';
import { asRecord, type PlainRecord } from '../../shared/values.ts';

export const historyError = (message: string) => codedError('TRANSLATION_HISTORY_UNAVAILABLE', message);

/** `folder` is the account's; the record lies in its sub-folder `id`. */
export interface RecordPlace {
  readonly folder: string;
  readonly id: string;
}

export const METADATA_FILE = 'metadata.vault';
const metadataPath = ({ folder, id }: RecordPlace) => join(folder, id, METADATA_FILE);
const pagePath = ({ folder, id }: RecordPlace, index: number) => join(folder, id, `page-${index}.vault`);

/**
 * Only this store can have encrypted the file, so its version and its id vouch for the other members. A newer member is missing
 * in older records, so `readMetadata` has to fill it in. The version stays, or an earlier release could not read the record.
 */
function isMetadataOf(id: string, stored: PlainRecord): stored is PlainRecord & TranslationHistoryMetadata {
  return stored.version === 1 && stored.id === id;
}

export function createHistoryFiles(codec: ProtectedStringCodec) {
  async function requireEncryption(): Promise<void> {
    if (!(await codec.available())) throw historyError('本机加密暂不可用，翻译记录未保存；翻译可继续。');
  }

  async function read(path: string): Promise<PlainRecord> {
    await requireEncryption();
    try {
      return asRecord(JSON.parse(await codec.decrypt(await whileHeldAsync(path, () => readFile(path)))));
    } catch (error) {
      // Any other cause is left out, because a parser's message quotes the decrypted text.
      throw errorCode(error) === 'ENOENT' ? error : historyError('翻译记录无法读取，请保留本机数据并联系客服。');
    }
  }

  async function write(path: string, content: object): Promise<void> {
    await requireEncryption();
    await replaceFile(path, await codec.encrypt(JSON.stringify(content)));
  }

  return Object.freeze({
    requireEncryption,
    /** A record that a crash left open is returned as interrupted. */
    async readMetadata(place: RecordPlace): Promise<TranslationHistoryMetadata> {
      const stored = await read(metadataPath(place));
      if (!isMetadataOf(place.id, stored)) throw historyError('翻译记录格式无法识别。');
      return stored.status === 'recording' ? { ...stored, status: 'interrupted' } : stored;
    },
    async readPage(place: RecordPlace, index: number): Promise<TranslationHistoryEntry[]> {
      const { version, id, entries } = await read(pagePath(place, index));
      if (version !== 1 || id !== place.id || !Array.isArray(entries)) throw historyError('翻译记录内容无法识别。');
      return entries;
    },
    writeMetadata: (place: RecordPlace, metadata: TranslationHistoryMetadata) => write(metadataPath(place), metadata),
    writePage: (place: RecordPlace, index: number, entries: readonly TranslationHistoryEntry[]) =>
      write(pagePath(place, index), { version: 1, id: place.id, entries }),
  });
}

export type HistoryFiles = ReturnType<typeof createHistoryFiles>;
