// The stop of a live session, or of a start that has not gone live yet.
import { SESSION_REFUSALS } from '../../messages/session-refusals.ts';
import { isWalletStopReason, sessionStopMessage, type StopReason } from '../../messages/session-stop.ts';
import type { ControlContext } from './control-ports.ts';
import { acknowledgeSourceWitnessStop, refreshMemory, refreshProductKnowledge, stopHostSession } from './host-stop.ts';
import { stopTexts } from './stop-texts.ts';

/** The start itself ends at its next check. */
async function cancelStart(ctx: ControlContext, reason: StopReason): Promise<void> {
  const { workbench, messages } = ctx;
  const { live } = ctx.state;
  workbench.clearTranslationHistory();
  if (!live.liveStarting && !live.runtimeSessionId) return;
  const { confirmed } = await stopHostSession(ctx, reason);
  live.endSession();
  live.releaseSessionId();
  workbench.setRuntimeState('idle', '未运行');
  if (confirmed) messages.showWorkbenchMessage('已取消启动并安全停止。', 'success');
  else messages.showWorkbenchMessage(SESSION_REFUSALS.stopUnconfirmed, 'error');
  await acknowledgeSourceWitnessStop(ctx, confirmed);
}

async function closeSession(ctx: ControlContext, reason: StopReason): Promise<void> {
  const { workbench, panels, messages } = ctx;
  const { live } = ctx.state;
  const leftSpeech = ctx.currentSession()?.leftSpeech ?? false;
  // It counts the history rows, which go next.
  const summary = reason === 'user' && live.liveRunning ? workbench.buildSessionEndSummary() : null;
  // The bridge keeps the order, so the host has the last sentences before it closes the history.
  void ctx.currentSession()?.flushHistory();
  workbench.clearTranslationHistory();
  live.endSession();
  const hostStop = await stopHostSession(ctx, reason);
  const { confirmed, correctionReview } = hostStop;
  await refreshProductKnowledge(ctx);
  panels.clearChatFeed('stop');
  workbench.markCorrectionRisk(false);
  if (correctionReview.saved > 0) await refreshMemory(ctx);
  const { message, tone, readiness } = stopTexts(reason, hostStop, leftSpeech);
  live.releaseSessionId();
  panels.scheduleMemoryUsageRefresh();

  workbench.setRuntimeState('idle', '未运行');
  if (confirmed) workbench.showSessionStatus('已安全停止', '没有活动接口会话');
  else workbench.showSessionStatus('译音与字幕已停止', '会话停止尚未确认');
  messages.showWorkbenchMessage(message, tone);
  workbench.setReadiness(confirmed ? 'stopped' : 'error', readiness);
  if (summary) workbench.showSessionEnd(summary);
  await acknowledgeSourceWitnessStop(ctx, confirmed);
}

export async function stopLiveTranslation(ctx: ControlContext, reason: StopReason): Promise<void> {
  const { live } = ctx.state;
  if (live.translationPauseGate.stopping) {
    // A resume would otherwise go on for as long as a dead line keeps it waiting. A pause shows its own failure.
    const cut = ctx.currentSession()?.pause();
    await Promise.allSettled([cut, live.translationPauseGate.waitForStop()]);
  }
  live.beginStop(sessionStopMessage(reason), ctx.epochNow());
  if (!live.liveRunning && !live.currentSession) return cancelStart(ctx, reason);
  // With an empty wallet the button stays enabled: a second press ends the audio that is still playing.
  if (!isWalletStopReason(reason)) ctx.workbench.showStopping();
  try {
    await ctx.currentSession()?.stop(reason);
  } finally {
    await closeSession(ctx, reason);
  }
}
