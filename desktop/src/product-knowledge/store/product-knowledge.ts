// The product store: one SQLite file of drafts and approved products, with the product that is on the table now.
import type { PhraseFilters } from '../../shared/product-knowledge/product-context.ts';
import { productIdArgument } from '../entry/value-rules.ts';
import { commitImport } from './batches/commit.ts';
import { preflightImport } from './batches/import-plan.ts';
import { rollbackImport } from './batches/rollback.ts';
import { exportSteps, runAtOnce, type ExportOptions, type ProductExportFile } from './export-steps.ts';
import { createProductOperations } from './product-operations.ts';
import { outwardContextOf, replyEntriesOf } from './references/outward-content.ts';
import { createReferenceResolver } from './references/resolution.ts';
import { readStoreOptions, type ProductStoreOptions } from './store-options.ts';
import { createStoreParts } from './store-parts.ts';
import { listAudit } from './tables/audit-table.ts';
import { openProductDatabase, PRODUCT_KNOWLEDGE_SCHEMA_VERSION, readRevision } from './tables/database.ts';

/** Every operation is synchronous, and everything that it returns is the caller's own copy. */
export function createProductKnowledgeStore(options: ProductStoreOptions = {}) {
  const settings = readStoreOptions(options);
  // The rebuilt flag is kept until the end, because events can be emitted only once the parts
  // exist.
  const { database, rebuilt } = openProductDatabase(settings.databasePath);
  const parts = createStoreParts(database, settings);
  const { entries, catalog, batches, currentProduct } = parts;
  const productOperations = createProductOperations(parts);
  const resolver = createReferenceResolver(parts);
  // Shared by the revision getter, the wrapped operations and close. It goes from false to true
  // once and is not set back.
  let closed = false;

  function ensureOpen(): void {
    if (closed) throw new Error('商品知识库已经关闭');
  }

  // Puts the closed check in front of an operation, at the time of each call and not when the
  // store is built. The operation is called without a receiver, so what is passed in must not
  // depend on "this".
  function whileOpen<Values extends unknown[], Result>(operation: (...values: Values) => Result) {
    return (...values: Values): Result => {
      ensureOpen();
      return operation(...values);
    };
  }

  // An id without an entry is no error here: outwardContextOf answers a null entry with a refusal
  // and its reason.
  const outwardContext = (id: unknown, filters?: PhraseFilters) =>
    outwardContextOf(entries.byId(productIdArgument(id)), filters);

  // Reads through the store object itself, so every read passes the closed check. The steps run to
  // the end without a pause, which keeps the revision and the contents in agreement. The store
  // constant is declared below, but it is set by the time anyone can call this.
  function exportData(included?: ExportOptions): ProductExportFile {
    return runAtOnce(exportSteps(store, parts.timestamp(), included));
  }

  const store = Object.freeze({
    // A getter, so the number is read from the database each time and follows every write. A plain
    // property would stay at the value it had when the object was frozen.
    get revision(): number {
      ensureOpen();
      return readRevision(database);
    },
    getEntry: whileOpen(entries.byId),
    listEntries: whileOpen(catalog.listEntries),
    upsert: whileOpen(productOperations.upsert),
    approve: whileOpen(productOperations.approve),
    disable: whileOpen(productOperations.disable),
    getVersions: whileOpen(productOperations.getVersions),
    rollback: whileOpen(productOperations.rollback),
    listAudit: whileOpen((page?: unknown) => listAudit(database, page)),
    listImportBatches: whileOpen(batches.listImportBatches),
    preflightImport: whileOpen((input: unknown) => preflightImport(parts, input)),
    commitImport: whileOpen((plan: unknown, request?: unknown) => commitImport(parts, plan, request)),
    rollbackImport: whileOpen((batchId: unknown, request?: unknown) => rollbackImport(parts, batchId, request)),
    exportData: whileOpen(exportData),
    getApprovedOutwardContext: whileOpen(outwardContext),
    getApprovedReplyEntries: whileOpen((id: unknown, filters?: PhraseFilters) =>
      replyEntriesOf(outwardContext(id, filters)),
    ),
    switchCurrentProduct: whileOpen(currentProduct.switchCurrentProduct),
    clearCurrentProduct: whileOpen(currentProduct.clearCurrentProduct),
    getCurrentContext: whileOpen(currentProduct.getCurrentContext),
    resolveProductReference: whileOpen(resolver.resolveProductReference),
    resolveHighFrequencyQuestion: whileOpen(resolver.resolveHighFrequencyQuestion),
    resolveOutwardContext: whileOpen(resolver.resolveOutwardContext),
    // The flag is set first, so later calls are refused even if closing the database throws.
    close(): void {
      closed = true;
      database.close();
    },
  });

  // Events come last, when the store is complete. A rebuild is reported before readiness, and the
  // ready event reads its revision through the store's own getter.
  if (rebuilt) parts.emit('product_knowledge.database_rebuilt', {});
  parts.emit('product_knowledge.database_ready', {
    schemaVersion: PRODUCT_KNOWLEDGE_SCHEMA_VERSION,
    revision: store.revision,
    storage: settings.databasePath === ':memory:' ? 'memory' : 'embedded-sqlite',
    currentContextPersisted: false,
    actualDynamicSourceConnected: false,
  });
  return store;
}

/**
 * Derived from the function, so a method added to the frozen object appears in the type without a
 * second list to maintain.
 */
export type ProductKnowledgeStore = ReturnType<typeof createProductKnowledgeStore>;
