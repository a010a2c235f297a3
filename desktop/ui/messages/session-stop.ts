// The texts that say why a live session ended.
import { USER_MESSAGES_BY_CODE } from './code-messages.ts';

export const SESSION_STOP_MESSAGES = {
  balanceExhausted: '余额已用完，本场同传已停止。请充值后重新开始。',
  budgetExhausted: USER_MESSAGES_BY_CODE.SESSION_BUDGET_EXHAUSTED,
  endedByService: USER_MESSAGES_BY_CODE.HOSTED_SESSION_STOPPED,
  membershipEnded: '同传已停止：会员会话已结束',
  membershipCheckInterrupted: '同传已停止：会员校验中断，请检查网络后重试',
  loginExpired: '同传已停止：登录已失效，请重新登录',
  signedInElsewhere: '同传已停止：账号已在另一台设备登录，请重新登录',
  serviceInterrupted: '同传已停止：翻译服务中断，请重试',
} as const;

/** What takes the place of `balanceExhausted` once there is a balance again. */
export const BALANCE_WAS_EXHAUSTED = '本场因余额用完而停止。';

/** The reasons that the window itself has for a stop, and what the seller is told. */
const OWN_REASONS = {
  user: '',
  window_closed: '',
  hosted_wallet_insufficient: SESSION_STOP_MESSAGES.balanceExhausted,
  hosted_budget_exhausted: SESSION_STOP_MESSAGES.budgetExhausted,
  hosted_ended_by_service: SESSION_STOP_MESSAGES.endedByService,
  hosted_membership_ended: SESSION_STOP_MESSAGES.membershipEnded,
  hosted_grace_ended: SESSION_STOP_MESSAGES.membershipCheckInterrupted,
  hosted_connection_stopped: SESSION_STOP_MESSAGES.serviceInterrupted,
} as const;

/** The membership service names its own reasons, and can add to them. */
export type StopReason = keyof typeof OWN_REASONS | `membership_${string}`;

/** The reason for a stop with which the service ends a platform session, by its code. */
export const SERVICE_STOP_REASONS: ReadonlyMap<string, StopReason> = new Map([
  ['WALLET_INSUFFICIENT', 'hosted_wallet_insufficient'],
  ['INSUFFICIENT_BALANCE', 'hosted_wallet_insufficient'],
  ['SESSION_BUDGET_EXHAUSTED', 'hosted_budget_exhausted'],
  ['HOSTED_SESSION_STOPPED', 'hosted_ended_by_service'],
  ['LEASE_NOT_FOUND', 'hosted_ended_by_service'],
  ['LEASE_INACTIVE', 'hosted_ended_by_service'],
  ['MEMBERSHIP_REQUIRED', 'hosted_membership_ended'],
  ['MEMBERSHIP_EXPIRED', 'hosted_membership_ended'],
  ['MEMBERSHIP_UNREACHABLE', 'hosted_grace_ended'],
]);

const isOwnReason = (reason: string): reason is keyof typeof OWN_REASONS => Object.hasOwn(OWN_REASONS, reason);

/** After such a stop, the voice still finishes the audio that it has received. */
export function isWalletStopReason(reason: string): boolean {
  return reason === 'membership_WALLET_INSUFFICIENT' || reason === 'hosted_wallet_insufficient';
}

/** The money, the sign-in or the platform session has ended, and with it all that the session still waited for. */
export function isCutOffReason(reason: string): boolean {
  return /^(?:hosted|membership_(?:WALLET|SESSION|ACCOUNT))_/.test(reason);
}

/** Empty when the seller ended the session. A reason that nobody knows is no fault of the account. */
export function sessionStopMessage(reason: string): string {
  if (isOwnReason(reason)) return OWN_REASONS[reason];
  if (isWalletStopReason(reason)) return SESSION_STOP_MESSAGES.balanceExhausted;
  if (reason === 'membership_offline_grace_ended') return SESSION_STOP_MESSAGES.membershipCheckInterrupted;
  if (/^membership_SESSION_(?:REPLACED|REVOKED)$/.test(reason)) return SESSION_STOP_MESSAGES.signedInElsewhere;
  if (!reason.startsWith('membership_')) return SESSION_STOP_MESSAGES.serviceInterrupted;
  return /session|auth/i.test(reason) ? SESSION_STOP_MESSAGES.loginExpired : SESSION_STOP_MESSAGES.membershipEnded;
}
