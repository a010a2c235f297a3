// The bridge members of the live acceptance checklist.
import { basename } from 'node:path';
import { jsonText } from '../../base/durable-json.ts';
import type { FileDialogs } from '../../base/file-dialogs.ts';
import type { Log } from '../../base/log.ts';
import { replaceFile } from '../../base/replace-file.ts';
import type { BridgeHandlers, RequestOf } from '../../shared/bridge/bridge-sides.ts';
import { REAL_OBSERVATION_ATTESTATION } from '../../shared/qa/live-acceptance.ts';
import { textOf } from '../../shared/values.ts';
import type { LiveAcceptanceStore } from './live-acceptance.ts';
import { ALLOWED_MEDIA_EXTENSIONS, validateLiveEvidenceFileAsync } from './live-evidence.ts';
import { buildPublicLiveAcceptanceExport } from './public-export.ts';

export interface AcceptanceHandlerPorts {
  readonly store: LiveAcceptanceStore;
  readonly dialogs: FileDialogs;
  readonly log: Log;
}

/**
 * Only the literal `true` counts. A missing request, 1 or the text 'true' gives false, and the
 * checkpoints that need an account are then treated as blocked.
 */
const accountOf = (request: RequestOf<'getLiveAcceptance'>) => ({
  tiktokAccountAvailable: request?.tiktokAccountAvailable === true,
});

/**
 * Matches two leading slashes of either kind, so `\\server\share`, `//server/share` and a mix of
 * both are caught, while `C:\live.mp4` is not.
 */
const NETWORK_PATH = /^[\\/]{2}/;

/**
 * Builds the evidence fields for a pass. The order is attestation, then path, then file: the disk
 * is not touched until the path is known to come from the dialog.
 */
async function checkedEvidence(request: RequestOf<'updateLiveAcceptanceCheckpoint'>, chosen: ReadonlySet<string>) {
  if (request?.attestedRealObservation !== true)
    throw new Error('记录通过前必须确认该证据来自本次真实观察，不是模拟、预测或旧版本材料');
  // The path is compared with `chosen` as an exact string, so the page has to send back what the
  // dialog returned, without rewriting slashes or letter case.
  const path = textOf(request.evidencePath);
  // Even to look at a network path, Windows signs in at that server, so no page may name one.
  if (!chosen.has(path) || NETWORK_PATH.test(path)) throw new Error('通过项必须选择当前电脑上真实存在的证据文件');
  const file = await validateLiveEvidenceFileAsync(path);
  // Apart from the tester, nothing here is copied from the request: class, path, size, hash and
  // modification time come from the checked file, and `observedAt` is the moment the check
  // finished.
  return {
    evidenceClass: file.evidenceClass,
    evidencePath: file.evidencePath,
    observedAt: new Date().toISOString(),
    tester: textOf(request.tester),
    evidenceSizeBytes: file.sizeBytes,
    evidenceSha256: file.sha256,
    evidenceModifiedAt: file.modifiedAt,
    evidenceAttestation: REAL_OBSERVATION_ATTESTATION,
  };
}

export function createAcceptanceHandlers({ store, dialogs, log }: AcceptanceHandlerPorts) {
  // Paths the user picked in the dialog, kept for the lifetime of these handlers. A new call
  // starts with an empty set, so a file must then be chosen again before it can support a pass.
  const chosen = new Set<string>();

  return {
    getLiveAcceptance: (request) => store.summarize(accountOf(request)),

    async chooseLiveAcceptanceEvidence() {
      const filePath = await dialogs.chooseFileToOpen({
        title: '选择本次真实测试证据',
        filters: [
          { name: '真实录屏、录音或截图', extensions: ALLOWED_MEDIA_EXTENSIONS.map((extension) => extension.slice(1)) },
          { name: '所有文件', extensions: ['*'] },
        ],
      });
      // The one place that fills `chosen`; without it `checkedEvidence` would refuse every path.
      if (filePath) chosen.add(filePath);
      return { canceled: !filePath, filePath: filePath ?? '' };
    },

    async updateLiveAcceptanceCheckpoint(request) {
      const checkpointId = textOf(request?.checkpointId);
      const status = textOf(request?.status);
      const realEvidenceRequired = status === 'passed';
      // For any status other than 'passed', evidence fields in the request are ignored, not
      // forwarded. The slow file check is awaited before the store is touched; the store then
      // reads and saves synchronously, so two updates cannot interleave between those steps.
      const evidence = realEvidenceRequired ? await checkedEvidence(request, chosen) : {};
      store.updateCheckpoint(checkpointId, { status, ...evidence }, accountOf(request));
      log('acceptance.checkpoint_updated', { checkpointId, status, realEvidenceRequired });
      return store.summarize(accountOf(request));
    },

    async exportLiveAcceptance(request) {
      const filePath = await dialogs.chooseFileToSave({
        title: '导出现场验收状态',
        fileName: (date) => `汀帆同传-现场验收状态-${date}.json`,
        filters: [{ name: '现场验收状态', extensions: ['json'] }],
      });
      if (!filePath) return { canceled: true };
      // The summary is taken after the dialog closes, so the export shows the checklist as it
      // stands at that moment.
      const record = buildPublicLiveAcceptanceExport(store.summarize(accountOf(request)));
      await replaceFile(filePath, jsonText(record));
      log('acceptance.exported', { filename: basename(filePath), allPassed: record.summary.allPassed });
      return { canceled: false, filePath };
    },
  } satisfies Partial<BridgeHandlers>;
}
