// The texts of the membership panel, and what the readiness card says after a change of the membership.
import type { MembershipSnapshot } from '../../../src/shared/membership/membership-types.ts';
import { providerDisplayName } from '../../messages/provider-name.ts';
import type { ProblemArea, ReadinessState } from '../../state/view-states.ts';
import { dayText } from '../date-text.ts';
import { allowsStart, membershipStatusLabel, type MembershipFacts } from './membership-rules.ts';

const UNREACHABLE = {
  signedIn: '暂时无法连接会员服务，已保留登录状态。请点击“重新连接”；仍失败时可在“我的会员”导出问题报告联系客服。',
  signedOut: '暂时无法连接会员服务，账号密码尚未验证。请在登录页重试；仍失败时可导出问题报告联系客服。',
};

/** Why no session may start, and what leads on: another check, the agreements, or the account screen. */
export interface StartObstacle {
  readonly text: string;
  readonly remedy: 'recheck' | 'agreements' | 'account';
}

const AGREEMENT_OBSTACLES: Readonly<Record<'pending' | 'required', StartObstacle>> = {
  // Whoever opens the window reads it until the service has answered.
  pending: { text: '正在确认协议状态，确认后就能开始翻译。一直没有结果时，请重新检测。', remedy: 'recheck' },
  required: { text: '请先阅读并同意最新协议；同意后才能开始翻译。', remedy: 'agreements' },
};

export function membershipView({ configured, authenticated, membership }: MembershipSnapshot) {
  if (!authenticated) return { title: configured ? '未登录' : '会员服务未配置', detail: '', active: false };
  if (!membership) return { title: '已登录', detail: '会员状态尚未确认。', active: false };
  const active = membership.status === 'ACTIVE';
  const endless = active ? '长期有效' : '';
  const detail = membership.endsAt ? `有效期至 ${dayText(membership.endsAt)}` : endless;
  return { title: membershipStatusLabel(membership.status), detail, active };
}

export interface StartReadinessFacts extends MembershipFacts {
  readonly snapshot: MembershipSnapshot;
  /** The area of the error that the card shows now. */
  readonly shownProblem: ProblemArea | null;
  readonly serviceReady: boolean;
  readonly provider: string;
}

type Card = readonly [state: ReadinessState, detail: string, area?: ProblemArea];

/** Null leaves the card as it is. */
export function startReadiness(facts: StartReadinessFacts): Card | null {
  const { snapshot, shownProblem } = facts;
  if (shownProblem && shownProblem !== 'membership') return null;
  if (snapshot.serverReachable === false)
    return ['error', snapshot.authenticated ? UNREACHABLE.signedIn : UNREACHABLE.signedOut, 'membership'];
  if (shownProblem && !snapshot.serverReachable) return null;
  const obstacle = startObstacle(facts);
  if (obstacle) return ['needs-setup', obstacle.text];
  if (facts.serviceReady) return ['configured', '会员有效，接口测试为可选项；开始后才建立真实接口会话。'];
  return ['needs-setup', `会员有效；请继续填写${providerDisplayName(facts.provider)}当前接口配置。`];
}

/** Null when the account allows a start. */
export function startObstacle(facts: MembershipFacts): StartObstacle | null {
  if (allowsStart(facts)) return null;
  const { snapshot, agreementState } = facts;
  if (!snapshot?.authenticated) return { text: '请先登录有效会员账号；登录后才能开始翻译。', remedy: 'account' };
  if (!snapshot.membership) return { text: '会员状态尚未确认；确认后才能开始翻译。', remedy: 'recheck' };
  // A member whom only the agreements hold back must not be told to renew.
  if (agreementState !== 'accepted' && allowsStart({ ...facts, agreementState: 'accepted' }))
    return AGREEMENT_OBSTACLES[agreementState];
  const status = membershipStatusLabel(snapshot.membership.status);
  return { text: `${status}；续费或恢复后才能开始翻译。`, remedy: 'account' };
}
