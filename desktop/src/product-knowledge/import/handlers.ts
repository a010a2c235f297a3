// The bridge's members that import products, and the blank CSV file that a seller fills in for it.
import { basename } from 'node:path';
import type { FileDialogs } from '../../base/file-dialogs.ts';
import type { Log } from '../../base/log.ts';
import { replaceFile } from '../../base/replace-file.ts';
import type { BridgeHandlers } from '../../shared/bridge/bridge-sides.ts';
import type { ImportRoad } from './import-road.ts';
import { standardCsvTemplate } from './standard/product-import-adapter.ts';

export interface ImportHandlerPorts {
  readonly road: ImportRoad;
  readonly dialogs: FileDialogs;
  readonly log: Log;
}

export function createProductImportHandlers({ road, dialogs, log }: ImportHandlerPorts) {
  return {
    preflightProductKnowledgeImport: road.preflight,
    reviewProductKnowledgeImport: road.review,
    commitProductKnowledgeImport: road.commit,
    getProductImportRuntimeStatus: road.runtimeStatus,
    setupProductImportRuntime: road.setUpRuntime,

    async cancelProductKnowledgeImport() {
      await road.cancel();
      return { canceled: true };
    },

    async writeProductKnowledgeCsvTemplate() {
      const filePath = await dialogs.chooseFileToSave({
        title: '导出标准商品 CSV 空白模板',
        filters: [{ name: '商品资料 CSV', extensions: ['csv'] }],
        fileName: '汀帆同传-标准商品导入模板.csv',
      });
      if (!filePath) return { canceled: true };
      // Without the byte order mark Excel would take the file for GBK, and save it so.
      await replaceFile(filePath, `\uFEFF${standardCsvTemplate()}`);
      log('product_knowledge.csv_template_written', { filename: basename(filePath), containsSampleRows: false });
      return { canceled: false, filePath };
    },
  } satisfies Partial<BridgeHandlers>;
}
