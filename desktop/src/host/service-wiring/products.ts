// Joins the product store and its import to the log, the dialogs, the live context and the main window.
import { createProductImportHandlers } from '../../product-knowledge/import/handlers.ts';
import { createImportRoad, type LocalRecognition } from '../../product-knowledge/import/import-road.ts';
import { createLocalRecognition } from '../../product-knowledge/import/local-recognition.ts';
import { createProductMaintenanceHandlers } from '../../product-knowledge/maintenance/handlers.ts';
import { createProductPublisher } from '../../product-knowledge/maintenance/publishing.ts';
import { createProductKnowledgeStore } from '../../product-knowledge/store/product-knowledge.ts';
import { PRODUCT_SCHEMA_UNKNOWN } from '../../product-knowledge/store/tables/database.ts';
import { errorCode, errorMessage } from '../../shared/errors.ts';
import type { DamageCode } from '../../shared/host/storage-messages.ts';
import type { HostState } from '../host-state.ts';
import type { Products } from '../services.ts';
import { PRODUCTS_FILE, reportDamage } from '../stored-files.ts';
import { createFileDialogs } from '../windows/file-dialogs.ts';

/** By then the platform has asked for the main window, which the reading would otherwise delay. */
const WINDOW_REQUESTED_MS = 20;

const hostPorts = (host: HostState) => ({
  runtimeActive: host.isLive,
  dialogs: createFileDialogs(host),
  log: host.log,
});

export function initializeLocalRecognition(host: HostState): LocalRecognition {
  return createLocalRecognition({
    folders: host.platform.lifecycle,
    manifest: host.localAiManifest,
    env: host.process.env,
    timers: host.timers,
    sendProgress: (event) => host.push('onProductImportProgress', event),
  });
}

const DAMAGE_EVENTS: Readonly<Record<string, DamageCode>> = {
  'product_knowledge.database_rebuilt': 'products-damaged',
  'product_knowledge.row_unreadable': 'product-unreadable',
};

/** A sale needs no products. While their database cannot be opened, an empty one in memory takes its place. */
function openProductStore(host: HostState) {
  function open(databasePath: string) {
    return createProductKnowledgeStore({
      databasePath,
      onEvent({ eventName, ...detail }) {
        host.log(eventName, detail);
        const damage = DAMAGE_EVENTS[eventName];
        if (damage) reportDamage(host, damage);
      },
    });
  }
  try {
    return open(host.appDataPath(PRODUCTS_FILE));
  } catch (error) {
    host.log('product_knowledge.database_unavailable', { message: errorMessage(error) });
    reportDamage(host, errorCode(error) === PRODUCT_SCHEMA_UNKNOWN ? 'files-newer' : 'files-locked');
    return open(':memory:');
  }
}

export function initializeProductKnowledgeStore(host: HostState, recognition: LocalRecognition): Products {
  const { services, push } = host;
  const store = openProductStore(host);
  const publishProductKnowledge = createProductPublisher({
    store,
    syncLiveContextProductSources: (snapshot) => services.contextMemory?.syncLiveContextProductSources(snapshot),
    push,
  });
  const productImport = createImportRoad({
    ...hostPorts(host),
    store,
    publishProductKnowledge,
    recognition,
  });
  return { productKnowledgeStore: store, publishProductKnowledge, productImport };
}

/**
 * The store keeps what it has read, so the start-up record need not wait for it. In Electron the windows share this
 * thread: only the page's own process goes on meanwhile.
 */
export function readProductsWhileWindowOpens({ timers }: HostState, { productKnowledgeStore }: Products): void {
  timers.setTimer(() => {
    try {
      productKnowledgeStore.listEntries();
    } catch {
      // The start-up record meets the same failure, and reports it.
    }
  }, WINDOW_REQUESTED_MS);
}

export function productRequests(
  host: HostState,
  { productKnowledgeStore: store, publishProductKnowledge, productImport }: Products,
) {
  const ports = hostPorts(host);
  return {
    ...createProductMaintenanceHandlers({ ...ports, store, publishProductKnowledge }),
    ...createProductImportHandlers({ ...ports, road: productImport }),
  };
}
