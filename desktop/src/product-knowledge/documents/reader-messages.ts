// The one message that the reader process gets, and the one that it sends back.
import type { DocumentWarning, EvidenceBlock } from '../../shared/product-knowledge/product-documents.ts';

export interface DocumentParseJob {
  readonly bytes: Uint8Array;
  readonly extension: string;
  /** The reader gives up when its process has grown beyond this. */
  readonly maxProcessBytes: number;
}

export interface DocumentImage {
  readonly label: string;
  readonly bytes: Uint8Array;
  /**
   * A document that is readable without this image does without it: a page that is probably blank whenever it cannot be
   * recognised, and a picture among the text, mostly a photo of a product, while no OCR program is installed.
   */
  readonly dispensable?: 'blank-page' | 'among-text';
}

export interface ParsedDocument {
  readonly blocks: readonly EvidenceBlock[];
  /** Each a PNG, ready for recognition. */
  readonly images: readonly DocumentImage[];
  readonly warnings: readonly DocumentWarning[];
}

export type DocumentParseResult = ParsedDocument | { readonly error: string };

/** In a single executable `fork` starts the application again. This switch tells its entry to be the reader. */
export const READER_SWITCH = '--document-reader';
