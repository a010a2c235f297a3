// A document that was read on this machine, and the state and progress of the programs that read it.

/** The refusal of the set-up in a build whose manifest pins no files. */
export const LOCAL_AI_MANIFEST_MISSING_MESSAGE =
  '此版本尚未附带本地识别资源的校验清单，暂时不能下载；请改用标准 CSV 或 JSON 导入';

export interface OcrLine {
  readonly text: string;
  /** From 0 to 1. */
  readonly confidence: number;
  /** Four corners, each x and y in the image's pixels. */
  readonly box: readonly (readonly number[])[];
}

/** A numbered piece of a document's text, with the place where it stands. */
export interface EvidenceBlock {
  readonly id: string;
  readonly label: string;
  readonly text: string;
  /** Only on the pieces of a text that was too long for one block. */
  readonly textSlice?: { readonly startsMidLine: boolean; readonly endsMidLine: boolean };
  /** Only on the rows of a spreadsheet. */
  readonly table?: {
    readonly sheet: string;
    readonly row: number;
    readonly isHeader: boolean;
    readonly headers: readonly string[];
    readonly cells: readonly string[];
  };
  /** Only on recognised text. An image's lines stand on its first block. */
  readonly ocr?: { readonly model: string; readonly imageIndex: number; readonly lines: readonly OcrLine[] };
}

export interface DocumentWarning {
  readonly code: string;
  readonly message: string;
}

export interface ProductDocument {
  readonly evidence: readonly EvidenceBlock[];
  readonly warnings: readonly DocumentWarning[];
  /** The file's extension, in lower case. */
  readonly format: string;
  readonly filename: string;
  readonly fileHash: string;
  /** When the file was last modified. */
  readonly observedAt: string;
  readonly ocrUsed: boolean;
}

export interface ImportRuntimeStatus {
  readonly ready: boolean;
  /** The parts that cannot be used, by their Chinese names. */
  readonly missing: readonly string[];
  readonly message: string;
}

export interface ImportProgressEvent {
  readonly stage: string;
  readonly message: string;
  readonly completed?: number;
  readonly total?: number;
  readonly phase?: string;
}
