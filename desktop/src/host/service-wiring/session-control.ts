// Fills the ports of session control with the services that a start and a stop run through.
import { hostedTranslationOutputMode } from '../../membership/platform-route/contract.ts';
import { sessionRequestOf } from '../../membership/platform-route/quote.ts';
import { createProviderFailoverAuthorization } from '../../providers/access/provider-failover-authorization.ts';
import {
  publicProviderCatalog,
  supportsAudioOutput,
  supportsQwenIndependentTts,
} from '../../providers/catalog/provider-catalog.ts';
import type {
  MemoryPort,
  PlatformRoutePort,
  ProductPort,
  ProviderPort,
  SessionControlPorts,
} from '../../session-control/ports.ts';
import { steadyNow } from '../../shared/timers.ts';
import { appName, capabilityBoundary, osName } from '../about-application.ts';
import type { HostState } from '../host-state.ts';
import type { HostServices, SessionServices, WindowControls } from '../services.ts';
import { validateProxyBaseUrl } from '../settings/proxy-address.ts';
import { sanitizeSettings } from '../settings/settings-record.ts';
import { createFileDialogs } from '../windows/file-dialogs.ts';

/**
 * What exists before session control and the windows are built. Leaving those out lets the type
 * check refuse a port that reaches for a service not there yet.
 */
type EarlierServices = Omit<HostServices, keyof SessionServices | keyof WindowControls>;

/**
 * Joins the memory store with parts of four other services. The members named after the spread win
 * over any of the same name in the store.
 */
function memoryPort(services: EarlierServices): MemoryPort {
  // Three functions are picked by name, so whatever else the context memory offers stays out of
  // the port.
  const { activateContextMemory, stopContextMemory, syncLiveContextProductSources } = services.contextMemory;
  return {
    ...services.memoryStore,
    materialsBusy: services.materialRequests.materialsBusy,
    contextControlBusy: services.contextMemoryRequests.contextControlBusy,
    activateContextMemory,
    stopContextMemory,
    syncLiveContextProductSources,
    beginHistory: services.translationHistoryStore.begin,
    endHistory: services.translationHistoryStore.end,
  };
}

function productPort({ productImport, productKnowledgeStore, publishProductKnowledge }: EarlierServices): ProductPort {
  // Importing and clearing come from different services: the spread brings the import's members,
  // while clearing goes straight to the knowledge store.
  return { ...productImport, clearCurrentProduct: productKnowledgeStore.clearCurrentProduct, publishProductKnowledge };
}

function platformRoutePort(services: EarlierServices): PlatformRoutePort {
  const { membershipClient: client, platformSessions, directTransport, directGatewayConnection } = services;
  return {
    ...platformSessions,
    hostedTranslationOutputMode,
    // Asks the transport each time; a session counts as held as long as the transport has a public
    // view of one.
    holdsSession: () => directTransport.publicView() !== null,
    // Fetches a session and returns it with the actions that belong to it. Each action is tied to
    // this one session, so a caller cannot bind one and give back another. If the request fails,
    // the promise rejects and there is nothing to give back.
    async requestSession(confirmed) {
      const session = await client.startDirectSession(sessionRequestOf(confirmed));
      // `terms` is the session object itself and not a copy, so forgetToken also wipes the token
      // that a holder of the terms sees. bind passes the same object on and so has to come before
      // forgetToken. giveBack needs the id alone and works after either.
      return {
        terms: session,
        bind: () => directTransport.bind(session, directGatewayConnection),
        giveBack: () => client.giveBackDirectSession(session.session_id),
        forgetToken: () => void (session.token = ''),
      };
    },
  };
}

/**
 * The gateway's address is read once, when the port is built, whereas the connections and
 * credential states are asked for on each call.
 */
function providerPort(services: EarlierServices): ProviderPort {
  const { membershipClient, providerGateway, apiConnectionStore, credentialVault } = services;
  return {
    ...providerGateway,
    gatewayBaseUrl: services.directGatewayConnection.baseUrl,
    // Null means that nobody is signed in, which differs from a signed-in account with no saved
    // connections. The store is not read in the first case.
    savedConnections: () => (membershipClient.snapshot().authenticated ? apiConnectionStore.snapshot() : null),
    credentialStatus: credentialVault.status,
    // Turns the port's single object into the two separate arguments that the vault expects.
    connectionCredentialStatus: ({ id, protocolKind }) => credentialVault.connectionStatus(id, protocolKind),
    credentialStatuses: credentialVault.statuses,
    publicProviderCatalog,
    supportsAudioOutput,
    supportsQwenIndependentTts,
    createProviderFailoverAuthorization,
  };
}

/**
 * Called once the earlier services stand, since many members are taken from them directly and
 * would not follow a later replacement.
 */
export function sessionControlPorts(host: HostState, services: EarlierServices): SessionControlPorts {
  const { platform, runtime, runtimeStopCoordinator, log, push, timers } = host;
  // The settings port has no function that saves: session control can read the current record and
  // check values, but not change what is stored. Time comes from steadyNow, so setting the
  // computer's clock does not disturb it.
  return {
    runtime,
    runtimeStopCoordinator,
    settings: { current: services.settings.current, sanitizeSettings, validateProxyBaseUrl },
    membership: services.membershipClient,
    platformRoute: platformRoutePort(services),
    providers: providerPort(services),
    memory: memoryPort(services),
    products: productPort(services),
    business: services.businessAssistant,
    publicChat: services.publicChatService,
    blindTest: services.blindTest,
    metrics: services.sessionMetrics,
    logger: services.logger,
    installation: {
      appName,
      version: platform.lifecycle.version,
      packaged: platform.lifecycle.packaged,
      platform: osName,
      previousRunUnclean: services.previousRunUnclean,
      capabilityBoundary,
    },
    isSourceWitnessRun: services.sourceWitnessRuntimeTag !== null,
    desktop: {
      power: platform.power,
      files: createFileDialogs(host),
      // Passed as a function because the flag changes during the run; a plain value would stay as
      // it was when the ports were built.
      isQuitting: () => host.quitting,
      quit: () => platform.lifecycle.quit(),
    },
    log,
    push,
    timers,
    now: steadyNow,
  };
}
