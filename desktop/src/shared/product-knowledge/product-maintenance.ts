// The product store as its panel sees it: who maintains it, its history, and the snapshot that follows every change.
import type { CurrentProductContext } from './product-context.ts';
import type { ImportSource, ProductKnowledgeEntry } from './product-entry.ts';

export const PRODUCT_MAINTENANCE_ROLES = ['viewer', 'editor', 'approver', 'administrator'] as const;

export type MaintenanceRole = (typeof PRODUCT_MAINTENANCE_ROLES)[number];

/** The operator as typed into the panel. It divides the work and labels the audit; it is no login. */
export interface MaintenanceActor {
  readonly id: string;
  readonly displayName: string;
  readonly role: MaintenanceRole;
}

/** A change that was made without an operator is recorded under the role "system". */
export interface AuditActor extends Omit<MaintenanceActor, 'role'> {
  readonly role: MaintenanceRole | 'system';
}

export interface ProductMaintenanceBoundary {
  readonly mode: 'local-declared-operator';
  readonly authenticatedIdentity: false;
  readonly cloudMultiUserBackendConnected: false;
  readonly roles: readonly MaintenanceRole[];
  readonly conflictProtection: 'optimistic-revision-check';
  readonly liveMutationFrozen: true;
  readonly disclaimer: string;
}

export interface ProductVersionRecord {
  readonly version: number;
  readonly changeKind: string;
  readonly createdAt: string;
  readonly entry: ProductKnowledgeEntry;
}

export type ProductAuditAction =
  | 'entry-create'
  | 'entry-update'
  | 'entry-approve'
  | 'entry-disable'
  | 'entry-rollback'
  | 'batch-import'
  | 'batch-rollback';

export interface ProductAuditRecord {
  readonly sequence: number;
  readonly eventId: string;
  readonly action: ProductAuditAction;
  readonly actor: AuditActor;
  readonly productId: string | null;
  readonly productVersion: number | null;
  readonly baseRevision: number;
  readonly resultRevision: number;
  readonly source: Pick<ImportSource, 'sourceId' | 'sourceVersion' | 'observedAt'> | null;
  readonly batchId: string | null;
  readonly occurredAt: string;
}

export interface ProductImportBatch {
  readonly batchId: string;
  readonly status: 'committed' | 'rolled-back';
  readonly entryCount: number;
  readonly baseRevision: number;
  readonly commitRevision: number;
  readonly rollbackRevision: number | null;
  readonly source: ImportSource | null;
  readonly actor: AuditActor;
  readonly committedAt: string;
  readonly rollbackActor: AuditActor | null;
  readonly rolledBackAt: string | null;
}

export interface ProductKnowledgeSnapshotRecord {
  readonly schemaVersion: number;
  /** A change must name the revision that its page last saw. */
  readonly revision: number;
  /** Last updated first. */
  readonly entries: readonly ProductKnowledgeEntry[];
  readonly audit: readonly ProductAuditRecord[];
  readonly importBatches: readonly ProductImportBatch[];
  readonly context: CurrentProductContext;
  readonly maintenanceBoundary: ProductMaintenanceBoundary;
  readonly actualDynamicSourceConnected: false;
}

export interface ProductKnowledgeEvent {
  readonly kind:
    | 'entry-approved'
    | 'entry-disabled'
    | 'entry-rolled-back'
    | 'import-batch-rolled-back'
    | 'current-product-changed'
    | 'current-product-cleared'
    | 'import-committed'
    | 'session-current-product-cleared';
  readonly snapshot: ProductKnowledgeSnapshotRecord;
}

export interface ProductStatusChange {
  readonly entry: ProductKnowledgeEntry;
  readonly revision: number;
  /** The product had that status already, and nothing was written. */
  readonly unchanged: boolean;
}

export interface ProductRollback {
  readonly entry: ProductKnowledgeEntry;
  readonly restoredFromVersion: number;
  readonly revision: number;
}

export interface ProductImportCommit {
  readonly batchId: string;
  readonly importedCount: number;
  readonly ids: readonly string[];
  readonly status: 'draft';
  readonly requiresReapproval: true;
  readonly revision: number;
}

export interface ProductImportRollback {
  readonly batchId: string;
  readonly status: 'rolled-back';
  readonly removedCount: number;
  readonly restoredCount: number;
  readonly requiresReapproval: boolean;
  readonly revision: number;
}
