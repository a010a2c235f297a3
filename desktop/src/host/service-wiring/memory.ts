// Opens the term memory with its live context and the translation materials, and joins them with the rest of the host.
import type { Network } from '../../base/network.ts';
import { createHistoryHandlers } from '../../memory/history/history-handlers.ts';
import { createContextMemory } from '../../memory/live-context/control/context-memory-control.ts';
import { createContextMemoryRequests } from '../../memory/live-context/control/context-memory-requests.ts';
import type { ContextMemoryPorts } from '../../memory/live-context/control/ports.ts';
import type { LiveContextOptions } from '../../memory/live-context/live-context-memory.ts';
import { preparedMaterials } from '../../memory/materials/material-merge.ts';
import { createMaterialRequests } from '../../memory/materials/material-requests.ts';
import { createMaterialTermImport } from '../../memory/materials/material-term-import.ts';
import { createMemoryHandlers } from '../../memory/terms/memory-handlers.ts';
import { createMemoryStore, type MemoryStore } from '../../memory/terms/memory-store.ts';
import type { LocalRecognition } from '../../product-knowledge/import/import-road.ts';
import { normalizeCredentials } from '../../providers/access/credentials.ts';
import type { HostState } from '../host-state.ts';
import type { HostServices, Memory, PersistentState } from '../services.ts';
import { MEMORY_FILE } from '../stored-files.ts';
import { createFileDialogs } from '../windows/file-dialogs.ts';
import { credentialChecks } from './providers.ts';

const RECORD = 'context-text';

const isRuntimeBusy = ({ services }: HostState) => services.sessionControl?.isRuntimeBusy() ?? false;

function initializeMemoryStore(host: HostState, liveContext: LiveContextOptions): MemoryStore {
  return createMemoryStore({
    filePath: host.appDataPath(MEMORY_FILE),
    onEvent: host.log,
    liveContext: { ...liveContext, timers: host.timers },
  });
}

/** The later services that these ports name are used only by a request or a session, when all of them exist. */
function contextMemoryPorts(host: HostState, { settings }: PersistentState, network: Network): ContextMemoryPorts {
  const { platform, services, accountScope, liveSessionId, timers, log } = host;
  return {
    buffer: () => services.memoryStore!,
    products: () => services.productKnowledgeStore!,
    connection: {
      read: () => services.credentialVault!.get(RECORD),
      normalize: (connection) => normalizeCredentials(RECORD, connection, credentialChecks),
      save: (connection) => services.credentialVault!.save(RECORD, connection),
      remove: () => services.credentialVault!.remove(RECORD),
    },
    optIn: settings.current,
    saveOptIn: (optIn) => void settings.saveSettings({ ...settings.current(), ...optIn }, true),
    accountScope,
    liveSessionId,
    isRuntimeBusy: () => isRuntimeBusy(host),
    async confirm({ verb, ...texts }) {
      const buttons = { buttons: ['取消', verb], defaultButton: 0, cancelButton: 0 };
      return (await platform.dialogs.ask({ ...texts, ...buttons, kind: 'question', over: host.mainWindow() })) === 1;
    },
    onStatus(status) {
      if (!host.quitting) host.push('onContextMemoryStatus', status);
    },
    appPath: platform.lifecycle.appPath,
    fetchFn: network.fetch,
    timers,
    log,
  };
}

function initializeMaterials(host: HostState, memberEpoch: () => number, recognition: LocalRecognition) {
  const { readDocument, documentExtensions, runtimeDir } = recognition;
  const ports = {
    getOwner: () => host.accountScope() && `${host.accountScope()}:${memberEpoch()}`,
    isRuntimeBusy: () => isRuntimeBusy(host),
  };
  const materials = createMaterialTermImport({ ...ports, readDocument });
  const dialogs = createFileDialogs(host);
  return {
    translationMaterials: materials,
    materialRequests: createMaterialRequests({ ...ports, materials, dialogs, documentExtensions, runtimeDir }),
  };
}

export function initializeMemory(
  host: HostState,
  state: PersistentState,
  network: Network,
  recognition: LocalRecognition,
): Memory {
  const ports = contextMemoryPorts(host, state, network);
  const contextMemory = createContextMemory(ports);
  return {
    contextMemory,
    contextMemoryRequests: createContextMemoryRequests(ports, contextMemory),
    memoryStore: initializeMemoryStore(host, contextMemory.bufferOptions),
    ...initializeMaterials(host, contextMemory.memberEpoch, recognition),
  };
}

export function memoryRequests(host: HostState, services: HostServices) {
  const ports = { dialogs: createFileDialogs(host), log: host.log };
  return {
    ...createMemoryHandlers({
      ...ports,
      store: services.memoryStore,
      layers: {
        products: services.productKnowledgeStore,
        materials: (targetLanguage) => preparedMaterials(services.translationMaterials, targetLanguage),
        liveCommercePhrasesEnabled: () => services.settings.current().liveCommercePhrases,
      },
      liveSession: host.runtime.snapshot,
    }),
    ...createHistoryHandlers({ ...ports, store: services.translationHistoryStore }),
    ...services.materialRequests.handlers,
    ...services.contextMemoryRequests.handlers,
  };
}
