// Where the public chat's events go: every one to the main window, and the viewers' comments to the assistant too.
import type { BusinessAssistant } from '../../business/assistant/business-assistant.ts';
import { errorMessage } from '../../shared/errors.ts';
import type { PublicChatEvent } from '../../shared/public-chat/public-chat-events.ts';
import type { HostState } from '../host-state.ts';

export function reactToPublicChat(
  { log, push }: Pick<HostState, 'log' | 'push'>,
  assistant: Pick<BusinessAssistant, 'ingestComment'>,
  event: PublicChatEvent,
): void {
  if (event.kind === 'chat') {
    const { id, text, categoryId, categoryLabel } = event.detail;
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
