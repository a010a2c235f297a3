// What the seller must know of the chat during a sale: what is wrong, what still works, and the way out.
import {
  CHAT_UNPAID,
  type ChatProblem,
  type PublicChatStatus,
  type PublicChatTranslationUsage,
} from '../../../src/shared/public-chat/public-chat-status.ts';
import { messageOfCode } from '../../messages/code-messages.ts';

export interface ChatNotice {
  /** "info" is for what passes by itself. */
  readonly tone: 'warning' | 'info';
  readonly text: string;
}

export type NoticeFacts = Pick<
  PublicChatStatus,
  'connectionState' | 'lastConnectedAt' | 'lastError' | 'problem' | 'translationUsage'
>;

const NEAR_THE_LIMIT = 0.9;
const AFTER_A_RESTART = '处理好后（可请客服协助），结束翻译并重新开始，公屏就会恢复；语音翻译不受影响。';
/** The stream is looked for once a minute, so a seller who has just gone live must not end a sale that is in order. */
const NOT_FOUND = '如果开播两分钟后仍未接入，请结束翻译，核对设置里的 TikTok 号。';
/** In mid-sale, only the login that posts the replies can be what the chat's own settings lack. */
const ONLY_THE_REPLIES = '评论照常翻译，只是发不出回复；可以等这场结束后再更新（可请客服协助）。';
/** The speech is often translated on the same account, so nothing is promised about it. */
const AFTER_A_TOP_UP = '充好后，公屏翻译会自动恢复。';
/** Refused translations count too. Once the budget is used up, none is asked for that could show that he has paid. */
const AFTER_A_TOP_UP_AT_THE_LIMIT = '本场公屏翻译额度也已用完：充好后重新开始一场，公屏翻译才会恢复。';
const AT_THE_LIMIT = '没翻译过的评论只显示原文，也不再回复外语评论。语音翻译不受影响；重新开始一场后，额度重新计算。';

const warning = (text: string): ChatNotice => ({ tone: 'warning', text });

/** The used part of the sale's budget: 1 when it is used up. */
function usedPart(usage: PublicChatTranslationUsage): number {
  const { degradationReasonCounts: refusals } = usage;
  if (refusals['session-request-limit'] || refusals['session-budget-limit']) return 1;
  return Math.max(
    usage.sessionRequestCount / usage.sessionRequestLimit,
    usage.budgetUnitsUsed / usage.budgetUnitsLimit,
  );
}

function budgetNotice(used: number): ChatNotice | null {
  if (used >= 1) return warning(`本场公屏翻译额度已用完：${AT_THE_LIMIT}`);
  return used >= NEAR_THE_LIMIT ? warning(`本场公屏翻译额度快用完了。用完后，${AT_THE_LIMIT}`) : null;
}

function problemNotice({ text, area }: ChatProblem, used: number): ChatNotice {
  if (area === 'public-chat') return budgetNotice(used) ?? warning(`${text}。${ONLY_THE_REPLIES}`);
  if (text !== CHAT_UNPAID) return warning(`${text}。${AFTER_A_RESTART}`);
  return warning(`${text}。${used >= 1 ? AFTER_A_TOP_UP_AT_THE_LIMIT : AFTER_A_TOP_UP}`);
}

/** Null while all is well. */
export function chatNotice(facts: NoticeFacts): ChatNotice | null {
  const { connectionState, lastConnectedAt, lastError, problem, translationUsage } = facts;
  switch (connectionState) {
    case 'error':
      return warning(
        `${(messageOfCode(lastError) ?? lastError) || '公屏连接失败'}。${AFTER_A_RESTART}`.replace('。。', '。'),
      );
    case 'reconnecting':
      // Often the whole line is away, and the speech translation with it.
      return { tone: 'info', text: '公屏连接中断，正在自动重连。' };
    case 'waiting':
      // For the relay, a mistyped account is one that never goes live.
      return { tone: 'info', text: lastConnectedAt ? lastError : `${lastError}。${NOT_FOUND}` };
    case 'connected': {
      const used = usedPart(translationUsage);
      return problem ? problemNotice(problem, used) : budgetNotice(used);
    }
    default:
      return null;
  }
}
