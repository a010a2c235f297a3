// Where the public chat's events go: every one to the main window, and the viewers' comments to the assistant too.
import { errorMessage } from '../../shared/errors.ts';
import type { HostState } from '../host-state.ts';
import type { BusinessAssistant } from '../unbuilt/business.ts';
import type { PublicChatEvent } from '../unbuilt/public-chat.ts';

export function reactToPublicChat(
  { log, push }: Pick<HostState, 'log' | 'push'>,
  assistant: Pick<BusinessAssistant, 'ingestComment'>,
  event: PublicChatEvent,
): void {
  const { id, text, categoryId = '', categoryLabel } = event.detail;
  if (event.kind === 'chat' && id && text) {
    try {
      const comment = { sourceMessageId: id, text, category: categoryId, question: categoryLabel || text };
      const result = assistant.ingestComment(comment);
      if (result.accepted)
        push('onBusinessAssistantEvent', { kind: 'comment-ingested', highFrequency: result.isHighFrequency });
    } catch (error) {
      log('business_assistant.comment_rejected', { reason: errorMessage(error) });
    }
  }
  push('onPublicChatEvent', event);
}
