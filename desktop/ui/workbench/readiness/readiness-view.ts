// What the readiness card says in each state: its texts, its check lines and where its action leads.
import type { MembershipSnapshot } from '../../../src/shared/membership/membership-types.ts';
import { membershipStatusLabel } from '../../account/membership/membership-rules.ts';
import { userMessage } from '../../messages/user-message.ts';
import type { ProblemArea, ReadinessState } from '../../state/view-states.ts';

/**
 * These values double as the CSS classes that setCheckLine switches, so renaming one also affects
 * the styling.
 */
export const CHECK_STATES = ['passed', 'failed', 'pending', 'running'] as const;
export type CheckLine = readonly [state: (typeof CHECK_STATES)[number], text: string];

export interface ReadinessFacts {
  readonly state: ReadinessState;
  /** Empty for the state's own text. */
  readonly detail: string;
  /**
   * The area the caller suspects. A view may return another: 'needs-setup' replaces it with
   * 'membership' when the membership does not allow a start.
   */
  readonly area: ProblemArea;
  readonly membership: MembershipSnapshot | null;
  readonly membershipAllowsStart: boolean;
  readonly liveMixEnabled: boolean;
}

interface StateView {
  readonly kicker: string;
  readonly title: string;
  readonly detail: string;
  readonly configurationLine: CheckLine;
  readonly audioLine: CheckLine;
  readonly action: string;
  readonly nextView: 'setup' | 'preflight' | 'anchor';
  /** Without one, the card keeps the area that it has. */
  readonly area?: ProblemArea;
}

export interface ReadinessView extends StateView {
  readonly membershipLine: CheckLine;
  readonly actionShown: boolean;
  readonly memberButtonShown: boolean;
}

/**
 * The first matching obstacle wins: no configured service, no login, no connection, then the
 * status. A null snapshot counts as unconfigured. An unreachable service leaves an active
 * membership 'pending', since its last known status was good, but any other status 'failed'.
 */
export function membershipLine(snapshot: MembershipSnapshot | null): CheckLine {
  if (!snapshot?.configured) return ['failed', '会员服务不可用，请联系服务人员'];
  if (!snapshot.authenticated) return ['pending', '未登录，请登录会员账号'];
  const status = snapshot.membership?.status;
  if (snapshot.serverReachable === false)
    return [status === 'ACTIVE' ? 'pending' : 'failed', '无法连接会员服务，等待重新检查'];
  if (status !== 'ACTIVE') return ['failed', membershipStatusLabel(status)];
  // False was handled above, so a value that is not true here means the service has not confirmed
  // the membership yet.
  return snapshot.serverReachable ? ['passed', '已登录，会员有效'] : ['pending', '已登录，会员状态待联网确认'];
}

/**
 * The login comes first, so a signed-out user is offered it even when the service cannot be
 * reached.
 */
function membershipAction(snapshot: MembershipSnapshot | null): string {
  if (!snapshot?.authenticated) return '登录会员';
  return snapshot.serverReachable === false ? '重新连接' : '查看会员状态';
}

/** A sale needs no chat, so the card must not call it blocked. */
const ONLY_THE_CHAT = { kicker: '公屏未就绪', title: '可以开始翻译，公屏需要处理' };

/**
 * Both areas leave the translation itself able to start, which is why their views take the milder
 * heading.
 */
export const concernsOnlyChat = (area: ProblemArea | null) => area === 'public-chat' || area === 'chat-translation';

/**
 * Picks one of three views: chat only, incomplete configuration, or membership. The chat view
 * needs a membership that allows a start, because without one the heading that translation can
 * begin would be untrue.
 */
function needsSetup({ area, membership, membershipAllowsStart }: ReadinessFacts): StateView {
  const view = {
    kicker: '配置未完成',
    title: '完成配置后即可开始',
    audioLine: ['pending', '等待配置'],
    nextView: 'setup',
  } as const;
  if (membershipAllowsStart && concernsOnlyChat(area))
    return {
      ...view,
      ...ONLY_THE_CHAT,
      detail: '公屏配置还不完整。',
      configurationLine: ['passed', '翻译配置已保存'],
      audioLine: ['pending', '等待检查'],
      action: '去完成公屏配置',
      area,
    };
  // Every remaining area becomes 'configuration', including the default 'runtime', so the action
  // leads to the service setup.
  if (membershipAllowsStart)
    return {
      ...view,
      detail: '接口凭证还不完整；完成后再进行设备与接口检查。',
      configurationLine: ['pending', '配置待完成'],
      action: '去完成配置',
      area: 'configuration',
    };
  // The detail repeats the text of the membership line, so the two cannot disagree about the
  // cause.
  return {
    ...view,
    detail: membershipLine(membership)[1],
    configurationLine: ['pending', '等待会员检查'],
    action: membershipAction(membership),
    area: 'membership',
  };
}

/**
 * The area chooses the action and marks the check line it belongs to as failed; the other line
 * stays 'pending', because an error in one place proves nothing about the other.
 */
function failed({ area, membership }: ReadinessFacts): StateView {
  // The record type demands a label for each problem area, so a new area does not compile until it
  // has one here.
  const actions: Record<ProblemArea, string> = {
    membership: membershipAction(membership),
    'public-chat': '检查公屏配置',
    'chat-translation': '检查公屏翻译密钥',
    audio: '检查声音设备',
    configuration: '检查接口配置',
    runtime: '检查接口配置',
  };
  // The chat heading is spread last in order to replace the kicker and title above it. For other
  // areas the spread value is false, which adds nothing.
  return {
    kicker: '需要处理',
    title: area === 'membership' && membership?.serverReachable === false ? '会员服务连接中断' : '开播检查或运行未通过',
    detail: '检查未完成，请重新检查。',
    configurationLine: area === 'configuration' ? ['failed', '配置未完成，见上方原因'] : ['pending', '请重新检查配置'],
    audioLine: area === 'audio' ? ['failed', '设备检查失败，见上方原因'] : ['pending', '等待重新检查'],
    action: actions[area],
    nextView: 'setup',
    area,
    ...(concernsOnlyChat(area) && ONLY_THE_CHAT),
  };
}

/**
 * Each state has its entry here, and the type requires one for any state added later. An entry
 * that sets no area leaves the card's remembered one standing.
 */
const STATE_VIEWS: Readonly<Record<ReadinessState, (facts: ReadinessFacts) => StateView>> = {
  'needs-setup': needsSetup,
  configured: () => ({
    kicker: '可以开始',
    title: '必要配置已保存',
    detail: '点击开始后会检查麦克风，并连接你选择的翻译服务。',
    configurationLine: ['passed', '必要配置已保存'],
    audioLine: ['pending', '等待检查'],
    action: '检查本机设备',
    nextView: 'preflight',
  }),
  // Its next view is 'anchor', so the card's action button is hidden during a check.
  checking: () => ({
    kicker: '正在检查',
    title: '正在检查会员、本机设备与配置',
    detail: '启用公屏时会实际检查文字翻译与服务授权，不会发布评论或开启直播。',
    configurationLine: ['running', '配置检查中'],
    audioLine: ['running', '真实检查中'],
    action: '检查进行中',
    nextView: 'anchor',
  }),
  // The explicit area clears an earlier problem: a passed check after a chat error returns the
  // card to 'runtime'.
  ready: () => ({
    kicker: '必要检查通过',
    title: '准备就绪，可以开始翻译',
    detail: '麦克风和配置已检查，开始后连接翻译服务。',
    configurationLine: ['passed', '接口配置通过'],
    audioLine: ['passed', '本机路由通过'],
    action: '回到直播工作台',
    nextView: 'anchor',
    area: 'runtime',
  }),
  // The only entry that reads a fact, needed to tell mixed output from local output.
  running: ({ liveMixEnabled }) => ({
    kicker: '真实同传运行中',
    title: '本场同传已启动',
    detail: '当前只显示真实接口事件；TikTok 观众端待现场确认，发生异常可使用顶栏停止。',
    configurationLine: ['running', '接口运行中'],
    audioLine: ['running', liveMixEnabled ? '正在混合输出' : '本机译音输出'],
    action: '回到本场运行',
    nextView: 'anchor',
  }),
  error: failed,
  stopped: () => ({
    kicker: '已经安全停止',
    title: '本场接口、译音和字幕已停止',
    detail: '需要再次开播时，请先重新执行开播前检查。',
    configurationLine: ['pending', '会话已关闭'],
    audioLine: ['pending', '输出已停止'],
    action: '重新检查',
    nextView: 'preflight',
  }),
};

/**
 * A running card ignores the given detail. An error's detail goes through userMessage, so a raw
 * name such as NotReadableError is not shown; an empty one skips that step and leaves the view's
 * own text to take its place.
 */
function givenDetail({ state, detail }: ReadinessFacts): string {
  if (state === 'running') return '';
  return state === 'error' && detail ? userMessage(detail) : detail;
}

/**
 * The state's entry supplies the base, and the given detail then replaces its text if there is
 * one. A state missing from the table at run time is shown as stopped. For a membership error the
 * membership line repeats the detail, so with an empty detail it says that this check did not
 * pass, even if the snapshot still looks valid.
 */
export function readinessView(facts: ReadinessFacts): ReadinessView {
  const view = (STATE_VIEWS[facts.state] ?? STATE_VIEWS.stopped)(facts);
  const detail = givenDetail(facts);
  // This tests the view's area and not the caller's, so it follows what the card really reports.
  const membershipFailed = facts.state === 'error' && view.area === 'membership';
  return {
    ...view,
    detail: detail || view.detail,
    membershipLine: membershipFailed
      ? ['failed', detail || '本次会员核验未通过，请重新检查']
      : membershipLine(facts.membership),
    actionShown: view.nextView === 'setup',
    // The action button leads to the membership already.
    memberButtonShown: view.area !== 'membership',
  };
}
