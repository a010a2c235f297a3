// Stands in for the translation history, which is not built yet: nothing is kept.
import type { ProtectedStringCodec } from '../../base/protected-string-codec.ts';
import { unbuilt } from './requests.ts';

export interface TranslationHistoryOptions {
  readonly directory: string;
  readonly codec: ProtectedStringCodec;
  readonly getScope: () => string;
}

export function createTranslationHistoryStore(_options: TranslationHistoryOptions) {
  return Object.freeze({ async end(_sessionId: string, _reason: string) {} });
}

export const unbuiltHistoryRequests = unbuilt(
  'listTranslationHistory',
  'getTranslationHistory',
  'removeTranslationHistory',
  'exportTranslationHistory',
  'appendTranslationHistory',
);
