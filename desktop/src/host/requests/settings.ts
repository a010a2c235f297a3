// The bridge handlers for the settings, the presenter profiles and the consent to a custom endpoint.
import type { BridgeHandlers } from '../../shared/bridge/bridge-sides.ts';
import type { HostState } from '../host-state.ts';
import type { HostServices } from '../services.ts';
import { createPresenterProfileRequests } from '../settings/presenter-profile-requests.ts';
import { createSettingsSaveRequest } from '../settings/settings-save-request.ts';

/**
 * Takes the functions off the host, so they are called without it as their `this`.
 */
export function settingsRequests({ accountScope, isLive, log }: HostState, services: HostServices) {
  const { settings, membershipClient, presenterProfileStore: store, endpointConsents } = services;
  return {
    ...createPresenterProfileRequests({ store, saveSettings: settings.saveSettings, log }),
    requestAdvancedEndpointConsent: endpointConsents.requestAdvancedEndpointConsent,
    saveSettings: createSettingsSaveRequest({
      settings,
      getScope: accountScope,
      isLive,
      // Asks for the consent when a save needs it, not when the handlers are built, so a consent
      // given or withdrawn in between counts. The test of the public chat expects a refusal
      // without it.
      requireChatConsent: () => membershipClient.compliance.assertConsent('vodivezi_channel'),
    }),
  } satisfies Partial<BridgeHandlers>;
}
