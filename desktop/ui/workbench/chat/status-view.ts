// The chat's status line, for the service's state and for the result of its check.
import type {
  PreflightCheck,
  PublicChatPreflightResult,
  PublicChatStatus,
} from '../../../src/shared/public-chat/public-chat-status.ts';
import { chatNotice, type NoticeFacts } from './chat-notice.ts';

export interface StatusLine {
  readonly text: string;
  readonly state: string | null;
}

/**
 * The notice facts are included because chatStatusLine hands the same object on to chatNotice.
 */
export type StatusFacts = NoticeFacts & Pick<PublicChatStatus, 'enabled' | 'paused' | 'receivedCount' | 'failedCount'>;

/**
 * A pause is tested before the count, so a paused chat reads as paused even after messages have
 * come in.
 */
function connectedText({ paused, receivedCount }: StatusFacts): string {
  if (paused) return '已连接 · 自动回复暂停';
  return receivedCount === 0 ? '已接入公屏 · 等待留言' : '公屏已收到留言 · 自动回复已开启';
}

export function chatStatusLine(facts: StatusFacts): StatusLine {
  const { connectionState, failedCount } = facts;
  const notice = chatNotice(facts);
  // A warning from chatNotice outranks the connection: a connected chat with a warning gets
  // 'error', not 'connected'. Without a warning, states such as 'waiting' give null.
  const state = notice?.tone === 'warning' ? 'error' : connectionState === 'connected' ? connectionState : null;
  const usual = {
    stopped: facts.enabled ? '等待开播' : '未启用',
    connecting: '正在确认公屏房间',
    connected: connectedText(facts),
    reconnecting: '连接中断 · 正在有限重连',
    waiting: '等待开播 · 将自动接入',
    error: '',
  }[connectionState];
  // The assertion holds because state becomes 'error' solely through a notice whose tone is
  // 'warning'.
  const text = state === 'error' ? notice!.text : usual;
  // Failed sends turn even a connected line into an error but keep its text: paused with
  // failedCount 2 gives '已连接 · 自动回复暂停 · 本场发送失败 2 次'.
  return failedCount > 0 ? { text: `${text} · 本场发送失败 ${failedCount} 次`, state: 'error' } : { text, state };
}

export function preflightResultLine({ ok, checks }: Pick<PublicChatPreflightResult, 'ok' | 'checks'>): StatusLine {
  // This order, not the order in which the checks finished, decides how their messages are joined.
  const inOrder = [checks.configuration, checks.translation, checks.transport, checks.replyPermission, checks.delivery];
  const having = (...statuses: PreflightCheck['status'][]) => inOrder.filter(({ status }) => statuses.includes(status));
  const messagesOf = (some: PreflightCheck[]) => some.map(({ message }) => message).join('；');
  const failed = having('failed');
  // Either sign is enough to refuse: a result that is not ok without a failed check gets the
  // fallback sentence.
  if (!ok || failed.length > 0)
    return { text: `公屏检查未通过：${messagesOf(failed) || '未取得有效检查结果'}`, state: 'error' };
  const open = messagesOf(having('unknown', 'not_run')) || '直播间收发仍需确认';
  return { text: `公屏文字翻译与服务授权已检查；${open}`, state: null };
}
