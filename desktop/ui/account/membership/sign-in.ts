// Signing in and out, and asking the membership service again. Whoever asks gets the failure, and shows it.
import { errorMessage } from '../../../src/shared/errors.ts';
import { markValue } from '../../../src/shared/generation.ts';
import type { AccountChange } from '../../../src/shared/membership/membership-calls.ts';
import type { LoginRequest, MembershipSnapshot } from '../../../src/shared/membership/membership-types.ts';
import { plainIdentifier } from '../../../src/shared/text.ts';
import { whileBusy } from '../../dom/busy.ts';
import { on } from '../../dom/listeners.ts';
import { askConfirmation } from '../../dom/questions.ts';
import { SUPPORT_REPORT_HINT } from '../../messages/known-messages.ts';
import { SHELL_TEXT } from '../../messages/shell-text.ts';
import { errorText, isMembershipUnreachable } from '../../messages/user-message.ts';
import type { AccountPorts, SignInHint } from '../account-panel-types.ts';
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
  const { account, live } = state;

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
  }

  async function signIn(request: LoginRequest): Promise<void> {
    if (account.membershipConnecting) throw new Error('登录未完成，请重试。');
    // Nobody signed in can stop it any more, and while it ends the host refuses every sign-in.
    if (live.locked && account.signedInAccountId === null) await workbench.requestStop();
    await whileConnecting(async () => {
      try {
        applyAccountChange(await host.loginMembership(request));
        ports.reloadAccountPanels();
      } catch (cause) {
        // Without a status the old one stays; the sign-in's own failure is the one to tell.
        const snapshot = await host.getMembershipStatus().catch(() => null);
        if (snapshot) ports.applyMembershipState(snapshot);
        const text = isMembershipUnreachable(cause) ? UNREACHABLE : errorText(cause, '登录未完成，请重试。');
        throw new Error(text, { cause });
      }
    });
  }

  async function signOut(): Promise<void> {
    try {
      applyAccountChange(await host.logoutMembership());
    } catch (cause) {
      throw new Error(errorText(cause, '退出未完成，请重试。'), { cause });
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
      } catch (cause) {
        if (sameAccount.isCurrent()) throw new Error(errorText(cause) + SUPPORT_REPORT_HINT, { cause });
      }
    });
  }

  async function signInFromForm(): Promise<void> {
    const { memberIdentifier, memberPassword } = elements;
    const request = { identifier: plainIdentifier(memberIdentifier.value), password: memberPassword.value };
    // Not as an error: the lookup does not know this text and would replace it.
    if (!request.identifier || !request.password) return messages.showMemberMessage('请输入邮箱或账号和密码。');
    try {
      await signIn(request);
      memberPassword.value = '';
    } catch (error) {
      if (!isMembershipUnreachable(error)) memberPassword.value = '';
      throw error;
    }
  }

  async function signOutFromPanel(): Promise<void> {
    // The button lies just below the dialog's close button. During a sale the host refuses anyway, but not while one starts.
    if (!live.liveRunning && !(await askConfirmation(SHELL_TEXT.logoutConfirm))) return;
    await signOut();
    messages.showMemberMessage('已退出登录。');
  }

  function showSignInHint(hint: SignInHint | null): void {
    if (!hint) return;
    elements.memberIdentifier.value = hint.identifier;
    elements.memberPassword.value = '';
    messages.showMemberMessage(hint.text, hint.tone);
  }

  const shown = (action: () => Promise<void>) => () =>
    action().catch((error: unknown) => messages.showMemberMessage(errorMessage(error), 'error'));

  return {
    signIn,
    signOut,
    reconnectMembershipService,
    /** Into the workbench's own form. */
    showSignInHint,
    listeners: [
      on(elements.membershipLoginForm, 'submit', shown(signInFromForm)),
      on(elements.memberLogout, 'click', () => whileBusy(elements.memberLogout, shown(signOutFromPanel))),
      on(elements.memberRefresh, 'click', shown(reconnectMembershipService)),
      on(elements.memberReconnect, 'click', shown(reconnectMembershipService)),
      on(elements.memberSupportReport, 'click', () => elements.supportReport.click()),
    ],
  };
}
