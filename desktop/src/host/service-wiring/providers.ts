// Creates everything needed to reach the speech providers: keys, saved connections, platform transports and the
// gateway.
import type { Log } from '../../base/log.ts';
import type { Network } from '../../base/network.ts';
import { createDirectTransport } from '../../membership/platform-route/direct-transport.ts';
import { createHostedTransport } from '../../membership/platform-route/hosted-transport.ts';
import { createPlatformSessions } from '../../membership/platform-route/platform-sessions.ts';
import { createTranslationHistoryStore } from '../../memory/history/translation-history-store.ts';
import { normalizeLiveContextTextConfig } from '../../memory/live-context/live-context-text-config.ts';
import { createApiConnectionStore } from '../../providers/access/api-connection-store.ts';
import { createCredentialVault } from '../../providers/access/credential-vault.ts';
import { createProviderGateway } from '../../providers/gateway/provider-gateway.ts';
import { createQwenRelay } from '../../providers/gateway/relays/qwen-relay.ts';
import { validateVodIveziCredentials } from '../../public-chat/relay/vodivezi-credentials.ts';
import type { JsonRecovery } from '../../shared/host/json-recovery.ts';
import type { DamageCode } from '../../shared/host/storage-messages.ts';
import type { HostedEvent } from '../../shared/membership/membership-platform-types.ts';
import type { ApiConnectionSnapshot } from '../../shared/providers/provider-types.ts';
import type { HostState } from '../host-state.ts';
import { createProviderGatewayRuntimeOptions } from '../logging/provider-gateway-metrics-bridge.ts';
import type { Logging, MembershipRuntime, PersistentState, ProviderRuntime, Stores } from '../services.ts';
import { HISTORY_FOLDER, reportDamage, reportLastingDamage, VAULT_FILE } from '../stored-files.ts';
import { membershipAddress } from './membership.ts';

type EarlierServices = Logging & PersistentState & Stores & MembershipRuntime;

/** The code may come from the service, so it is logged only if it has the format of a code. */
export function logHostedEvent(log: Log, { code, state }: Record<'code' | 'state', string>): void {
  log('hosted.session_event', {
    code: /^[A-Z][A-Z_]{0,63}$/.test(code) ? code : null,
    state: /^[A-Z][A-Z_]{0,31}$/.test(state) ? state : null,
  });
}

function createPlatformRoute(
  host: HostState,
  { membershipClient: client, settings }: EarlierServices,
  { dial }: Network,
) {
  const { log, push } = host;
  function forward(event: HostedEvent): void {
    logHostedEvent(log, event);
    push('onHostedEvent', event);
  }
  const directTransport = createDirectTransport({
    getAccount: client.accountScope,
    credential: client.getDirectCredential,
    heartbeat: client.heartbeatDirectSession,
    stop: client.stopDirectSession,
    onTerminal: forward,
    onProgress: forward,
    onWallet: (status) => push('onDirectWallet', status),
    logger: log,
    createQwenRelay,
    dial,
  });
  const platformSessions = createPlatformSessions({
    client,
    directTransport,
    hostedTransport: createHostedTransport(),
    settings: settings.current,
    dialogs: host.platform.dialogs,
    mainWindow: host.mainWindow,
    onSettled: forward,
    log,
    timers: host.timers,
  });
  return { directTransport, platformSessions };
}

export const credentialChecks = { validateVodIveziCredentials, normalizeLiveContextTextConfig };

const CONNECTION_WARNINGS: Partial<Record<JsonRecovery['kind'], DamageCode>> = {
  'backup-restored': 'api-connections-restored',
  newer: 'files-newer',
};

function createAccountStores(host: HostState) {
  const { accountScope: getScope, appDataPath } = host;
  const codec = host.platform.protectedStrings;
  return {
    translationHistoryStore: createTranslationHistoryStore({
      directory: appDataPath(HISTORY_FOLDER),
      codec,
      // Another membership service may give the same account id to somebody else.
      getScope: () => getScope() && `${membershipAddress(host)}:${getScope()}`,
      onUnreadableRecords: (ids) => reportLastingDamage(host, 'history-damaged', ids),
    }),
    credentialVault: createCredentialVault({
      filePath: appDataPath(VAULT_FILE),
      onUnreadableKey: (savedKey, provider) =>
        reportLastingDamage(host, provider === 'vodivezi' ? 'chat-login-unreadable' : 'keys-unreadable', [savedKey]),
      onHeldFile: () => reportDamage(host, 'files-locked'),
      codec,
      getScope,
      ...credentialChecks,
    }),
    apiConnectionStore: createApiConnectionStore({
      filePath: appDataPath('api-connections.json'),
      getScope,
      onRecovered: ({ kind }) => reportDamage(host, CONNECTION_WARNINGS[kind] ?? 'api-connections-damaged'),
    }),
  };
}

/** The gateway listens when this resolves. */
export async function initializeDirectRuntime(
  host: HostState,
  earlier: EarlierServices,
  network: Network,
): Promise<ProviderRuntime> {
  const { settings, logger, endpointConsents } = earlier;
  const stores = createAccountStores(host);
  const route = createPlatformRoute(host, earlier, network);
  const providerGateway = createProviderGateway({
    ...createProviderGatewayRuntimeOptions({
      getSettings: settings.current,
      getCredentials: stores.credentialVault.get,
      getApiConnection: stores.apiConnectionStore.get,
      getConnectionCredentials: stores.credentialVault.getConnection,
      isEndpointConsentGranted: endpointConsents.isEndpointConsentGranted,
      providerGatewayMetricsBridge: logger.providerGatewayMetricsBridge,
    }),
    dial: network.dial,
    hostedUpgrade: route.platformSessions.upgrade,
  });
  const directGatewayConnection = await providerGateway.start();
  return { ...stores, ...route, providerGateway, directGatewayConnection };
}

const NO_CONNECTIONS = {
  connections: [],
  selection: { unifiedConnectionId: null, translationConnectionId: null, voiceConnectionId: null },
  resolved: { translationConnectionId: null, voiceConnectionId: null },
} as const;

/** The member's saved connections, each with the state of its key and its readiness; none while signed out. */
export async function apiConnectionSnapshot(
  services: MembershipRuntime & ProviderRuntime,
): Promise<ApiConnectionSnapshot> {
  const { membershipClient, apiConnectionStore: store, credentialVault, providerGateway } = services;
  const saved = membershipClient.snapshot().authenticated ? store.snapshot() : NO_CONNECTIONS;
  const views = saved.connections.map(async (connection) => {
    const [credentialStatus, directStatus] = await Promise.all([
      credentialVault.connectionStatus(connection.id, connection.protocolKind),
      providerGateway.connectionStatus(connection.id),
    ]);
    return { ...connection, credentialStatus, directStatus };
  });
  return { ...saved, connections: await Promise.all(views), protocolCatalog: store.protocolCatalog };
}
