// The stored transcript of a live session, as the main window records and reads it.

export const MAX_HISTORY_APPEND_ENTRIES = 256;
export const MAX_HISTORY_ENTRY_CHARS = 65_536;

/** An entry is identified by its kind and its id together. */
export interface TranslationHistoryEntry {
  readonly id: string;
  readonly kind: 'source' | 'translation';
  readonly text: string;
  readonly final: boolean;
  /** Since the recorder started, at the entry's first arrival. */
  readonly atMs: number;
}

export interface TranslationHistoryMetadata {
  readonly version: 1;
  readonly id: string;
  readonly startedAt: string;
  readonly endedAt: string | null;
  readonly sourceLanguage: 'zh' | 'en';
  readonly targetLanguage: string;
  /**
   * "recording" is only on disk: every reader gets it as "interrupted". "unreadable" is only in a list: of such a record
   * no more is known than the id and the time, and it can be deleted.
   */
  readonly status: 'recording' | 'ended' | 'interrupted' | 'unreadable';
  readonly rehearsal: boolean;
  readonly entryCount: number;
  readonly pageCount: number;
  readonly sourceCount: number;
  readonly translationCount: number;
  readonly preview: string;
}

export interface TranslationHistoryDetail extends TranslationHistoryMetadata {
  readonly pageIndex: number;
  readonly entries: readonly TranslationHistoryEntry[];
}
