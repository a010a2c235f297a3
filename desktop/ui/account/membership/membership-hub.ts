// The one way in for a membership snapshot, and for the host's events about the account and its platform session.
import type { HostedEvent } from '../../../src/shared/membership/membership-platform-types.ts';
import type { MembershipEvent, MembershipSnapshot } from '../../../src/shared/membership/membership-types.ts';
import { USER_MESSAGES_BY_CODE } from '../../messages/code-messages.ts';
import { isWalletStopReason, SERVICE_STOP_REASONS, type StopReason } from '../../messages/session-stop.ts';
import { errorText } from '../../messages/user-message.ts';
import { routeRecoveryMessage } from '../../session/routes/route-recovery-message.ts';
import { writeMessage } from '../../state/message-line.ts';
import type { AccountPorts, ComplianceCenter } from '../account-panel-types.ts';

interface HubPorts extends Omit<AccountPorts, 'host'> {
  readonly complianceCenter: Pick<ComplianceCenter, 'reset' | 'refreshAgreements'>;
  /** Runs after the shared records have forgotten the former account. */
  resetAccountScopedUi(): void;
  renderMembership(): void;
  loadMissingProfile(): void;
  /** The service answers again, for the same account. */
  reconnected(): void;
  sessionEnded(): void;
  walletUsedUp(): void;
}

export function createMembershipHub(ports: HubPorts) {
  const { elements, state, messages, workbench, panels, shell, complianceCenter } = ports;

  function applyMembershipState(snapshot: MembershipSnapshot): void {
    const wasUnreachable = state.account.membershipState?.serverReachable === false;
    if (state.keepMembership(snapshot)) ports.resetAccountScopedUi();
    else if (wasUnreachable && snapshot.serverReachable) ports.reconnected();
    // Not only after a change: the start-up has kept its snapshot before it comes here.
    complianceCenter.reset();
    if (snapshot.authenticated) void complianceCenter.refreshAgreements();
    ports.renderMembership();
    if (snapshot.authenticated) ports.loadMissingProfile();
    shell.notifyShell();
  }

  function requestStop(reason: StopReason): void {
    if (isWalletStopReason(reason)) ports.walletUsedUp();
    workbench.requestStop(reason).catch(messages.showFailure);
  }

  function handleMembershipEvent({ kind, detail, state: snapshot }: MembershipEvent): void {
    const mustStop = kind === 'finish-current-sentence-and-stop';
    // First, so that a panel that fails cannot keep a session running.
    if (mustStop && state.live.stoppable) requestStop(`membership_${detail.reasonCode || 'inactive'}`);
    if (mustStop || kind === 'logged-in' || !snapshot.authenticated) {
      state.account.advanceMaterialsAccount();
      state.live.setMaterialsContextSubmitted(false);
    }
    applyMembershipState(snapshot);
    if (kind === 'translation-ended') ports.sessionEnded();
    if (kind === 'session-lost') {
      const notice = errorText(detail.reasonCode, USER_MESSAGES_BY_CODE.SESSION_INVALID);
      state.account.noteSignInLost(notice);
      messages.showMemberMessage(notice, 'error');
    }
    if (kind !== 'wallet-insufficient') panels.refreshMaterials();
  }

  function handleHostedEvent(event: HostedEvent): void {
    state.live.noteHostedEvent(event);
    if (event.sessionId !== state.live.hostedSession?.sessionId) return;
    const recovery = routeRecoveryMessage(event.code);
    const stopReason = SERVICE_STOP_REASONS.get(event.code);
    if (recovery) {
      writeMessage(elements.hostedStatus, recovery);
      // Most connections are replaced without a gap. The seller hears only of the first, and of those that were lost.
      const isLost = state.live.currentSession?.translationRecoveryState.reconnecting === true;
      if (event.code === 'DIRECT_READY' || isLost) messages.showProgress(recovery);
    } else if (stopReason) requestStop(stopReason);
    else if (event.state !== 'ACTIVE' && event.code !== 'HOSTED_STOPPED') requestStop('hosted_connection_stopped');
  }

  return { applyMembershipState, handleMembershipEvent, handleHostedEvent };
}
