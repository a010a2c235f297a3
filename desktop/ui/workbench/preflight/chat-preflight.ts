// The public chat's part of a check. It never fails: translation starts and runs without the chat.
import type { Settings } from '../../../src/shared/host/settings.ts';
import type { ChatProblem, PublicChatPreflightResult } from '../../../src/shared/public-chat/public-chat-status.ts';
import { setText } from '../../dom/update.ts';
import { userMessage } from '../../messages/user-message.ts';
import type { Port } from '../workbench-ports.ts';

export type ChatPreflightPorts = Port<'host', 'probePublicChat'> &
  Port<'elements', 'publicChatLiveStatus'> &
  Port<'panels', 'showPublicChatPreflightResult'>;

export interface ChatVerdict {
  /** "unproven": no check failed, but one that the session needs could not pass before the stream. */
  readonly outcome: 'off' | 'unchecked' | 'ready' | 'unproven' | 'failed';
  /** The first thing that stands in the way, if it is known. */
  readonly problem?: string;
  /** Where that is mended. Without one, in the chat's settings. */
  readonly area?: ChatProblem['area'];
}

export function judgeChatProbe(
  { ok, checks }: Pick<PublicChatPreflightResult, 'ok' | 'checks'>,
  autoReplyEnabled: boolean,
): ChatVerdict {
  const { configuration, translation, transport, replyPermission, delivery } = checks;
  const replyUnproven = autoReplyEnabled && replyPermission.status !== 'pass';
  if (ok && translation.status === 'pass' && transport.status === 'pass' && !replyUnproven) return { outcome: 'ready' };
  const failed = [configuration, translation, transport, replyPermission, delivery].find(
    ({ status }) => status === 'failed',
  );
  if (failed === translation) return { outcome: 'failed', problem: failed.message, area: 'chat-translation' };
  if (failed) return { outcome: 'failed', problem: failed.message };
  return { outcome: 'unproven', problem: replyUnproven ? replyPermission.message : undefined };
}

/** A silent relay or translator holds it up for half a minute, so nothing but the card may wait for it. */
export async function runPublicChatPreflight(
  { publicChat }: Settings,
  { host, elements, panels }: ChatPreflightPorts,
): Promise<ChatVerdict> {
  try {
    const result = await host.probePublicChat();
    panels.showPublicChatPreflightResult(result);
    const verdict = judgeChatProbe(result, publicChat.autoReplyEnabled);
    return { area: result.status.problem?.area, ...verdict };
  } catch (error) {
    const problem = userMessage(error);
    setText(elements.publicChatLiveStatus, `公屏暂不可用：${problem}；语音同传和平台直播不受影响`);
    return { outcome: 'failed', problem };
  }
}
