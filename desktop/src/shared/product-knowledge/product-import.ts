// What the page learns of a picked file: refused, passed and ready to commit, or a draft that needs a review first.
import type { DocumentWarning, EvidenceBlock } from './product-documents.ts';
import type {
  ImportSource,
  ProductInventory,
  ProductOutwardPhrase,
  ProductPrice,
  ProductProvenance,
  ProductTerm,
} from './product-entry.ts';

export const PRODUCT_FILE_NOT_UTF8_MESSAGE =
  '商品资料文件不是 UTF-8 编码；请另存为 UTF-8（Excel 中选“CSV UTF-8”）后重新导入';

export const APPROVAL_POLICY = 'all-imported-entries-require-local-reapproval';

export interface ProductImportIssue {
  /** The product's position in the file, from 0. Null or missing when the issue concerns the whole file. */
  readonly index?: number | null;
  readonly code: string;
  readonly message: string;
}

/** The host settles where a reviewed fact came from, whatever the page sends. */
type Reviewed<Fact> = Omit<Fact, keyof ProductProvenance> & Partial<ProductProvenance>;

/** A product as it comes out of a document, and as the reviewer sends it back. */
export interface ProductDraftEntry {
  /** Names a stored product that this one is to update. */
  readonly id?: string;
  readonly sku: string;
  readonly name: string;
  readonly aliases: readonly string[];
  readonly category: string;
  readonly summary: string;
  readonly terms: readonly ProductTerm[];
  readonly knowledgeItems: readonly Reviewed<{ id?: string; category: string; text: string }>[];
  readonly outwardPhrases: readonly (Omit<ProductOutwardPhrase, 'id'> & { readonly id?: string })[];
  readonly price: Reviewed<ProductPrice> | null;
  readonly inventory: Reviewed<ProductInventory> | null;
}

export interface ProductImportDraft {
  readonly draftToken: string;
  readonly baseRevision: number;
  readonly entries: readonly ProductDraftEntry[];
  readonly evidence: readonly EvidenceBlock[];
  readonly source: ImportSource;
  readonly filename: string;
  readonly format: string;
  readonly warnings: readonly DocumentWarning[];
  readonly canceled: false;
  readonly ok: true;
  readonly requiresReview: true;
  readonly models: { readonly ocr?: string; readonly extractor: string };
  readonly actualExternalConnection: false;
}

export interface RefusedImport {
  readonly ok: false;
  readonly errors: readonly ProductImportIssue[];
  readonly warnings: readonly ProductImportIssue[];
}

/** The host keeps the import until `expiresAt`; a commit names it by `token`. */
export interface PassedImport {
  readonly ok: true;
  readonly token: string;
  readonly filename: string;
  readonly format: string;
  readonly source: ImportSource;
  readonly baseRevision: number;
  readonly entryCount: number;
  readonly warnings: readonly ProductImportIssue[];
  readonly errors: readonly [];
  readonly expiresAt: string;
}

interface StandardFileReply {
  readonly canceled: false;
  readonly filename: string;
  readonly entryCount: number;
  readonly actualDynamicSourceConnected: false;
}

export type RefusedStandardFile = StandardFileReply & RefusedImport;
export type PassedStandardFile = StandardFileReply & PassedImport & { readonly approvalPolicy: typeof APPROVAL_POLICY };

export interface ImportRuntimeMissing {
  readonly canceled: false;
  readonly ok: false;
  readonly runtimeMissing: true;
  readonly errors: readonly { readonly message: string }[];
  readonly warnings: readonly [];
}

export type ProductImportPreflightResult =
  | { readonly canceled: true }
  | ImportRuntimeMissing
  | ProductImportDraft
  | RefusedStandardFile
  | PassedStandardFile;

export type ProductImportReviewResult = RefusedImport | (PassedImport & { readonly actualExternalConnection: false });
