// Pauses translation by ending the session object, and resumes it with a new one; with a live mix it only holds the input. The
// host's session stays open.
import { errorMessage } from '../../../src/shared/errors.ts';
import { SESSION_REFUSALS } from '../../messages/session-refusals.ts';
import type { LiveTranslationSession } from '../live-translation-session.ts';
import type { StartOutcome } from '../start/start-session.ts';
import type { ControlContext } from './control-ports.ts';

const PAUSED = '翻译已暂停；平台直播和公屏继续运行。';
const RESUMED = '翻译已继续，只处理现在开始的新口播；暂停期间内容没有缓存或补译。';

async function pauseLiveTranslation(ctx: ControlContext, session: LiveTranslationSession): Promise<void> {
  const { workbench, messages } = ctx;
  const { live } = ctx.state;
  live.setPaused(true);
  workbench.setRuntimeState('running', '正在暂停翻译');
  workbench.showSessionStatus('正在暂停翻译', '正在丢弃未完成片段；平台直播和公屏继续运行。');
  try {
    await session.pause();
  } catch (error) {
    live.setPaused(false);
    workbench.setRuntimeState('running', '暂停未完成');
    messages.showWorkbenchMessage(SESSION_REFUSALS.pauseFailed, 'error');
    return ctx.events().record('runtime.translation_user_pause_failed', { errorLength: errorMessage(error).length });
  }
  live.detachSession(session);
  if (live.liveStopRequested) return;
  workbench.setRuntimeState('running', '翻译已暂停');
  workbench.showMicrophoneStatus('翻译已暂停', '平台直播和公屏继续；恢复后只接收新的口播。');
  workbench.showSessionStatus('翻译已暂停', '暂停期间不识别、不翻译、不播报、不更新字幕，也不会缓存或补译。');
  messages.showWorkbenchMessage(PAUSED, 'success');
  ctx.events().record('runtime.translation_user_paused');
}

function showResumed(ctx: ControlContext, startupState: StartOutcome): void {
  const { workbench, messages } = ctx;
  workbench.renderLiveTuningStatus();
  workbench.renderPauseButton();
  if (startupState === 'recovering') messages.showWorkbenchMessage(SESSION_REFUSALS.resumedWhileReconnecting, 'error');
  else messages.showWorkbenchMessage(RESUMED, 'success');
  ctx.events().record('runtime.translation_user_resumed', { startupState });
}

function showResumeFailed({ workbench, messages }: ControlContext, failure: string): void {
  workbench.setRuntimeState('running', '翻译仍暂停');
  workbench.showMicrophoneStatus('翻译仍暂停', '平台直播和公屏继续；可再次点击“继续翻译”。');
  workbench.showSessionStatus('继续翻译失败', '没有补译暂停期间内容，平台直播和公屏未受影响。');
  messages.showWorkbenchMessage(`继续翻译失败：${failure || SESSION_REFUSALS.resumeFailed}`, 'error');
}

async function resumeLiveTranslation(ctx: ControlContext): Promise<void> {
  const { workbench } = ctx;
  const { live } = ctx.state;
  workbench.setRuntimeState('running', '正在继续翻译');
  workbench.showSessionStatus('正在重新连接翻译', '只接收此刻之后的新口播，不补译暂停期间内容。');
  const session = ctx.openSession();
  try {
    const outcome = await session.start();
    if (live.liveStopRequested) return;
    live.setPaused(false);
    showResumed(ctx, outcome);
  } catch (error) {
    // The failure to show is that of the resume.
    await Promise.allSettled([session.pause('user_resume_failed')]);
    live.detachSession(session);
    if (!live.liveStopRequested) showResumeFailed(ctx, errorMessage(error));
  }
}

async function pauseOrResume(ctx: ControlContext): Promise<void> {
  const { live } = ctx.state;
  const settings = live.activeSessionSettings;
  if (!live.liveRunning || live.liveStarting || live.liveStopRequested || settings?.outputMode === 'original') return;
  // The shell pauses by holding the input, on every route.
  if (live.inputHeld) {
    live.setInputHeld(false);
    return ctx.messages.showWorkbenchMessage(RESUMED, 'success');
  }
  if (settings?.apiSource === 'platform')
    return ctx.messages.showWorkbenchMessage(SESSION_REFUSALS.platformCannotPause, 'error');
  // The session also plays the seller's own voice to the audience, and would take that along.
  if (settings?.liveMixEnabled) {
    live.setInputHeld(true);
    return ctx.messages.showWorkbenchMessage(PAUSED, 'success');
  }
  const session = ctx.currentSession();
  await (session ? pauseLiveTranslation(ctx, session) : resumeLiveTranslation(ctx));
}

/** A second request joins the one that is running. */
export async function toggleTranslationPause(ctx: ControlContext): Promise<void> {
  try {
    await ctx.state.live.translationPauseGate.stop(() => pauseOrResume(ctx));
  } finally {
    // Not inside the gate: both draw their controls disabled while it is busy.
    ctx.workbench.renderPauseButton();
    ctx.workbench.renderLiveCorrectionAvailability();
  }
}
