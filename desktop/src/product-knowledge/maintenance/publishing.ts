// The snapshot of the product store, and its announcement after every change.
import type { PushEvent } from '../../shared/bridge/bridge-events.ts';
import type {
  ProductKnowledgeEvent,
  ProductKnowledgeSnapshotRecord,
} from '../../shared/product-knowledge/product-maintenance.ts';
import type { ProductKnowledgeStore } from '../store/product-knowledge.ts';
import { PRODUCT_KNOWLEDGE_SCHEMA_VERSION } from '../store/tables/database.ts';
import { productMaintenanceBoundary } from './product-maintenance-policy.ts';

const HISTORY_SHOWN = 50;

export function productKnowledgeSnapshot(store: ProductKnowledgeStore): ProductKnowledgeSnapshotRecord {
  return {
    schemaVersion: PRODUCT_KNOWLEDGE_SCHEMA_VERSION,
    revision: store.revision,
    entries: store.listEntries(),
    audit: store.listAudit({ limit: HISTORY_SHOWN }),
    importBatches: store.listImportBatches({ limit: HISTORY_SHOWN }),
    context: store.getCurrentContext(),
    maintenanceBoundary: productMaintenanceBoundary(),
    actualDynamicSourceConnected: false,
  };
}

export interface PublishingPorts {
  readonly store: ProductKnowledgeStore;
  /** Never throws. */
  readonly syncLiveContextProductSources: (snapshot: ProductKnowledgeSnapshotRecord) => void;
  readonly push: PushEvent;
}

/** Returns the snapshot that it sent, for the reply. */
export type PublishProductKnowledge = (kind: ProductKnowledgeEvent['kind']) => ProductKnowledgeSnapshotRecord;

export function createProductPublisher({
  store,
  syncLiveContextProductSources,
  push,
}: PublishingPorts): PublishProductKnowledge {
  return (kind) => {
    const snapshot = productKnowledgeSnapshot(store);
    // The live context first, so that it has dropped a withdrawn product before the page acts on the change.
    syncLiveContextProductSources(snapshot);
    push('onProductKnowledgeEvent', { kind, snapshot });
    return snapshot;
  };
}
