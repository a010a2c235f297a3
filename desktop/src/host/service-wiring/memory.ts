// Opens the term memory, and joins it with the other sources of a session's term list.
import type { LiveContextOptions } from '../../memory/live-context/live-context-memory.ts';
import { createMemoryHandlers } from '../../memory/terms/memory-handlers.ts';
import { createMemoryStore, type MemoryStore } from '../../memory/terms/memory-store.ts';
import type { HostState } from '../host-state.ts';
import type { HostServices } from '../services.ts';
import { noPreparedMaterials } from '../unbuilt/materials.ts';
import { createFileDialogs } from '../windows/file-dialogs.ts';

export function initializeMemoryStore(host: HostState, liveContext: LiveContextOptions = {}): MemoryStore {
  return createMemoryStore({
    filePath: host.appDataPath('memory-v1.sqlite'),
    onEvent: host.log,
    liveContext: { ...liveContext, timers: host.timers },
  });
}

export function memoryRequests(host: HostState, services: HostServices) {
  return createMemoryHandlers({
    store: services.memoryStore,
    layers: {
      products: services.productKnowledgeStore,
      materials: noPreparedMaterials,
      liveCommercePhrasesEnabled: () => services.settings.current().liveCommercePhrases,
    },
    liveSession: host.runtime.snapshot,
    dialogs: createFileDialogs(host),
    log: host.log,
  });
}
