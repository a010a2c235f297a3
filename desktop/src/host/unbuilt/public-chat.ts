// Stands in for the public chat, which is not built yet: it never connects, and only validates its settings.
import { validatePublicChatConfiguration } from '../../public-chat/public-chat-settings.ts';
import type { CredentialStatus } from '../../shared/providers/provider-types.ts';
import type { PublicChatSettings } from '../../shared/public-chat/public-chat-settings.ts';
import { unbuilt } from './requests.ts';

export interface PublicChatEvent {
  readonly kind: string;
  readonly detail: {
    readonly id?: string;
    readonly text?: string;
    readonly categoryId?: string;
    readonly categoryLabel?: string;
  };
}

export interface PublicChatOptions {
  readonly getSettings: () => PublicChatSettings;
  readonly getCredentialStatus: () => Promise<CredentialStatus>;
  readonly onEvent: (event: PublicChatEvent) => void;
}

export function createVodIveziPublicChatService({ getSettings, getCredentialStatus }: PublicChatOptions) {
  return Object.freeze({
    configuration: async () => validatePublicChatConfiguration(getSettings(), await getCredentialStatus()),
    snapshot: () => null,
    cancelPreflight() {},
    stop(_reason: string) {},
  });
}

export const publicChatLanguageCatalog = () => [];

export const unbuiltPublicChatRequests = unbuilt(
  'getPublicChatConfiguration',
  'getPublicChatStatus',
  'probePublicChat',
  'setPublicChatPaused',
  'preparePublicChatReply',
  'sendPreparedPublicChatReply',
);
