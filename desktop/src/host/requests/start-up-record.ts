// Builds the start-up record for each request. It is not an atomic snapshot: later events bring the page up to date.
import { productKnowledgeSnapshot } from '../../product-knowledge/maintenance/publishing.ts';
import { publicProviderCatalog } from '../../providers/catalog/provider-catalog.ts';
import { QWEN38_VOICES } from '../../providers/catalog/qwen38-voices.ts';
import { publicChatLanguageCatalog } from '../../public-chat/translation/languages.ts';
import type { TestModes } from '../../qa/modes/test-modes.ts';
import type { BootstrapReply } from '../../shared/bridge/bootstrap.ts';
import { appName, capabilityBoundary, osName, productMode } from '../about-application.ts';
import type { HostState } from '../host-state.ts';
import { businessStartUpFields } from '../service-wiring/business.ts';
import { apiConnectionSnapshot } from '../service-wiring/providers.ts';
import type { HostServices } from '../services.ts';
import { publicStyleCatalog } from '../settings/style-policy.ts';

/**
 * Works in two stages. What has to be awaited is fetched first, one after the other; the rest is
 * then read in one go without a pause. A failure in the first stage rejects the whole record,
 * except for the first attempt at the credential statuses.
 */
export async function getBootstrap(
  { platform, launch }: HostState,
  services: HostServices,
  modes: TestModes,
): Promise<BootstrapReply> {
  // Taken off the vault so that the same function can serve as the second attempt. If that fails
  // too, the start-up record fails with it.
  const { statuses } = services.credentialVault;
  // It fails when the account changes meanwhile. A start soon learns that the sign-in has ended, and must go on without it.
  const credentialStatuses = await statuses().catch(statuses);
  // Each of these waits gives the account, the settings or the session time to change. The values
  // fetched here can therefore be older than those read further down.
  const directStatuses = await services.providerGateway.statuses();
  const publicChatConfiguration = await services.publicChatService.configuration();
  const apiConnections = await apiConnectionSnapshot(services);
  const contextMemory = await services.contextMemory.contextMemoryConfiguration();
  // Read after the last wait, so that it matches the membership and the other snapshots below. If
  // the member signs out while the credentials are being read, the record already shows
  // `authenticated` as false. Read before the waits, the settings could still be those of the
  // member who has left.
  const settings = services.settings.current();
  return {
    appName,
    supportModeAllowed: launch.supportModeAllowed,
    productMode,
    styleCatalog: publicStyleCatalog(),
    publicChatLanguages: publicChatLanguageCatalog(),
    nativeVoices: QWEN38_VOICES,
    version: platform.lifecycle.version,
    platform: osName,
    settings,
    settingsRecovery: services.settings.recovery(),
    previousRunUnclean: services.previousRunUnclean,
    logPath: services.logger.file,
    loggingHealth: services.logger.health(),
    packaged: platform.lifecycle.packaged,
    providerCatalog: publicProviderCatalog(),
    membership: services.membershipClient.snapshot(),
    apiConnections,
    credentialStatuses,
    directStatuses,
    directGateway: services.directGatewayConnection,
    memory: services.memoryStore.getSnapshot(),
    contextMemory,
    presenterProfiles: services.presenterProfileStore.snapshot(),
    productKnowledge: productKnowledgeSnapshot(services.productKnowledgeStore),
    ...businessStartUpFields(services),
    publicChatConfiguration,
    publicChatStatus: services.publicChatService.snapshot(),
    liveAcceptance: services.liveAcceptanceStore.summarize({ tiktokAccountAvailable: false }),
    capabilityBoundary,
    ...modes.startUpFields,
    // Last, because reading the stores can add to them.
    operationalWarnings: services.operationalWarnings.list(),
  };
}
