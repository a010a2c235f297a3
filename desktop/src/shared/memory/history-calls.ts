// The bridge's request members for the translation history.

export interface HistoryCalls {
  listTranslationHistory(): unknown;
  getTranslationHistory(id: unknown, pageIndex?: number): unknown;
  removeTranslationHistory(id: unknown): unknown;
  exportTranslationHistory(id: unknown): unknown;
  appendTranslationHistory(request: unknown): unknown;
}
