// Stands in for the public chat, which is not built yet: it never connects, and only validates its settings.
import { validatePublicChatConfiguration } from '../../public-chat/public-chat-settings.ts';
import { createPublicChatTranslationGuard } from '../../public-chat/rules/translation-guard.ts';
import type { CredentialStatus } from '../../shared/providers/provider-types.ts';
import type { PublicChatEvent } from '../../shared/public-chat/public-chat-events.ts';
import type { PublicChatSettings } from '../../shared/public-chat/public-chat-settings.ts';
import { PUBLIC_CHAT_COUNTERS, type PublicChatStatus } from '../../shared/public-chat/public-chat-status.ts';
import { recordOf } from '../../shared/values.ts';
import { unbuilt } from './requests.ts';

export interface PublicChatOptions {
  /**
   * Called anew for each `configuration` and `snapshot`, so changed settings show in the next
   * answer.
   */
  readonly getSettings: () => PublicChatSettings;
  readonly getCredentialStatus: () => Promise<CredentialStatus>;
  readonly onEvent: (event: PublicChatEvent) => void;
}

export function createVodIveziPublicChatService({ getSettings, getCredentialStatus }: PublicChatOptions) {
  return Object.freeze({
    // `getSettings` is called before the wait for the credential status, so settings replaced
    // during that wait do not count in this answer.
    configuration: async () => validatePublicChatConfiguration(getSettings(), await getCredentialStatus()),
    // Only `enabled`, `channelConfigured` and the translation usage depend on the settings. With a
    // channel of 'abc', `channelConfigured` is true while `connectionState` stays 'stopped'. Each
    // snapshot makes a new guard, and nothing is translated through it before its usage is read.
    snapshot: (): PublicChatStatus => ({
      enabled: getSettings().enabled,
      running: false,
      paused: false,
      provider: 'vodivezi',
      channelConfigured: getSettings().channel !== '',
      connectionState: 'stopped',
      ...recordOf(PUBLIC_CHAT_COUNTERS, () => 0),
      actualProviderConnection: false,
      lastConnectedAt: '',
      lastMessageAt: '',
      lastSentAt: '',
      lastError: '',
      storedMessageCount: 0,
      preparedPreviewCount: 0,
      translationUsage: createPublicChatTranslationGuard({ settings: getSettings() }).snapshot(),
    }),
    // There is no preflight or connection to end, so this and `stop` may be called at any time and
    // repeatedly.
    cancelPreflight() {},
    stop(_reason: string) {},
  });
}

export const publicChatLanguageCatalog = () => [];

/**
 * These throw instead of asking the service above: even `getPublicChatStatus` does not return its
 * snapshot.
 */
export const unbuiltPublicChatRequests = unbuilt(
  'getPublicChatConfiguration',
  'getPublicChatStatus',
  'probePublicChat',
  'setPublicChatPaused',
  'preparePublicChatReply',
  'sendPreparedPublicChatReply',
);
