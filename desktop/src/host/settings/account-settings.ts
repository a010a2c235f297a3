// The settings belong to the installation, but the public chat and a custom endpoint rest on one account's consent.
// Left on for the next member, either would block every save and start, and no screen of that member could turn it off.
// The chat comes back with its member: two who share a computer sign in every day.
import type { Log } from '../../base/log.ts';
import type { CredentialVault } from '../../providers/access/credential-vault.ts';
import { errorMessage } from '../../shared/errors.ts';
import type { Settings } from '../../shared/host/settings.ts';
import { ENDPOINT_KEYS } from '../../shared/providers/provider-endpoints.ts';
import { PROVIDERS } from '../../shared/providers/provider-types.ts';
import type { EndpointConsents } from '../endpoint-consent/endpoint-consent-wiring.ts';
import { sanitizeSettings } from './settings-record.ts';
import type { SettingsService } from './settings-service.ts';

interface Ports {
  readonly settings: Pick<SettingsService, 'current' | 'saveSettings'>;
  readonly endpointConsents: Pick<EndpointConsents, 'applyTrustedProviderEndpointConsents'>;
  readonly credentialVault: Pick<CredentialVault, 'status'>;
  readonly log: Log;
}

function consentedChoices({ publicChat, providerConfigs }: Settings): string {
  const keys = Object.values(ENDPOINT_KEYS);
  const addresses = PROVIDERS.map((provider) => keys.map(({ urlKey }) => providerConfigs[provider][urlKey]));
  return JSON.stringify([publicChat.enabled, addresses]);
}

/** For the moment after a sign-in. Saves only if something has to change. */
export async function fitSettingsToAccount({ settings, endpointConsents, credentialVault, log }: Ports): Promise<void> {
  try {
    // A chat login is saved only with the consent, and is removed with it.
    const hasChatLogin = (await credentialVault.status('vodivezi')).configured;
    const current = settings.current();
    const isWanted = current.publicChat.enabled || current.publicChatSuspended;
    const chat = {
      publicChat: { ...current.publicChat, enabled: isWanted && hasChatLogin },
      publicChatSuspended: isWanted && !hasChatLogin,
    };
    const fitting = sanitizeSettings(endpointConsents.applyTrustedProviderEndpointConsents({ ...current, ...chat }));
    if (consentedChoices(fitting) !== consentedChoices(current)) settings.saveSettings(fitting);
  } catch (error) {
    // The member is signed in all the same.
    log('settings.account_change_failed', { message: errorMessage(error) });
  }
}
