// Puts the document reader, the local AI and its set-up together, for the import road and the translation materials.
import { join } from 'node:path';
import type { Lifecycle } from '../../platform/platform.ts';
import { SingleFlight } from '../../shared/async.ts';
import {
  LOCAL_AI_MANIFEST_MISSING_MESSAGE,
  type ImportProgressEvent,
  type ImportRuntimeStatus,
} from '../../shared/product-knowledge/product-documents.ts';
import type { Timers } from '../../shared/timers.ts';
import { DOCUMENT_EXTENSIONS } from '../documents/limits.ts';
import { readProductDocument } from '../documents/product-document-reader.ts';
import { isPinned, SHIPPED_MANIFEST, type LocalAiManifest } from '../local-ai/manifest.ts';
import { createLocalAi } from '../local-ai/product-local-ai.ts';
import { runSetupScript } from '../local-ai/setup-script.ts';
import type { ProgressListener } from './document/product-document-import.ts';
import type { LocalRecognition } from './import-road.ts';

/**
 * The home folder holds the runtime, and the other two locate the set-up script.
 */
type Folders = Pick<Lifecycle, 'home' | 'appPath' | 'resources'>;

export interface LocalRecognitionPorts {
  readonly folders: Folders;
  readonly manifest?: LocalAiManifest;
  /** The environment and the clock of the set-up script. */
  readonly env: NodeJS.ProcessEnv;
  readonly timers: Timers;
  readonly sendProgress: (event: ImportProgressEvent) => void;
}

/** Not in the local application data: a packaged application sees another folder there than the set-up script. */
export const productImportRuntimeDir = (home: string) => join(home, '.cache', 'InkriverLight', 'ProductImportAI');

/**
 * With a resources folder the script is looked for under `product-import-setup` in it, otherwise
 * under `desktop` in the application's path. Both places have the same `scripts` subfolder, so the
 * last step is shared.
 */
function setupScriptPath({ appPath, resources }: Folders): string {
  const folder = resources ? join(resources, 'product-import-setup') : join(appPath, 'desktop');
  return join(folder, 'scripts', 'setup-product-local-ai.ps1');
}

export function createLocalRecognition(ports: LocalRecognitionPorts): LocalRecognition {
  const { folders, manifest = SHIPPED_MANIFEST, env, timers, sendProgress } = ports;
  const { recognizeImage, extractProducts, getAvailability } = createLocalAi(manifest);
  // Worked out once and used by the status check, the set-up script and the returned recognition,
  // so that what the script fills is what the others look into.
  const runtimeDir = productImportRuntimeDir(folders.home);
  const statusCheck = new SingleFlight<ImportRuntimeStatus>();

  // Fills the gaps in an event: the stage falls back to the phase and then to "extract", and an
  // absent message to the general one. An event with just a phase "p" is sent with stage "p" and
  // keeps its phase. `stage` and `message` have been taken out of `rest`, so the last spread
  // cannot overwrite them.
  const productImportProgress: ProgressListener = ({ stage, message = '正在本地整理商品资料，请稍候', ...rest }) =>
    sendProgress({ stage: stage ?? rest.phase ?? 'extract', message, ...rest });

  // `missing` is built from the two single flags, in a fixed order, while `ready` is taken over as
  // reported. With the text recognition absent and the extractor there, the list has the one entry
  // "图片文字识别".
  async function productImportRuntimeStatus(): Promise<ImportRuntimeStatus> {
    const { ready, ocrReady, extractorReady } = await getAvailability(runtimeDir);
    return {
      ready,
      missing: [...(ocrReady ? [] : ['图片文字识别']), ...(extractorReady ? [] : ['商品资料整理'])],
      message: ready ? '本地开源识别资源已准备' : '首次需要下载约 2.6 GB 免费开源资源；下载后资料在本机识别',
    };
  }

  async function setUpRuntime(signal: AbortSignal): Promise<ImportRuntimeStatus> {
    // Refused before any progress is sent or the script is started, so an unpinned manifest leads
    // to no download.
    if (!isPinned(manifest)) throw new Error(LOCAL_AI_MANIFEST_MISSING_MESSAGE);
    productImportProgress({ stage: 'download', message: '正在下载并校验免费开源识别资源，首次约 2.6 GB' });
    await runSetupScript({ scriptPath: setupScriptPath(folders), runtimeDir, env, timers, signal });
    // A check of its own: a running one may have looked before the script was done.
    const status = await productImportRuntimeStatus();
    // The end of the script is not taken as proof. The resources are checked again, and "ready" is
    // announced after that check has passed.
    if (!status.ready) throw new Error('本地识别资源不完整，请重新准备');
    productImportProgress({ stage: 'ready', message: status.message });
    return status;
  }

  return {
    runtimeDir,
    documentExtensions: DOCUMENT_EXTENSIONS,
    // `recognizeImage` comes after the spread, so the local recognition is used even if the
    // caller's options name another.
    readDocument: (filePath, options) => readProductDocument(filePath, { ...options, recognizeImage }),
    extractProducts,
    onProgress: productImportProgress,
    // Callers that ask while a check is running share its result, which spares a second reading of
    // gigabytes. `setUpRuntime` goes round this on purpose.
    runtimeStatus: () => statusCheck.run(productImportRuntimeStatus),
    setUpRuntime,
  };
}
