// Signing in and out, and asking the membership service again.
import type { AccountChange } from '../../../src/shared/bridge/bridge-membership-calls.ts';
import { markValue } from '../../../src/shared/generation.ts';
import type { MembershipSnapshot } from '../../../src/shared/membership/membership-types.ts';
import { whileBusy } from '../../dom/busy.ts';
import { on } from '../../dom/listeners.ts';
import { SUPPORT_REPORT_HINT } from '../../messages/known-messages.ts';
import { errorText, isMembershipUnreachable } from '../../messages/user-message.ts';
import type { AccountPorts } from '../account-panel-types.ts';
import type { SettingsPanels } from '../settings-panel-types.ts';

const UNREACHABLE = '暂时无法连接会员服务，账号密码尚未验证。请点击“登录”重试；仍失败时导出问题报告联系客服。';

interface SignInPorts extends Omit<AccountPorts, 'panels' | 'shell'> {
  readonly service: Pick<SettingsPanels, 'applyCredentialStatuses' | 'applyApiConnections'>;
  applyMembershipState(snapshot: MembershipSnapshot): void;
  renderMembershipRecovery(): void;
  /** Starts the loads of everything else that belongs to the account. */
  reloadAccountPanels(): void;
  /** Asks again for agreements that the member has put off. */
  askForOpenAgreements(): void;
}

export function createSignIn(ports: SignInPorts) {
  const { host, elements, state, messages, workbench, service } = ports;
  const { account } = state;

  async function whileConnecting(work: () => Promise<void>): Promise<void> {
    account.setConnecting(true);
    try {
      ports.renderMembershipRecovery();
      messages.showMemberMessage('');
      await work();
    } finally {
      account.setConnecting(false);
      ports.renderMembershipRecovery();
    }
  }

  /** No guard against a stale answer fits here: the event that changes the account arrives before this reply. */
  function applyAccountChange(change: AccountChange): void {
    // The state comes first, because a change of account empties the connections.
    ports.applyMembershipState(change.state);
    service.applyCredentialStatuses(change.credentialStatuses);
    state.probe.keepDirectStatuses(change.directStatuses);
    service.applyApiConnections(change.apiConnections);
    workbench.invalidatePreflight({ keepDirectStatuses: true });
    elements.memberPassword.value = '';
  }

  async function showLoginFailure(error: unknown): Promise<void> {
    // Without a status the old one stays; the sign-in's own failure is the one to tell.
    const snapshot = await host.getMembershipStatus().catch(() => null);
    if (snapshot) ports.applyMembershipState(snapshot);
    const unreachable = isMembershipUnreachable(error);
    if (!unreachable) elements.memberPassword.value = '';
    messages.showMemberMessage(unreachable ? UNREACHABLE : errorText(error, '登录未完成，请重试。'), 'error');
  }

  async function loginMembershipFromForm(): Promise<void> {
    if (account.membershipConnecting) return;
    const identifier = elements.memberIdentifier.value.trim();
    const password = elements.memberPassword.value;
    // Not as an error: the lookup does not know this text and would replace it.
    if (!identifier || !password) return messages.showMemberMessage('请输入邮箱或账号和密码。');
    await whileConnecting(async () => {
      try {
        applyAccountChange(await host.loginMembership({ identifier, password }));
        ports.reloadAccountPanels();
      } catch (error) {
        await showLoginFailure(error);
      }
    });
  }

  async function logoutMembershipFromWorkbench(): Promise<void> {
    try {
      applyAccountChange(await host.logoutMembership());
      messages.showMemberMessage('已退出登录。');
    } catch (error) {
      messages.showWorkbenchMessage(errorText(error, '退出未完成，请重试。'), 'error');
    }
  }

  async function reconnectMembershipService(): Promise<void> {
    if (account.membershipConnecting) return;
    const sameAccount = markValue(() => account.signedInAccountId ?? '');
    await whileConnecting(async () => {
      try {
        const snapshot = await host.refreshMembership();
        if (!sameAccount.isCurrent()) return;
        ports.applyMembershipState(snapshot);
        ports.askForOpenAgreements();
      } catch (error) {
        if (sameAccount.isCurrent()) messages.showMemberMessage(errorText(error) + SUPPORT_REPORT_HINT, 'error');
      }
    });
  }

  return {
    loginMembershipFromForm,
    logoutMembershipFromWorkbench,
    reconnectMembershipService,
    listeners: [
      on(elements.membershipLoginForm, 'submit', loginMembershipFromForm),
      on(elements.memberLogout, 'click', () => whileBusy(elements.memberLogout, logoutMembershipFromWorkbench)),
      on(elements.memberRefresh, 'click', reconnectMembershipService),
      on(elements.memberReconnect, 'click', reconnectMembershipService),
      on(elements.memberSupportReport, 'click', () => elements.supportReport.click()),
    ],
  };
}
