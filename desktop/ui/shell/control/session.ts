// Starting, holding, correcting and stopping a session.
import { setValue } from '../../dom/update.ts';
import { SESSION_REFUSALS } from '../../messages/session-refusals.ts';
import { SERVICE_NOT_SAVED } from '../snapshot/checks.ts';
import type { ControlPorts } from './control-ports.ts';
import type { ShellControl } from './shell-control.ts';

export function sessionControl(ports: ControlPorts) {
  const { host, elements, state, session, account, workbench, getSnapshot, notifyShell } = ports;
  const { lastSession } = state;

  /** The host's answer also repeats a platform stop that the service has not confirmed yet. */
  async function refreshSettlement(): Promise<void> {
    const context = state.account.capturePageContext();
    const hosted = await host.getHostedStatus();
    if (!state.account.isPageContextCurrent(context)) return;
    // No answer means that nothing is left to settle: something else has confirmed the stop meanwhile.
    const unsettledId = lastSession.hostedStopStatus?.id ?? null;
    const { id, state: hostedStopState } = hosted ?? { id: unsettledId, state: 'CLOSED' };
    lastSession.noteHostedStopState({ hostedStopSessionId: id, hostedStopState });
  }

  return {
    async quote() {
      const { hourlyLow, hourlyHigh, yuan } = getSnapshot().balance;
      return { hourlyLow, hourlyHigh, balanceYuan: yuan, confirmation: 'native', reservationYuan: null };
    },
    async start() {
      await account.settingsMutationChain();
      if (state.service.unsavedServiceAccountId !== null) throw new Error(SERVICE_NOT_SAVED);
      lastSession.dismissSummary();
      await session.startLiveTranslation();
    },
    async stop() {
      await workbench.requestStop('user');
      await refreshSettlement();
    },
    async setInputHeld(held, pressedAtMs) {
      // The workbench's pause has ended the session object, and letting the input go would not bring it back.
      if (!held && state.live.translationPaused) return session.toggleTranslationPause();
      if (!state.live.setInputHeld(held, pressedAtMs)) return;
      workbench.renderPauseButton();
      notifyShell();
    },
    async correctCurrent(source, target, persist) {
      const { correctionAllowed, correctionHint } = getSnapshot();
      // The sale may have ended behind the open dialog, and the hint would then read as if the correction were kept.
      const hasEnded = !state.live.liveRunning && state.settings.loaded.apiSource === 'byok';
      if (!correctionAllowed) throw new Error(hasEnded ? SESSION_REFUSALS.correctionWithoutSession : correctionHint);
      if (!persist) throw new Error('本场纠正沿用停播后待确认流程，请在待确认中决定是否保留。');
      setValue(elements.liveCorrectionSource, source);
      setValue(elements.liveCorrectionTarget, target);
      const { applied, message } = await session.submitLiveCorrection();
      if (!applied) throw new Error(message || '本场纠正未完成，请重试。');
    },
  } satisfies Partial<ShellControl>;
}
