// The one way into the stop of a session, and the question that the stop buttons ask first.
import { LatestLifetime } from '../../dom/lifetime.ts';
import { on } from '../../dom/listeners.ts';
import { askConfirmation } from '../../dom/questions.ts';
import { isWalletStopReason, type StopReason } from '../../messages/session-stop.ts';
import { SessionEvents } from '../../session/events/session-events.ts';
import type { Port } from '../workbench-ports.ts';

type Ports = Port<'host', 'recordEvent'> &
  Port<'elements', 'stop' | 'quickStop'> &
  Port<'state', 'live'> &
  Port<'session', 'stopLiveTranslation'> &
  Port<'account', 'resetLiveWallet'> & { renderStopRequested(): void };

export function createStopRequest({ host, elements, state: { live }, session, account, renderStopRequested }: Ports) {
  const question = new LatestLifetime();

  function hurryRunningStop(reason: string): void {
    live.currentSession?.finishStopImmediately();
    if (!isWalletStopReason(reason)) live.currentSession?.interruptWalletAudioDrain();
    const events = new SessionEvents(host, live.activeSessionSettings?.provider ?? 'qwen');
    events.record('runtime.renderer_stop_joined', { reason });
  }

  /** A second request joins the running stop, whose reason stands. */
  function requestStop(reason: StopReason = 'user'): Promise<void> {
    live.noteStopRequested();
    account.resetLiveWallet();
    renderStopRequested();
    if (live.sessionStopGate.stopping) hurryRunningStop(reason);
    return live.sessionStopGate.stop(() => session.stopLiveTranslation(reason));
  }

  async function stopFromCommandBar(): Promise<void> {
    if (live.liveRunning) {
      const confirmed = await askConfirmation('确认停止本场直播翻译吗？平台直播不会因此自动结束。', question.renew());
      if (!confirmed) return;
    }
    await requestStop('user');
  }

  return {
    requestStop,
    /** The page runs on behind the question, so the session can end while it is open. */
    closeObsoleteStopQuestion(): void {
      if (!live.liveRunning) question.end();
    },
    listeners: [elements.stop, elements.quickStop].map((button) => on(button, 'click', stopFromCommandBar)),
  };
}
