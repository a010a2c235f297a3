// Stands in for the product store, which is not built yet: it holds no product and opens no file.
import type { Log } from '../../base/log.ts';
import { unbuilt } from './requests.ts';

export function initializeProductKnowledgeStore(_options: { readonly filePath: string; readonly log: Log }) {
  return Object.freeze({ snapshot: () => null, close() {} });
}

export const unbuiltProductKnowledgeRequests = unbuilt(
  'getProductKnowledge',
  'getProductKnowledgeVersions',
  'preflightProductKnowledgeImport',
  'reviewProductKnowledgeImport',
  'cancelProductKnowledgeImport',
  'getProductImportRuntimeStatus',
  'setupProductImportRuntime',
  'commitProductKnowledgeImport',
  'writeProductKnowledgeCsvTemplate',
  'exportProductKnowledge',
  'approveProductKnowledge',
  'disableProductKnowledge',
  'rollbackProductKnowledge',
  'rollbackProductKnowledgeImport',
  'setCurrentProduct',
  'clearCurrentProduct',
);
