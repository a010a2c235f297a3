// Joins the main window, the overlay and the reminder to each other and to the host, and opens the first.
import { errorMessage } from '../../shared/errors.ts';
import type { HostState } from '../host-state.ts';
import type { HostServices, Logging, PersistentState, SessionServices, WindowControls } from '../services.ts';
import { createCloseQuestion } from '../windows/close-question.ts';
import { wantsPageAgain } from '../windows/crashed-page.ts';
import { createMainWindowControl } from '../windows/main-window.ts';
import { createOverlayControl } from '../windows/overlay-window.ts';
import { installPageSecurity } from '../windows/page-security.ts';
import { createRiskReminder } from '../windows/risk-reminder.ts';

/** Opens no window yet: the bridge handlers need these controls, and must be registered before any page loads. */
export function createWindowControls(
  host: HostState,
  earlier: Logging & PersistentState & SessionServices,
  mainWindowHidden: boolean,
): WindowControls {
  const { platform, log, timers } = host;
  const isQuitting = () => host.quitting;
  const common = { platform, log, isQuitting, flushMetrics: () => void earlier.sessionMetrics.flush() };
  const mainWindow = createMainWindowControl({
    ...common,
    timers,
    onClosing: createCloseQuestion({
      dialogs: platform.dialogs,
      window: host.mainWindow,
      isQuitting,
      liveSessionId: host.liveSessionId,
      onConfirmed: () => host.push('onCloseConfirmed', null),
      quit: platform.lifecycle.quit,
      timers,
    }),
    onMoved: (reason) => overlay.followMainWindow(reason),
    onReloaded: () => void earlier.sessionControl.endPageSession('page_reloaded').catch(logFailure),
    onPageGone: () => void afterMainPageGone().catch(logFailure),
  });
  const { displayForMainWindow } = mainWindow;
  const overlay = createOverlayControl({
    ...common,
    displayForMainWindow,
    getSettings: earlier.settings.current,
    onClosed: () => host.push('onOverlayClosed', null),
    liveSessionId: host.liveSessionId,
    isStopping: () => host.runtimeStopCoordinator.stopping,
    onRendered: (context) => host.push('onOverlayRendered', context),
    onPageGone: () => void afterOverlayPageGone().catch(logFailure),
  });
  platform.displays.onChange(() => {
    overlay.followMainWindow('displays-changed');
    mainWindow.followDisplays();
  });
  const riskReminder = createRiskReminder({ windows: platform.windows, displayForMainWindow, isQuitting, timers });

  function logFailure(error: unknown): void {
    log('window.crash_handling_failed', { message: errorMessage(error) });
  }

  /** The session lived in that page. Nobody else would end its lease and its billing, or clear its last subtitle. */
  async function afterMainPageGone(): Promise<void> {
    // A test run reports the crash itself. The window cannot tell: on Windows a minimized one is not visible either.
    if (host.quitting || mainWindowHidden) return;
    overlay.setOverlayVisible(false);
    const stopped = earlier.sessionControl.endPageSession('page_gone').catch(logFailure);
    const again = await wantsPageAgain(platform.dialogs, 'main', mainWindow.window());
    await stopped;
    if (!again || host.quitting) return platform.lifecycle.quit();
    if (!overlay.window()) overlay.createOverlayWindow();
    mainWindow.replaceMainWindow();
  }

  /** Without its window the overlay is created anew when it is next shown. */
  async function afterOverlayPageGone(): Promise<void> {
    const wasVisible = overlay.window()?.visible;
    overlay.window()?.destroy();
    if (host.quitting || !wasVisible) return;
    if (await wantsPageAgain(platform.dialogs, 'overlay', mainWindow.window())) overlay.setOverlayVisible(true);
    else host.push('onOverlayClosed', null);
  }

  return { mainWindow, overlay, riskReminder };
}

export function openWindows({ platform, log }: HostState, services: HostServices, showMainWindow: boolean): void {
  const { mainWindow, overlay, settings, directGatewayConnection } = services;
  installPageSecurity({
    profiles: platform.profiles,
    mainWindow: mainWindow.window,
    reachableAddresses: () => ({
      directGatewayBaseUrl: directGatewayConnection.baseUrl,
      proxyBaseUrl: settings.current().proxyBaseUrl,
    }),
    log,
  });
  mainWindow.createMainWindow(showMainWindow);
  // Otherwise it opens once the home screen stands.
  if (!showMainWindow) overlay.createOverlayWindow();
}
