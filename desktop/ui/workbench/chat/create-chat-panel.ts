// Puts the public chat's panel together. Only this file changes the feed; the lists and the composer read it.
import type { PublicChatEvent } from '../../../src/shared/public-chat/public-chat-events.ts';
import type { PublicChatStatus } from '../../../src/shared/public-chat/public-chat-status.ts';
import type { PanelPort } from '../panel-ports.ts';
import { ChatFeed, spokenSentenceKey } from './chat-feed.ts';
import { createChatList } from './chat-list.ts';
import { createChatSettings, type ChatSettingsPorts } from './chat-settings.ts';
import { createChatStatus, type ChatStatusPorts } from './chat-status.ts';
import { createReplyComposer, type ComposerPorts } from './reply-composer.ts';

type Ports = ChatStatusPorts & ChatSettingsPorts & ComposerPorts & PanelPort<'host', 'recordEvent'>;

export function createChatPanel(ports: Ports) {
  const feed = new ChatFeed();
  const choosing = { isAllowed: (): boolean => status.isChatRunning(), choose: selectChatQuestion };
  const applyPublicChatStatus = (chat: PublicChatStatus): void => status.applyPublicChatStatus(chat);
  const list = createChatList({ ...ports, feed, choosing, dropSelection });
  const composer = createReplyComposer({ ...ports, feed, applyPublicChatStatus, clearChatSelection });
  const settings = createChatSettings({ ...ports, applyPublicChatStatus });
  const status = createChatStatus({ ...ports, ...list, lockPublicChatConfig });

  function lockPublicChatConfig(): void {
    settings.lockFields();
    status.lockPause();
    composer.renderReplyComposer();
  }

  function selectChatQuestion(id: string): void {
    if (!feed.select(id)) return;
    composer.beginReply();
    list.renderChatFeed();
  }

  function dropSelection(): void {
    feed.deselect();
    composer.beginReply();
  }

  function clearChatSelection(): void {
    dropSelection();
    list.renderChatFeed();
  }

  function applyPublicChatEvent(event: PublicChatEvent): void {
    const hadSelection = feed.selected() !== null;
    feed.apply(event, composer.isWriting());
    if (hadSelection && !feed.selected()) composer.beginReply();
    if (event.kind === 'chat') list.renderNewComment();
    else if (event.kind !== 'status' && event.kind !== 'preview') list.renderChange();
    // Last, because it also draws the composer, which shows the selected item as it is now.
    applyPublicChatStatus(event.status);
  }

  /** Claims only that the seller spoke after choosing the question, not what was said. */
  function markSelectedQuestionAnswered(...sentence: Parameters<typeof spokenSentenceKey>): void {
    const hadSelection = feed.selected() !== null;
    const markedQuestionCount = feed.markAnswered(spokenSentenceKey(...sentence), composer.isWriting());
    // Also for a question that an automatic reply has answered, which leaves nothing to mark.
    if (hadSelection && !feed.selected()) composer.beginReply();
    if (markedQuestionCount === 0) return;
    list.showNewest();
    const detail = {
      method: 'selected-question-next-source-final',
      markedQuestionCount,
      semanticAnswerClaimed: false,
      rawTextPersisted: false,
    };
    // The mark stands without its log record, and a live seller has no use for that failure.
    ports.host.recordEvent('public_chat.presenter_response_observed', detail).catch(() => {});
  }

  function clearChatFeed(moment: 'start' | 'stop'): void {
    feed.clear();
    composer.beginReply();
    if (moment === 'start') list.resetViews();
    list.showNewest();
  }

  return {
    applyPublicChatStatus,
    applyPublicChatEvent,
    lockPublicChatConfig,
    markSelectedQuestionAnswered,
    clearChatFeed,
    saveTypedChatKeys: settings.saveTypedChatKeys,
    forgetTypedChatKeys: settings.forgetTypedChatKeys,
    showPublicChatPreflightResult: settings.showPublicChatPreflightResult,
    renderChatFeed: list.renderChatFeed,
    renderReplyComposer: composer.renderReplyComposer,
    fillReplyComposer: composer.fillReplyComposer,
    selectedChatMessage: () => feed.selected(),
    publicChatItems: () => feed.keptItems(),
    sessionChatItems: () => feed.allItems(),
    listeners: [list, composer, settings, status].flatMap((part) => part.listeners),
  };
}
