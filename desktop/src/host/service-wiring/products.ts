// Joins the product store and its import to the log, the dialogs, the live context and the main window.
import { setAside } from '../../base/set-aside.ts';
import { isDatabaseDamaged } from '../../base/sqlite.ts';
import { createProductImportHandlers } from '../../product-knowledge/import/handlers.ts';
import { createImportRoad, type LocalRecognition } from '../../product-knowledge/import/import-road.ts';
import { createLocalRecognition } from '../../product-knowledge/import/local-recognition.ts';
import { createProductMaintenanceHandlers } from '../../product-knowledge/maintenance/handlers.ts';
import { createProductPublisher } from '../../product-knowledge/maintenance/publishing.ts';
import { createProductKnowledgeStore } from '../../product-knowledge/store/product-knowledge.ts';
import { reportDamage } from '../damaged-files.ts';
import type { HostState } from '../host-state.ts';
import type { Products } from '../services.ts';
import { createFileDialogs } from '../windows/file-dialogs.ts';

/** By then the platform has asked for the main window, which the reading would otherwise delay. */
const WINDOW_REQUESTED_MS = 20;

const hostPorts = (host: HostState) => ({
  runtimeActive: () => host.liveSessionId() !== null,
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

/** A sale needs no products, so a damaged database makes way for an empty one. Any other failure moves no file. */
function openProductStore(host: HostState) {
  const databasePath = host.appDataPath('product-knowledge-v1.sqlite');
  const open = () =>
    createProductKnowledgeStore({ databasePath, onEvent: ({ eventName, ...detail }) => host.log(eventName, detail) });
  try {
    return open();
  } catch (error) {
    if (!isDatabaseDamaged(error)) throw error;
  }
  setAside(databasePath);
  reportDamage(host, 'products-damaged');
  return open();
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

/** The store keeps what it has read, so the start-up record need not wait for it. The host is idle at this time. */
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
