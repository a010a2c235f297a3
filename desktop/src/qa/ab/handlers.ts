// The bridge members of the A/B observation: an empty template, and the report on a filled one.
import { readFile, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { jsonText } from '../../base/durable-json.ts';
import type { FileDialogs } from '../../base/file-dialogs.ts';
import type { Log } from '../../base/log.ts';
import { replaceFile } from '../../base/replace-file.ts';
import type { BridgeHandlers } from '../../shared/bridge/bridge-sides.ts';
import { abCsvObjects, TEMPLATE_COLUMNS } from './ab-csv.ts';
import { analyzeAbExperiment } from './ab-experiment.ts';

/**
 * 2,097,152 bytes. The limit is compared with the size that `stat` reports, so a file that is too
 * large is refused before any of it is read into memory.
 */
const MAX_CSV_BYTES = 2 * 1024 * 1024;
const CSV_FILTERS = [{ name: 'A/B 场次 CSV', extensions: ['csv'] }];

async function readSessions(path: string) {
  const entry = await stat(path);
  // A folder, an empty file and an oversized file all end in the same error, thrown before
  // `readFile` runs.
  if (!entry.isFile() || entry.size === 0 || entry.size > MAX_CSV_BYTES)
    throw new Error('A/B 场次 CSV 必须是小于 2MB 的非空文件');
  return abCsvObjects(await readFile(path, 'utf8'));
}

export function createAbHandlers({ dialogs, log }: { readonly dialogs: FileDialogs; readonly log: Log }) {
  return {
    async writeAbExperimentTemplate() {
      const filePath = await dialogs.chooseFileToSave({
        title: '保存 A/B 真实场次模板',
        fileName: (date) => `汀帆同传-A-B真实场次模板-${date}.csv`,
        filters: CSV_FILTERS,
      });
      // Cancelling returns before the write and the log entry, so a cancelled dialog leaves no
      // trace.
      if (!filePath) return { canceled: true };
      // The byte-order mark makes a spreadsheet program open and save the file as UTF-8.
      await replaceFile(filePath, `\uFEFF${TEMPLATE_COLUMNS.join(',')}\n`);
      // The log gets just the base name, while the caller gets the full path.
      log('ab_experiment.template_exported', { filename: basename(filePath), containsSyntheticRows: false });
      return { canceled: false, filePath };
    },

    async analyzeAbExperiment() {
      const csvPath = await dialogs.chooseFileToOpen({
        title: '选择已经填写的 A/B 真实场次 CSV',
        filters: CSV_FILTERS,
      });
      if (!csvPath) return { canceled: true };
      // The analysis runs before the second dialog, so a CSV that cannot be read or analysed
      // throws before the user is asked where to save a result.
      const report = analyzeAbExperiment(await readSessions(csvPath));
      const filePath = await dialogs.chooseFileToSave({
        title: '保存 A/B 观察结果',
        fileName: (date) => `汀帆同传-A-B观察结果-${date}.json`,
        filters: [{ name: 'A/B 观察结果 JSON', extensions: ['json'] }],
      });
      // Cancelling here drops the finished report: nothing is written, logged or returned except
      // the cancellation.
      if (!filePath) return { canceled: true };
      await replaceFile(filePath, jsonText(report));
      const { pairCount, decision, safetyGate } = report;
      log('ab_experiment.analyzed', { pairCount, decision, safetyPassed: safetyGate.passed });
      return { canceled: false, filePath, pairCount, decision };
    },
  } satisfies Partial<BridgeHandlers>;
}
