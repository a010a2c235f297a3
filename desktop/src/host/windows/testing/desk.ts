// The host's windows on an in-memory desktop with two displays, wired as in the host.
import type { TestContext } from 'node:test';
import { createMemoryPlatform, type MemoryPlatformOptions } from '../../../platform/testing/memory-platform.ts';
import type { OverlayRenderContext } from '../../../shared/host/overlay.ts';
import { ManualClock } from '../../../shared/testing/manual-clock.ts';
import type { PlainRecord } from '../../../shared/values.ts';
import { createMainWindowControl } from '../main-window.ts';
import { createOverlayControl } from '../overlay-window.ts';
import { createRiskReminder } from '../risk-reminder.ts';
import { builtAppPath } from './built-app-path.ts';

/**
 * This area spans x from -2560 to 0, where the laptop's begins, so windows on this display have
 * negative x coordinates.
 */
export const SIDE_AREA = { x: -2560, y: 40, width: 2560, height: 1400 };

/**
 * Options given in desktop replace the defaults key by key. A test that passes displays gets only
 * its own displays, not these two as well.
 */
export function createDesk(t: TestContext, desktop: Partial<MemoryPlatformOptions> = {}) {
  const appPath = builtAppPath(t);
  const platform = createMemoryPlatform({
    userData: appPath,
    appPath,
    displays: [
      { id: 'laptop', workArea: { x: 0, y: 0, width: 1366, height: 728 } },
      { id: 'side', workArea: SIDE_AREA },
    ],
    ...desktop,
  });
  const clock = new ManualClock();
  // The windows read this object through functions, at the moment they need a value. A test can
  // therefore set host.quitting or host.sessionId halfway through, and the next call sees it.
  const host = {
    settings: { overlayClickThrough: false, subtitleFontSize: 40 },
    sessionId: 'desktop-1' as string | null,
    stopping: false,
    quitting: false,
    metricsFlushes: 0,
    records: [] as [type: string, detail?: PlainRecord][],
    rendered: [] as OverlayRenderContext[],
  };
  const common = {
    platform,
    log: (type: string, detail?: PlainRecord) => void host.records.push([type, detail]),
    onPageGone() {},
    flushMetrics: () => host.metricsFlushes++,
    isQuitting: () => host.quitting,
  };
  // The overlay is declared further down, since it needs displayForMainWindow from the main
  // window. The function reads it only when called, so the main window must not report a move
  // while it is being created.
  const onMoved = (reason: string) => overlay.followMainWindow(reason);
  // The main window and the reminder share one manual clock, so a single advance moves the timers
  // of both.
  const main = createMainWindowControl({ ...common, timers: clock, onMoved, onClosing() {}, onReloaded() {} });
  const { displayForMainWindow } = main;
  const overlay = createOverlayControl({
    ...common,
    displayForMainWindow,
    getSettings: () => host.settings,
    onClosed() {},
    liveSessionId: () => host.sessionId,
    isStopping: () => host.stopping,
    onRendered: (context) => void host.rendered.push(context),
  });
  platform.displays.onChange(() => {
    overlay.followMainWindow('displays-changed');
    main.followDisplays();
  });
  const reminder = createRiskReminder({ ...common, windows: platform.windows, displayForMainWindow, timers: clock });
  /** Lets pending page loads finish. */
  const loaded = () => clock.advance(0);
  // A test that writes through log adds to the same host.records as the windows do, which keeps
  // the order between them.
  return { platform, clock, host, log: common.log, main, overlay, reminder, loaded };
}
