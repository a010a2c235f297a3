// The bridge's request members for the product knowledge.

export interface ProductKnowledgeCalls {
  getProductKnowledge(): unknown;
  getProductKnowledgeVersions(id: unknown): unknown;
  preflightProductKnowledgeImport(request: unknown): unknown;
  reviewProductKnowledgeImport(request: unknown): unknown;
  cancelProductKnowledgeImport(request: unknown): unknown;
  getProductImportRuntimeStatus(): unknown;
  setupProductImportRuntime(): unknown;
  commitProductKnowledgeImport(request: unknown): unknown;
  writeProductKnowledgeCsvTemplate(): unknown;
  exportProductKnowledge(): unknown;
  approveProductKnowledge(request: unknown): unknown;
  disableProductKnowledge(request: unknown): unknown;
  rollbackProductKnowledge(request: unknown): unknown;
  rollbackProductKnowledgeImport(request: unknown): unknown;
  setCurrentProduct(id: unknown): unknown;
  clearCurrentProduct(): unknown;
}
