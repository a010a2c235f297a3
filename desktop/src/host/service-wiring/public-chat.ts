// Creates the public chat. Its events all go to the main window, and the viewers' comments to the assistant too.
import type { Network } from '../../base/network.ts';
import type { BusinessAssistant } from '../../business/assistant/business-assistant.ts';
import { socketClassOf } from '../../public-chat/relay/socket-class.ts';
import { createVodIveziPublicChatService } from '../../public-chat/service/vodivezi-public-chat.ts';
import { createQwenPublicChatTranslator } from '../../public-chat/translation/public-chat-translation.ts';
import { createPublicChatTranslationConnectionResolver } from '../../public-chat/translation/translation-connection.ts';
import { errorMessage } from '../../shared/errors.ts';
import type { PublicChatEvent } from '../../shared/public-chat/public-chat-events.ts';
import type { HostState } from '../host-state.ts';
import type { MembershipRuntime, PersistentState, ProviderRuntime, PublicChat, Stores } from '../services.ts';
import { businessAnalysis } from './business.ts';

/**
 * The window hears of the event last, after any push or log entry that the assistant caused. What
 * the assistant throws ends as a log entry, so a comment it cannot use still reaches the window as
 * chat.
 */
export function reactToPublicChat(
  { log, push }: Pick<HostState, 'log' | 'push'>,
  assistant: Pick<BusinessAssistant, 'ingestComment'>,
  event: PublicChatEvent,
): void {
  // The seller's own lines would otherwise count as questions from viewers. Other kinds, such as
  // 'status', pass straight to the window.
  if (event.kind === 'chat' && !event.detail.ofSeller) {
    const { id, text, categoryId, categoryLabel } = event.detail;
    try {
      // The label, where there is one, is what gets counted: 'how much' labelled 价格 joins the
      // other 价格 questions whatever its wording. Because of `||` an empty label falls back to the
      // text too, as a missing one does for 'hello'.
      const comment = { sourceMessageId: id, text, category: categoryId, question: categoryLabel || text };
      const result = assistant.ingestComment(comment);
      // A comment that is not accepted, such as one whose id was ingested before, is no error: it
      // causes neither this push nor a log entry.
      if (result.accepted)
        push('onBusinessAssistantEvent', { kind: 'comment-ingested', highFrequency: result.isHighFrequency });
    } catch (error) {
      log('business_assistant.comment_rejected', { reason: errorMessage(error) });
    }
  }
  push('onPublicChatEvent', event);
}

export function initializePublicChat(
  host: HostState,
  services: PersistentState & Stores & MembershipRuntime & ProviderRuntime,
  { dial, fetch }: Network,
): PublicChat {
  const { accountScope: getScope, log: logger, timers } = host;
  const { settings, credentialVault: vault, membershipClient } = services;
  // The scope, connections, keys and settings are passed as functions, here and to the service
  // below, so a change made while the chat exists is seen at the next call without building
  // anything anew.
  const getTranslationConnection = createPublicChatTranslationConnectionResolver({
    getScope,
    getApiConnections: services.apiConnectionStore.snapshot,
    getConnectionCredentials: vault.getConnection,
    getCredentials: () => vault.get('qwen'),
    getConfig: () => settings.current().providerConfigs.qwen,
  });
  const publicChatService = createVodIveziPublicChatService({
    // Must not be called while the service is still being created: it uses publicChatService, the
    // constant that this same statement assigns.
    async requireConsent() {
      // There is no catch, so a refused consent still rejects for the caller. The network note is
      // made in both cases, and any reachability other than a plain false counts as reachable.
      try {
        await membershipClient.compliance.assertConsent('vodivezi_channel');
      } finally {
        // No heartbeat tells of an outage between two of them, and a few such would use up the relay's tries for good.
        publicChatService.noteNetwork(membershipClient.snapshot().serverReachable !== false);
      }
    },
    getScope,
    getSettings: () => settings.current().publicChat,
    getTargetLanguage: () => settings.current().targetLanguage,
    getCredentials: () => vault.get('vodivezi'),
    getCredentialStatus: () => vault.status('vodivezi'),
    // Finds the status by trying to resolve a connection. Any rejection, whatever its cause, reads
    // as not configured, so this promise does not reject.
    getTranslationCredentialStatus: () =>
      getTranslationConnection().then(
        () => ({ configured: true }),
        () => ({ configured: false }),
      ),
    translator: createQwenPublicChatTranslator({ fetch, timers, logger, getTranslationConnection }),
    reviewReply: businessAnalysis(host, services).buildBusinessTranslationAnalysis,
    logger,
    // The seller reads the time on the computer, and the chat's own clock does not follow when that is set.
    onEvent: (event) => reactToPublicChat(host, services.businessAssistant, { ...event, at: new Date().toISOString() }),
    timers,
    WebSocketImpl: socketClassOf(dial),
    fetch,
  });
  return { publicChatService };
}
