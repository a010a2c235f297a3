// Admits one start at a time, and undoes a start that failed or was cancelled before the next may begin.
import { SingleFlight } from '../../../src/shared/async.ts';
import { errorMessage } from '../../../src/shared/errors.ts';
import type { Timer } from '../../../src/shared/timers.ts';
import { USER_MESSAGES_BY_CODE } from '../../messages/code-messages.ts';
import { SESSION_REFUSALS } from '../../messages/session-refusals.ts';
import { sessionStopMessage, type StopReason } from '../../messages/session-stop.ts';
import { userMessage } from '../../messages/user-message.ts';
import { START_CANCELLED } from '../session-context.ts';
import type { ControlContext } from './control-ports.ts';
import { acknowledgeSourceWitnessStop, refreshProductKnowledge, stopHostSession } from './host-stop.ts';
import { isQuoteDeclined, runStartSteps } from './start-steps.ts';

const STARTUP_FAILED = 'startup_failed';
const ERROR_SHOWN_MS = 1800;

export function createLiveStart(ctx: ControlContext) {
  const { account, workbench, panels, shell, messages, timers } = ctx;
  const { live, service, lastSession } = ctx.state;
  const cleanUp = new SingleFlight<void>();
  let errorTimer: Timer | null = null;
  let stoppedBySeller = false;

  function begin(): void {
    timers.clearTimer(errorTimer);
    stoppedBySeller = false;
    shell.closeOnboardingTour();
    workbench.showWorkspace('anchor');
    live.beginStart();
    // What was complained of before the start would seem to be about it.
    messages.showWorkbenchMessage('');
    account.resetLiveWallet();
    workbench.showStarting();
    workbench.renderLiveTuningStatus();
    workbench.clearSessionViews();
    panels.clearChatFeed('start');
  }

  /** The window's own part of a session that has not come about. */
  async function releaseWindow(): Promise<void> {
    live.endStart();
    account.stopMicrophoneLevelMeter();
    // The host would join our stop to one that is still running, and so miss a session that it has begun since.
    await Promise.allSettled([live.sessionStopGate.waitForStop()]);
    const session = ctx.currentSession();
    // The host must be told also when this fails, and the failure to show is that of the start.
    await Promise.allSettled([session?.stop(STARTUP_FAILED)]);
    void session?.flushHistory();
    live.endSession();
    workbench.renderLiveTuningStatus();
  }

  /** Returns whether the host confirmed its stop. */
  async function releaseHost(): Promise<boolean> {
    const { confirmed } = await stopHostSession(ctx, STARTUP_FAILED);
    await refreshProductKnowledge(ctx);
    live.releaseSessionId();
    panels.scheduleMemoryUsageRefresh();
    account.renderMembershipRecovery();
    return confirmed;
  }

  function showCancelled(confirmed: boolean): void {
    workbench.setRuntimeState('idle', '未运行');
    workbench.showSessionStatus('已取消启动', confirmed ? '会话已安全停止' : '会话停止尚未确认');
  }

  function showFailed(text: string): void {
    workbench.setRuntimeState('error', '启动失败', text);
    workbench.showSessionStatus('未建立', '同传未启动，平台直播不受影响');
    messages.showWorkbenchMessage(text, 'error');
    if (userMessage(text) === USER_MESSAGES_BY_CODE.AGREEMENT_REQUIRED) account.askForAgreements();
    errorTimer = timers.setTimer(() => workbench.setRuntimeState('idle', '未运行'), ERROR_SHOWN_MS);
  }

  async function undo(failure: string): Promise<void> {
    // The seller's stop makes the host refuse the step under way. A stop for another reason leaves that text worth showing.
    const cancelled = live.liveStopRequested && (stoppedBySeller || failure === START_CANCELLED);
    await releaseWindow();
    // A service that hangs holds up the host. By its answer, the seller may have mended what he has read here.
    if (!cancelled) {
      const text = failure || '无法启动真实同传';
      showFailed(text);
      // The window's own checks leave no other trace of a start that they refuse.
      if (!isQuoteDeclined(text)) ctx.events().record('runtime.start_failed', { notice: userMessage(text) });
    }
    const confirmed = await releaseHost();
    if (cancelled) showCancelled(confirmed);
    await acknowledgeSourceWitnessStop(ctx, confirmed);
  }

  async function startLiveTranslation(): Promise<void> {
    // Their failures go to whoever asked for them.
    while (live.sessionStopGate.stopping || cleanUp.running)
      await Promise.allSettled([live.sessionStopGate.waitForStop(), cleanUp.running]);
    if (service.busy) return messages.showWorkbenchMessage(SESSION_REFUSALS.serviceBusy, 'error');
    if (live.runningOrStarting) return;
    try {
      begin();
      // The host refuses the preflight while it has a session open.
      if (lastSession.hostStopUnconfirmed) await stopHostSession(ctx, 'unconfirmed_stop_repeated');
      await runStartSteps(ctx);
    } catch (error) {
      await cleanUp.run(() => undo(errorMessage(error)));
    }
  }

  return {
    startLiveTranslation,
    noteStopReason(reason: StopReason): void {
      stoppedBySeller = sessionStopMessage(reason) === '';
    },
  };
}
