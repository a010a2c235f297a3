// Stands in for the product store, which is not built yet: it holds no product and opens no file.
import type { Log } from '../../base/log.ts';

export function initializeProductKnowledgeStore(_options: { readonly filePath: string; readonly log: Log }) {
  return Object.freeze({ snapshot: () => null, close() {} });
}
