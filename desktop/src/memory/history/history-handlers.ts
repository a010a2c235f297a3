// The bridge's members for the translation history.
import type { FileDialogs } from '../../base/file-dialogs.ts';
import type { Log } from '../../base/log.ts';
import { replaceFile } from '../../base/replace-file.ts';
import type { BridgeHandlers } from '../../shared/bridge/bridge-sides.ts';
import type { TranslationHistoryEntry } from '../../shared/memory/translation-history.ts';
import { textOf } from '../../shared/values.ts';
import { translationHistoryFileName, translationHistoryText } from './translation-history-export.ts';
import type { TranslationHistoryStore } from './translation-history-store.ts';

export interface HistoryPorts {
  readonly store: TranslationHistoryStore;
  readonly dialogs: FileDialogs;
  readonly log: Log;
}

export function createHistoryHandlers({ store, dialogs, log }: HistoryPorts) {
  async function exportTranslationHistory(id: unknown) {
    // Without a page number this gives the metadata and page 0, so a bad id or a signed-out seller
    // is refused before any dialog opens.
    const record = await store.get(id);
    const path = await dialogs.chooseFileToSave({
      title: '导出翻译记录',
      fileName: translationHistoryFileName(record),
      filters: [{ name: '文本文件', extensions: ['txt'] }],
    });
    if (!path) return { canceled: true };

    // Read only now, so that a member who signed out while the dialog was open leaves no transcript behind.
    const entries: TranslationHistoryEntry[] = [];
    // In page order, so that the entries keep their positions: 257 entries make a `pageCount` of
    // 3, hence the pages 0, 1 and 2. Every `get` checks the account anew, and a failure here comes
    // before the file is touched.
    for (let page = 0; page < record.pageCount; page++) entries.push(...(await store.get(id, page)).entries);
    await replaceFile(path, translationHistoryText(record, entries));
    log('translation_history.exported', { entryCount: entries.length, containsTranscript: false });
    return { canceled: false };
  }

  return {
    listTranslationHistory: () => store.list(),
    // A missing request passes `undefined` on: as an id the store refuses it, as a page index it
    // becomes 0.
    getTranslationHistory: (request) => store.get(request?.id, request?.pageIndex),
    removeTranslationHistory: (id) => store.remove(id),
    exportTranslationHistory,
    // The entries go on as they came, because the store's `append` checks the whole list before it
    // queues a write.
    appendTranslationHistory: (request) => store.append(textOf(request?.sessionId), request?.entries),
  } satisfies Partial<BridgeHandlers>;
}
