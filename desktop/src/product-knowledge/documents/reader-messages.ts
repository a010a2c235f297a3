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
  /** Probably shows no text, so a document that is readable without it need not wait for the OCR program. */
  readonly dispensable?: boolean;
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
