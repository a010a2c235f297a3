// Joins the main window, the overlay and the reminder to each other and to the host, and opens the first two.
import type { HostState } from '../host-state.ts';
import type { HostServices, Logging, PersistentState, WindowControls } from '../services.ts';
import { createMainWindowControl } from '../windows/main-window.ts';
import { createOverlayControl } from '../windows/overlay-window.ts';
import { installPageSecurity } from '../windows/page-security.ts';
import { createRiskReminder } from '../windows/risk-reminder.ts';

/** Opens no window yet: the bridge handlers need these controls, and must be registered before any page loads. */
export function createWindowControls(host: HostState, earlier: Logging & PersistentState): WindowControls {
  const { platform, log, timers } = host;
  const isQuitting = () => host.quitting;
  const common = { platform, log, isQuitting, flushMetrics: () => void earlier.sessionMetrics.flush() };
  const mainWindow = createMainWindowControl({ ...common, onMoved: () => overlay.followMainWindow() });
  const { displayForMainWindow } = mainWindow;
  const overlay = createOverlayControl({
    ...common,
    displayForMainWindow,
    getSettings: earlier.settings.current,
    onClosed: () => host.push('onOverlayClosed', null),
    liveSessionId: host.liveSessionId,
    isStopping: () => host.runtimeStopCoordinator.stopping,
    onRendered: (context) => host.push('onOverlayRendered', context),
  });
  const riskReminder = createRiskReminder({ windows: platform.windows, displayForMainWindow, isQuitting, timers });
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
  overlay.createOverlayWindow();
}
