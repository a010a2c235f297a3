// The bridge's members for the settings, the presenter profiles and the consent to a custom endpoint.
import type { BridgeHandlers } from '../../shared/bridge-sides.ts';
import { asRecord } from '../../shared/values.ts';
import type { HostState } from '../host-state.ts';
import { createPresenterProfileRequests } from '../presenter-profile-requests.ts';
import type { HostServices } from '../services.ts';

export function settingsRequests({ accountScope, runtime, log }: HostState, services: HostServices) {
  const { settings, membershipClient, presenterProfileStore: store, endpointConsents } = services;

  async function requireLiveChatConsent(): Promise<void> {
    const account = accountScope();
    await membershipClient.compliance.assertConsent('vodivezi_channel');
    if (!account || account !== accountScope() || runtime.snapshot())
      throw new Error('账号或同传状态已变化，请重新操作。');
  }

  return {
    ...createPresenterProfileRequests({ store, saveSettings: settings.saveSettings, log }),
    requestAdvancedEndpointConsent: endpointConsents.requestAdvancedEndpointConsent,

    async saveSettings(request) {
      // Any true value switches the chat on, so any true value needs the consent.
      const wantsChat = asRecord(asRecord(request).publicChat).enabled;
      if (wantsChat && !settings.current().publicChat.enabled) await requireLiveChatConsent();
      return settings.saveSettings(request);
    },
  } satisfies Partial<BridgeHandlers>;
}
