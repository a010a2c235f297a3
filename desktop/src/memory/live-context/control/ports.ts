// What the context memory's control needs of the rest of the host.
import type { Log } from '../../../base/log.ts';
import type { Fetch } from '../../../base/network.ts';
import type { Settings } from '../../../shared/host/settings.ts';
import type { ContextMemoryStatusRecord } from '../../../shared/memory/context-memory.ts';
import type { CurrentProductContext } from '../../../shared/product-knowledge/product-context.ts';
import type { ProductKnowledgeEntry } from '../../../shared/product-knowledge/product-entry.ts';
import type { Credentials } from '../../../shared/providers/provider-types.ts';
import type { Timers } from '../../../shared/timers.ts';
import type { LiveContextMemory } from '../live-context-memory.ts';

/** The memory store carries the buffer under these names. */
export interface BufferPort {
  readonly setLiveContextEnabled: LiveContextMemory['setEnabled'];
  readonly getLiveContextStatus: LiveContextMemory['getStatus'];
  readonly syncLiveContextProducts: LiveContextMemory['syncProducts'];
  readonly setLiveContextProduct: LiveContextMemory['setCurrentProduct'];
  readonly ingestLiveContextProduct: LiveContextMemory['ingest'];
}

export interface ProductsPort {
  listEntries(): readonly ProductKnowledgeEntry[];
  getCurrentContext(): CurrentProductContext;
}

/** The vault's record "context-text" of the signed-in account. */
export interface ConnectionPort {
  read(): Promise<Credentials | null>;
  /** Throws for what `save` would refuse. */
  normalize(connection: unknown): Credentials;
  save(connection: Credentials): Promise<unknown>;
  remove(): Promise<unknown>;
}

export type OptIn = Pick<Settings, 'contextMemoryEnabled' | 'contextMemoryOwnerHash'>;

export interface ContextQuestion {
  readonly title: string;
  readonly message: string;
  readonly detail: string;
  /** The button beside "取消". */
  readonly verb: string;
}

export interface ContextMemoryPorts {
  /** These two are created after the control, so they are asked for at each use. */
  readonly buffer: () => BufferPort;
  readonly products: () => ProductsPort;
  readonly connection: ConnectionPort;
  readonly optIn: () => OptIn;
  readonly saveOptIn: (optIn: OptIn) => void;
  /** Empty while signed out. */
  readonly accountScope: () => string;
  readonly liveSessionId: () => string | null;
  /** A session is open or starting, or a standby is about to take over. */
  readonly isRuntimeBusy: () => boolean;
  readonly confirm: (question: ContextQuestion) => Promise<boolean>;
  readonly onStatus: (status: ContextMemoryStatusRecord) => void;
  readonly appPath: string;
  readonly fetchFn: Fetch;
  readonly timers: Timers;
  readonly log: Log;
}
