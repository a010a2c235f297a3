// The two programs that read a seller's documents on this machine: the OCR program and the model server.
import { systemTimers } from '../../shared/timers.ts';
import { createProductExtractor } from './extraction/extract-products.ts';
import { isFailure } from './failures.ts';
import { SHIPPED_MANIFEST, type LocalAiManifest } from './manifest.ts';
import { createImageRecognizer } from './ocr.ts';
import { runtimeFiles } from './runtime-files.ts';

export interface LocalAiAvailability {
  readonly ready: boolean;
  readonly ocrReady: boolean;
  readonly extractorReady: boolean;
  readonly code: 'READY' | 'PRODUCT_LOCAL_AI_RUNTIME_INVALID' | 'PRODUCT_LOCAL_AI_RUNTIME_MISSING';
}

function availabilityOf(checks: readonly PromiseSettledResult<unknown>[]): LocalAiAvailability {
  const [ocrReady = false, extractorReady = false] = checks.map(({ status }) => status === 'fulfilled');
  const ready = ocrReady && extractorReady;
  const invalid = checks.some((check) => check.status === 'rejected' && isFailure(check.reason, 'RUNTIME_INVALID'));
  const problem = invalid ? 'PRODUCT_LOCAL_AI_RUNTIME_INVALID' : 'PRODUCT_LOCAL_AI_RUNTIME_MISSING';
  return { ready, ocrReady, extractorReady, code: ready ? 'READY' : problem };
}

/** Only files that the manifest pins are ever started. */
export function createLocalAi(manifest: LocalAiManifest, timers = systemTimers) {
  return {
    recognizeImage: createImageRecognizer({ manifest, timers }),
    extractProducts: createProductExtractor({ manifest, timers }),
    /** Never fails. Hashes every file, the model's gigabytes too. */
    async getAvailability(this: void, runtimeDir: string): Promise<LocalAiAvailability> {
      const checks = [runtimeFiles(manifest, runtimeDir, 'ocr'), runtimeFiles(manifest, runtimeDir, 'llama')];
      return availabilityOf(await Promise.allSettled(checks));
    },
  };
}

export const { recognizeImage, extractProducts, getAvailability } = createLocalAi(SHIPPED_MANIFEST);
