// The term pairs that were read out of the seller's bilingual documents.

export interface MaterialTerm {
  readonly sourceText: string;
  readonly targetText: string;
  readonly targetLanguage: string;
  readonly sourceId: string;
  readonly sourceLabel: string;
  /** The row or line that states the pair. */
  readonly sourceTextExcerpt: string;
}

export interface TranslationMaterialFile {
  readonly id: string;
  readonly name: string;
  readonly targetLanguage: string;
  readonly termCount: number;
  readonly status: 'ready' | 'no-terms';
  readonly entries: readonly MaterialTerm[];
  readonly notices: readonly string[];
}

export interface TranslationMaterialsSnapshot {
  readonly revision: number;
  /** A document is being read. */
  readonly busy: boolean;
  readonly files: readonly TranslationMaterialFile[];
  readonly termCount: number;
}
