// Whether the chat runs: the status line, the page's mark, and the pause of the automatic replies.
import type { PublicChatStatus } from '../../../src/shared/public-chat/public-chat-status.ts';
import { setDisabled } from '../../dom/busy.ts';
import { on } from '../../dom/listeners.ts';
import { setAttributes, setText } from '../../dom/update.ts';
import { writePageMark } from '../../state/page-marks.ts';
import type { PanelPort, PanelPorts } from '../panel-ports.ts';
import { concernsOnlyChat } from '../readiness/readiness-view.ts';
import { chatStatusLine, type StatusLine } from './status-view.ts';

export type ChatStatusPorts = Pick<PanelPorts, 'actions'> &
  PanelPort<'elements', 'publicChatLiveStatus' | 'publicChatPause'> &
  PanelPort<'host', 'setPublicChatPaused'> &
  PanelPort<'state', 'stores' | 'settings' | 'live'> &
  PanelPort<'account', 'membershipAllowsStart'> &
  PanelPort<'workbench', 'showLivePanel' | 'readinessProblem' | 'invalidatePreflight'>;

interface ChatCalls {
  lockPublicChatConfig(): void;
  renderChatFeed(): void;
}

/**
 * Text and mark are written together, so a line cannot keep the mark of an earlier text.
 */
export function writeStatusLine(line: HTMLElement, { text, state }: StatusLine): void {
  setText(setAttributes(line, { 'data-state': state }), text);
}

export function createChatStatus(ports: ChatStatusPorts & ChatCalls) {
  const { host, elements, actions, account, workbench } = ports;
  const { stores, settings, live } = ports.state;

  // Reads the stored status afresh at every call. Before the first status there is null, which
  // counts as not running.
  function isChatRunning(): boolean {
    const chat = stores.currentPublicChatStatus;
    return chat !== null && chat.enabled && chat.running;
  }

  /** A chat that could not start shows its card all the same, for the card says why. */
  const isCardNeeded = () => isChatRunning() || stores.currentPublicChatStatus?.connectionState === 'error';

  /** The host reads the chat's setup anew after every change, so what the card has said of the chat is out of date. */
  function rateReadiness(before: PublicChatStatus | null, { problem }: PublicChatStatus): void {
    // Compared by text, so a new problem object with the same words is no change, while a problem
    // that appears or goes away is one. The first status has nothing to differ from.
    const changed = before !== null && before.problem?.text !== problem?.text;
    const outdated = changed || concernsOnlyChat(workbench.readinessProblem());
    if (outdated && !live.runningOrStarting && account.membershipAllowsStart())
      workbench.invalidatePreflight({ keepDirectStatuses: true });
  }

  function applyPublicChatStatus(chat: PublicChatStatus): void {
    const before = stores.currentPublicChatStatus;
    // Both functions read the store, so they must be asked before the new status is kept.
    // Afterwards they would describe the new chat, and no transition could be seen.
    const [wasRunning, wasShown] = [isChatRunning(), isCardNeeded()];
    stores.keepPublicChatStatus(chat);
    rateReadiness(before, chat);
    const running = isChatRunning();
    const shown = isCardNeeded();
    // Despite its name, the mark is also set for a chat in the connection state "error", whose
    // card must be visible.
    writePageMark('public-chat-running', shown ? 'true' : null);
    // The chat's panel is brought up just when its card becomes needed. Doing so at every status
    // would pull the seller back from a panel chosen in the meantime.
    if (!shown) workbench.showLivePanel('translation');
    else if (!wasShown) workbench.showLivePanel('public-chat');
    // The cards can be chosen only while the chat runs.
    if (running !== wasRunning) ports.renderChatFeed();
    writeStatusLine(elements.publicChatLiveStatus, chatStatusLine(chat));
    setText(elements.publicChatPause, chat.paused ? '继续自动回复' : '暂停自动回复');
    // Comes after the status is kept, because the lock also redraws the composer, which reads the
    // status from the store.
    ports.lockPublicChatConfig();
  }

  function togglePublicChatAutoReplyPause(): Promise<void> {
    return actions.runAction({ controls: elements.publicChatPause, failureText: '无法切换公屏自动回复' }, async () => {
      // Without a status the chat counts as not paused, so the call asks for a pause. The button's
      // text then follows the status that the host returns, not the value that was asked for.
      const chat = await host.setPublicChatPaused(!stores.currentPublicChatStatus?.paused);
      applyPublicChatStatus(chat);
      return chat.paused ? '公屏自动回复已暂停；弹幕翻译和主播手工回复仍可使用。' : '公屏自动回复已继续。';
    });
  }

  return {
    isChatRunning,
    applyPublicChatStatus,
    lockPause(): void {
      // Needs the running chat and the saved setting. If the status or the settings are still
      // absent, this is undefined and the button is disabled.
      const usable = stores.currentPublicChatStatus?.running && settings.currentSettings?.publicChat.enabled;
      setDisabled(elements.publicChatPause, !usable);
    },
    listeners: [on(elements.publicChatPause, 'click', togglePublicChatAutoReplyPause)],
  };
}
