// The bridge members of the term memory. Most refusals during a live session are in their rows of the bridge's table.
import { readFile, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { jsonText } from '../../base/durable-json.ts';
import type { FileDialogs } from '../../base/file-dialogs.ts';
import type { Log } from '../../base/log.ts';
import { replaceFile } from '../../base/replace-file.ts';
import { bridgeRequests } from '../../shared/bridge/bridge-contract.ts';
import type { BridgeHandlers } from '../../shared/bridge/bridge-sides.ts';
import { errorMessage } from '../../shared/errors.ts';
import type { MemoryCalls } from '../../shared/memory/memory-calls.ts';
import type { RuntimeSessionRecord } from '../../shared/session-control/runtime-session.ts';
import { fieldsOf } from '../../shared/unchecked.ts';
import { decodeStrictUtf8 } from '../../shared/utf8.ts';
import { parseJson } from '../../shared/values.ts';
import { assembleSessionContext, type SessionContextLayers } from '../session-context.ts';
import type { MemoryStore } from './memory-store.ts';

/**
 * 2,097,152 bytes. A file of exactly this size is still read.
 */
const MAX_IMPORT_BYTES = 2 * 1024 * 1024;
const FILTERS = [{ name: '汀帆同传记忆库', extensions: ['json'] }];
const NO_WORKING_CONTEXT = { active: false, recentCount: 0, recentChars: 0, persisted: false } as const;

/**
 * The memory layer is left out of layers because createMemoryHandlers fills it in from the store.
 */
export interface MemoryHandlerPorts {
  readonly store: MemoryStore;
  readonly layers: Omit<SessionContextLayers, 'memory'>;
  readonly liveSession: () => RuntimeSessionRecord | null;
  readonly dialogs: FileDialogs;
  readonly log: Log;
}

/** A file in another encoding, such as GBK, would parse too, and its Chinese would be stored as garbage. */
async function readImportFile(path: string): Promise<unknown> {
  // The size is taken from the file's metadata, so an oversized file is refused before its content
  // is loaded.
  if ((await stat(path)).size > MAX_IMPORT_BYTES) throw new Error('导入文件超过 2 MB，已拒绝读取');
  const file = parseJson(decodeStrictUtf8(await readFile(path)) ?? '');
  // Only undefined counts as unreadable here. Whether the parsed value has the shape of an export
  // is left to store.importData.
  if (file === undefined) throw new Error('导入文件不是有效 JSON');
  return file;
}

export function createMemoryHandlers(ports: MemoryHandlerPorts): Pick<BridgeHandlers, keyof MemoryCalls> {
  const { store, liveSession, dialogs, log } = ports;
  // memory comes after the spread, so the store's layer wins. The store's methods are closures
  // that do not use "this", which is why they can be handed on as bare functions here and in the
  // table below.
  const layers = { ...ports.layers, memory: store.getSessionContext };
  return {
    getMemory: store.getSnapshot,
    acknowledgeMemoryRecovery: store.acknowledgeRecovery,
    upsertMemory: store.upsert,
    setMemoryEntryEnabled: store.setEntryEnabled,
    setMemoryEnabled: store.setEnabled,
    removeMemory: store.remove,
    clearMemory: store.clear,
    createMemoryCandidate: store.createCandidate,
    resolveMemoryCandidate: store.resolveCandidate,
    getMemoryVersions: store.getVersions,
    rollbackMemory: store.rollback,
    recallMemoryForSentence: store.safeRecallForSentence,
    getMemoryUsage: store.listUsage,

    async exportMemory() {
      const fileName = (date: string) => `汀帆同传-本机记忆-${date}.json`;
      const filePath = await dialogs.chooseFileToSave({ title: '导出本机记忆库', filters: FILTERS, fileName });
      if (!filePath) return { canceled: true };
      // Read after the dialog has closed, so the file holds the memory as it is at the moment of
      // saving and not as it was when the dialog opened.
      const file = store.exportData();
      await replaceFile(filePath, jsonText(file));
      // The log gets the name of the file without its folder, while the caller gets the whole
      // path.
      log('memory.exported', { filename: basename(filePath), entryCount: file.entries.length });
      return { canceled: false, filePath };
    },

    async importMemory() {
      const path = await dialogs.chooseFileToOpen({ title: '导入本机记忆库', filters: FILTERS });
      if (!path) return { canceled: true };
      const file = await readImportFile(path);
      // A session may have started while the dialog was open.
      if (liveSession()) throw new Error(bridgeRequests.importMemory.live);
      // There is no await between the check for a live session and this synchronous call, so no
      // session can start in between. An await added here would open that gap again.
      const result = store.importData(file);
      log('memory.import_completed', {
        filename: basename(path),
        imported: result.imported,
        replaced: result.replaced,
      });
      return { canceled: false, ...result };
    },

    getMemorySessionContext: (request) =>
      assembleSessionContext(layers, typeof request === 'string' ? { targetLanguage: request } : request),

    updateMemoryWorkingContext(request) {
      // Only these fields: a page cannot pass a sentence off as the text of a product.
      const { sessionId, stableSourceText, sourceId, isFinal } = fieldsOf(request);
      const session = liveSession();
      // A late sentence from a session that has ended or been replaced no longer matches the live
      // id. It is answered with an inactive context and never reaches the store.
      if (!session || session.id !== sessionId) return NO_WORKING_CONTEXT;
      try {
        return store.updateWorkingContext({ sessionId: session.id, stableSourceText, sourceId, isFinal });
      } catch (error) {
        // A refused sentence must not disturb the live session, so the error ends here: it is
        // logged, and the page gets an inactive context marked fallback: true.
        log('memory.working_context_fallback', { reason: errorMessage(error), blockedLivePath: false });
        return { ...NO_WORKING_CONTEXT, fallback: true };
      }
    },

    addSessionCorrection(request) {
      const session = liveSession();
      if (session?.outputMode === 'original') throw new Error('仅原声模式没有翻译结果，不能提交译法纠错');
      // This also refuses when there is no live session, since provider is then undefined. Unlike
      // the working context above, errors from here reach the page, because the seller has to
      // learn that the correction was not taken.
      if (session?.provider !== 'qwen') throw new Error('火山当前不支持直播中自动换入新译法；请停播后加入待确认');
      // The language of the running session comes after the spread and so replaces one that the
      // request may carry.
      return store.addSessionCorrection({ ...request, targetLanguage: session.targetLanguage });
    },
  };
}
