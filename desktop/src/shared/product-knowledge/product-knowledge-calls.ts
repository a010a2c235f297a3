// The bridge's request members for the product knowledge.
import type { SavedFile } from '../bridge/saved-file.ts';
import type { ImportRuntimeStatus } from './product-documents.ts';
import type { ProductDraftEntry, ProductImportPreflightResult, ProductImportReviewResult } from './product-import.ts';
import type {
  MaintenanceActor,
  ProductImportCommit,
  ProductImportRollback,
  ProductKnowledgeSnapshotRecord,
  ProductRollback,
  ProductStatusChange,
  ProductVersionRecord,
} from './product-maintenance.ts';

/** What every change of the store carries. */
export interface MaintenanceRequest {
  readonly actor: MaintenanceActor;
  /** The store's revision as the page last saw it. */
  readonly expectedRevision: number;
  readonly confirmed: boolean;
}

/**
 * A review carries no `confirmed`, because it only turns a draft into an import that waits under a
 * token. The confirmation belongs to the commit that follows.
 */
export interface ProductReviewRequest extends Omit<MaintenanceRequest, 'confirmed'> {
  readonly draftToken: string;
  readonly entries: readonly ProductDraftEntry[];
}

/**
 * Adds the store's snapshot to the reply, so the page gets it together with the result and needs
 * no second call.
 */
type WithSnapshot<Result> = Result & { readonly snapshot: ProductKnowledgeSnapshotRecord };

export interface ProductKnowledgeCalls {
  getProductKnowledge(): ProductKnowledgeSnapshotRecord;
  getProductKnowledgeVersions(id: string): readonly ProductVersionRecord[];
  /**
   * `ok: true` alone does not mean ready to commit: a draft has it too, but carries `draftToken`
   * and `requiresReview` in place of `token`. Check `canceled` first, since a cancelled pick has
   * no `ok` at all.
   */
  preflightProductKnowledgeImport(request: { readonly actor: MaintenanceActor }): ProductImportPreflightResult;
  reviewProductKnowledgeImport(request: ProductReviewRequest): ProductImportReviewResult;
  cancelProductKnowledgeImport(): { readonly canceled: true };
  getProductImportRuntimeStatus(): ImportRuntimeStatus;
  setupProductImportRuntime(): ImportRuntimeStatus;
  /**
   * Takes the `token` of a passed import, whether from the preflight of a standard file or from a
   * review; a `draftToken` is a different field and goes to the review.
   */
  commitProductKnowledgeImport(
    request: MaintenanceRequest & { readonly token: string },
  ): WithSnapshot<ProductImportCommit>;
  writeProductKnowledgeCsvTemplate(): SavedFile;
  exportProductKnowledge(): SavedFile<{ readonly entryCount: number }>;
  approveProductKnowledge(request: MaintenanceRequest & { readonly id: string }): WithSnapshot<ProductStatusChange>;
  disableProductKnowledge(
    request: MaintenanceRequest & { readonly id: string; readonly reason: string },
  ): WithSnapshot<ProductStatusChange>;
  rollbackProductKnowledge(
    request: MaintenanceRequest & { readonly id: string; readonly version: number },
  ): WithSnapshot<ProductRollback>;
  /**
   * Names a whole import batch, where the call above names one product and one of its versions.
   */
  rollbackProductKnowledgeImport(
    request: MaintenanceRequest & { readonly batchId: string },
  ): WithSnapshot<ProductImportRollback>;
  setCurrentProduct(id: string): ProductKnowledgeSnapshotRecord;
  clearCurrentProduct(): ProductKnowledgeSnapshotRecord;
}
