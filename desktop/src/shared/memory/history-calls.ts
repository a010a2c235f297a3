// The bridge's request members for the translation history.
import type {
  TranslationHistoryDetail,
  TranslationHistoryEntry,
  TranslationHistoryMetadata,
} from './translation-history.ts';

export interface HistoryCalls {
  listTranslationHistory(): readonly TranslationHistoryMetadata[];
  getTranslationHistory(id: string, pageIndex?: number): TranslationHistoryDetail;
  removeTranslationHistory(id: string): void;
  /**
   * Cancelling is a regular result, so check the flag before reporting an export as done.
   */
  exportTranslationHistory(id: string): { readonly canceled: boolean };
  /**
   * `saved` can only be `true`. The reply has no value for a failed save, so do not branch on it.
   */
  appendTranslationHistory(request: {
    readonly sessionId: string;
    readonly entries: readonly TranslationHistoryEntry[];
  }): { readonly saved: true };
}
