// Passes to the membership's bridge handlers the host services that they need.
import { createAccountHandlers } from '../../membership/handlers/account.ts';
import { createConnectionHandlers } from '../../membership/handlers/connections.ts';
import { createPlatformHandlers } from '../../membership/handlers/platform.ts';
import type { MembershipServices } from '../../membership/handlers/services.ts';
import { validateRechargeUrl } from '../../providers/access/api-connection-store.ts';
import { DEFAULT_PROVIDER_CONFIGS } from '../../shared/providers/provider-configs.ts';
import type { EndpointDecision } from '../endpoint-consent/endpoint-consent-wiring.ts';
import type { HostState } from '../host-state.ts';
import { apiConnectionSnapshot } from '../service-wiring/providers.ts';
import type { HostServices } from '../services.ts';
import { fitSettingsToAccount } from '../settings/account-settings.ts';

export function membershipRequests(host: HostState, services: HostServices) {
  const { settings, endpointConsents } = services;
  // The handlers are built once and serve many requests, so they get functions where a value can
  // change. `settings` is the function `settings.current`, not its result: a handler that calls it
  // sees what was saved a moment ago, while a copy taken here would go stale.
  const needs: MembershipServices<EndpointDecision> = {
    client: services.membershipClient,
    platformSessions: services.platformSessions,
    vault: services.credentialVault,
    connectionStore: services.apiConnectionStore,
    gateway: services.providerGateway,
    publicChat: services.publicChatService,
    defaultProviderConfigs: DEFAULT_PROVIDER_CONFIGS,
    // Wrapped because the shared function wants all the services, which the handlers are not
    // given. The snapshot is built at each call.
    apiConnectionSnapshot: () => apiConnectionSnapshot(services),
    prepareApiConnectionForSave: endpointConsents.prepareApiConnectionForSave,
    replaceApiConnectionConsents: endpointConsents.replaceApiConnectionConsents,
    validateRechargeUrl,
    settings: settings.current,
    saveSettings: settings.saveSettings,
    // Spreads the services at the time of the call and adds the host's log, which is no part of
    // them.
    fitSettingsToAccount: () => fitSettingsToAccount({ ...services, log: host.log }),
    isLive: host.isLive,
    dialogs: host.platform.dialogs,
    mainWindow: host.mainWindow,
    log: host.log,
  };
  // The three groups share one `needs` object. Should two of them define the same member, the
  // later spread wins without a word.
  return { ...createAccountHandlers(needs), ...createConnectionHandlers(needs), ...createPlatformHandlers(needs) };
}
