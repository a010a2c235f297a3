// The export of the whole store, read in small steps so that a caller can let the live sound through between them.
import type { ProductKnowledgeEntry } from '../../shared/product-knowledge/product-entry.ts';
import type { ProductAuditRecord, ProductVersionRecord } from '../../shared/product-knowledge/product-maintenance.ts';
import { assertNoSecretMaterial } from '../entry/secret-material.ts';
import { PRODUCT_IMPORT_SCHEMA_VERSION } from './batches/import-plan.ts';
import { MAX_AUDIT_PAGE } from './tables/audit-table.ts';
import { PRODUCT_KNOWLEDGE_SCHEMA_VERSION } from './tables/database.ts';

export interface ProductExportFile {
  readonly schemaVersion: number;
  readonly productKnowledgeSchemaVersion: number;
  readonly generatedAt: string;
  readonly revision: number;
  readonly actualDynamicSourceConnected: false;
  readonly entries: readonly ProductKnowledgeEntry[];
  /** By product id. */
  readonly versions?: Readonly<Record<string, readonly ProductVersionRecord[]>>;
  readonly audit?: readonly ProductAuditRecord[];
}

export interface ExportOptions {
  readonly includeVersions?: boolean;
  readonly includeAudit?: boolean;
}

export interface ExportedStore {
  readonly revision: number;
  listEntries(): ProductKnowledgeEntry[];
  getVersions(id: string): ProductVersionRecord[];
  listAudit(options: { limit: number; beforeSequence?: number }): ProductAuditRecord[];
}

type Steps<Result> = Generator<void, Result>;

/** Each piece is scanned alone, so a product id such as "product_cookie_box" is never taken for a field's name. */
function scanned<Piece>(piece: Piece): Piece {
  assertNoSecretMaterial(piece, '商品知识导出');
  return piece;
}

function* listAllVersions(
  store: ExportedStore,
  entries: readonly ProductKnowledgeEntry[],
): Steps<ProductExportFile['versions']> {
  const versions = new Map<string, ProductVersionRecord[]>();
  for (const { id } of entries) {
    yield;
    versions.set(id, scanned(store.getVersions(id)));
  }
  return Object.fromEntries(versions);
}

function* listAllAudit(store: ExportedStore): Steps<ProductAuditRecord[]> {
  const audit: ProductAuditRecord[] = [];
  let beforeSequence: number | undefined;
  for (;;) {
    yield;
    const page = scanned(store.listAudit({ limit: MAX_AUDIT_PAGE, beforeSequence }));
    audit.push(...page);
    const cursor = page[MAX_AUDIT_PAGE - 1]?.sequence;
    if (cursor === undefined) return audit;
    if (cursor < 1 || cursor >= (beforeSequence ?? Infinity))
      throw new Error('商品维护审计游标异常，已拒绝生成不完整导出');
    beforeSequence = cursor;
  }
}

/** The file is consistent only if the store's revision stays the same from the first step to the last. */
export function* exportSteps(
  store: ExportedStore,
  generatedAt: string,
  options?: ExportOptions,
): Steps<ProductExportFile> {
  // The store has scanned these when it read them.
  const entries = store.listEntries();
  return {
    schemaVersion: PRODUCT_IMPORT_SCHEMA_VERSION,
    productKnowledgeSchemaVersion: PRODUCT_KNOWLEDGE_SCHEMA_VERSION,
    generatedAt,
    revision: store.revision,
    actualDynamicSourceConnected: false,
    entries,
    ...(options?.includeVersions === true && { versions: yield* listAllVersions(store, entries) }),
    ...(options?.includeAudit === true && { audit: yield* listAllAudit(store) }),
  };
}

export function runAtOnce<Result>(steps: Steps<Result>): Result {
  let step = steps.next();
  while (!step.done) step = steps.next();
  return step.value;
}
