// What the window does with the host's events. Each handler also works before the start-up record has arrived.
import type { BridgeEvents } from '../../src/shared/bridge/bridge-events.ts';
import type { Settings } from '../../src/shared/host/settings.ts';
import { LIVE_NOTICES } from '../messages/live-notices.ts';
import type { MainWindow } from './main-window.ts';

type Handler<Kind extends keyof BridgeEvents> = (payload: BridgeEvents[Kind]) => unknown;
type Subscriptions = { [Kind in keyof BridgeEvents]: (listener: Handler<Kind>) => unknown };

function applyChangedSettings({ state, account, workbench }: MainWindow, settings: Settings): void {
  const before = state.settings.currentSettings;
  workbench.noteSettingsSaved(settings);
  account.followSettings(settings);
  workbench.renderClickThrough();
  if (before && workbench.preflightFingerprint(before) !== workbench.preflightFingerprint(settings))
    workbench.invalidatePreflight();
}

async function endSessionAndClose({ state, workbench }: MainWindow): Promise<void> {
  const { sessionStopGate } = state.live;
  try {
    // Another request would cut off the last sentence of a stop that is under way.
    await (sessionStopGate.stopping ? sessionStopGate.waitForStop() : workbench.requestStop());
  } finally {
    window.close();
  }
}

export function subscribeToHostEvents(parts: MainWindow): void {
  const { state, messages, account, workbench, panels } = parts;
  const host: Subscriptions = parts.host;

  function subscribe<Kind extends keyof BridgeEvents>(kind: Kind, handle: Handler<Kind>): void {
    host[kind]((payload) => void Promise.try(handle, payload).catch(messages.showFailure));
  }

  subscribe('onSettingsChanged', (settings) => applyChangedSettings(parts, settings));
  subscribe('onOverlayClosed', async () => {
    // Otherwise the shell would still call it open, and the next start would not open it again.
    await workbench.hideSubtitleOverlay();
    // At the task bar or with Alt+F4, it is easily taken for another window, or for one that only covers the seller's screen.
    if (state.live.runningOrStarting) messages.showWorkbenchMessage(LIVE_NOTICES.subtitlesJustClosed, 'error');
  });
  subscribe('onCloseConfirmed', () => endSessionAndClose(parts));
  subscribe('onMembershipEvent', account.handleMembershipEvent);
  subscribe('onDirectWallet', account.handleDirectWallet);
  subscribe('onHostedEvent', account.handleHostedEvent);
  subscribe('onContextMemoryStatus', account.applyContextMemoryStatus);
  subscribe('onTranslationHistoryWarning', ({ message }) => state.lastSession.setHistorySaveNotice(message));
  subscribe('onPublicChatEvent', panels.applyPublicChatEvent);
  subscribe('onProductKnowledgeEvent', ({ snapshot }) => {
    panels.applyProductKnowledge(snapshot);
    return panels.loadBusinessDashboard();
  });
  subscribe('onMarketComplianceEvent', ({ snapshot }) => panels.applyMarketCompliance(snapshot));
  subscribe('onOperationalWarning', (warning) => {
    state.alerts.noteWarning(warning);
    panels.showOperationsNotice(warning);
  });
  subscribe('onOperationalWarningWithdrawn', ({ code }) => state.alerts.withdraw(code));
  subscribe('onBusinessAssistantEvent', panels.applyBusinessAssistantEvent);
}
