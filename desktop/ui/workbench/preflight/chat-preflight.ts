// The public chat's part of the preflight. It never fails: translation runs without the chat.
import { errorMessage } from '../../../src/shared/errors.ts';
import type { Settings } from '../../../src/shared/host/settings.ts';
import type { PublicChatPreflightResult } from '../../../src/shared/public-chat/public-chat-status.ts';
import { setText } from '../../dom/update.ts';
import type { Port } from '../workbench-ports.ts';

export type ChatPreflightPorts = Port<
  'host',
  'getPublicChatConfiguration' | 'getPublicChatStatus' | 'probePublicChat'
> &
  Port<'elements', 'publicChatLiveStatus'> &
  Port<'panels', 'applyPublicChatStatus' | 'showPublicChatPreflightResult'>;

export interface ChatVerdict {
  /** "unproven": no check failed, but one that the session needs could not pass before the stream. */
  readonly outcome: 'off' | 'ready' | 'unproven' | 'failed';
  /** The first thing that stands in the way, if it is known. */
  readonly problem?: string;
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
  if (failed) return { outcome: 'failed', problem: failed.message };
  return { outcome: 'unproven', problem: replyUnproven ? replyPermission.message : undefined };
}

export async function runPublicChatPreflight(
  { publicChat }: Settings,
  { host, elements, panels }: ChatPreflightPorts,
): Promise<ChatVerdict> {
  function unavailable(problem: string): ChatVerdict {
    setText(elements.publicChatLiveStatus, `公屏暂不可用：${problem}；语音同传和平台直播不受影响`);
    return publicChat.enabled ? { outcome: 'failed', problem } : { outcome: 'off' };
  }

  try {
    const [configuration, status] = await Promise.all([host.getPublicChatConfiguration(), host.getPublicChatStatus()]);
    panels.applyPublicChatStatus(status);
    if (!publicChat.enabled) return { outcome: 'off' };
    if (!configuration.ready) return unavailable(configuration.errors[0] ?? '配置不完整');
    const result = await host.probePublicChat();
    panels.showPublicChatPreflightResult(result);
    return judgeChatProbe(result, publicChat.autoReplyEnabled);
  } catch (error) {
    return unavailable(errorMessage(error) || '无法读取公屏配置');
  }
}
