// The main control window. Closing it ends the application, and the other windows follow its display.
import type { Display, PageWindow, Platform, WindowEvents } from '../../platform/platform.ts';
import { smallerSize, type Rectangle, type Size } from '../../shared/geometry.ts';
import type { Timer, Timers } from '../../shared/timers.ts';
import { clamp } from '../../shared/values.ts';
import { appName } from '../about-application.ts';
import {
  DEFAULT_BOTTOM_MARGIN,
  DEFAULT_OVERLAY_SIZE,
  isBoundsFullyWithinWorkArea,
  isAtOrAbove,
} from './overlay-window-placement.ts';
import { pageFiles } from './page-files.ts';
import { DEFAULT_PROFILE } from './page-security.ts';
import { secureWindow, type PageWatchOptions } from './secure-window.ts';

const PREFERRED_SIZE = { width: 1280, height: 840 };
const MINIMUM_SIZE = { width: 1100, height: 680 };
/** What the largest subtitles take at the foot of the display, without the window's lowest 36 px, which hold no button. */
const SUBTITLE_ROOM = DEFAULT_BOTTOM_MARGIN + DEFAULT_OVERLAY_SIZE.height - 36;
/** The system first moves the windows itself, above all a maximized one. */
const DISPLAYS_SETTLED_MS = 1000;
/** Half of a title bar. The frame of a maximized window lies outside its display by less. */
const TITLE_BAR_MIDDLE = 16;
/** As much of the title bar as a seller can drag, also beside its buttons. */
const HANDLE_WIDTH = 200;

/**
 * Centred, but as far as the display allows above the subtitles, which would cover the stop button. On a display of at most
 * 1003 px it stands at the foot, because the live screen keeps its buttons below the subtitles there (`device-height` in
 * live.css). Such a display leaves up to 133 px beside a small taskbar, and the next higher one, of 1024 px, at least 136.
 */
function placeOn(workArea: Rectangle, size: Size): Rectangle {
  const { width, height } = smallerSize(size, workArea);
  const spare = workArea.height - height;
  const x = workArea.x + Math.round((workArea.width - width) / 2);
  const top = spare < 135 ? spare : clamp(spare - SUBTITLE_ROOM, 0, Math.round(spare / 2));
  return { x, y: workArea.y + top, width, height };
}

export interface MainWindowOptions extends PageWatchOptions {
  readonly platform: Pick<Platform, 'lifecycle' | 'windows' | 'displays'>;
  readonly timers: Timers;
  readonly isQuitting: () => boolean;
  readonly onClosing: WindowEvents['closing'];
  /** Called on every move, also by the system or the host after the displays have changed. */
  readonly onMoved: (reason: 'displays-changed' | 'main-window-moved') => void;
  /** The window has a new page, and what the old one held is gone. */
  readonly onReloaded: () => void;
  readonly onPageGone: () => void;
}

export function createMainWindowControl(options: MainWindowOptions) {
  const { lifecycle, windows, displays } = options.platform;
  const files = pageFiles(lifecycle);
  let current: PageWindow | null = null;
  let displaysSettled: Timer | null = null;
  /** Of the display on which the seller has last dropped it. His place holds only there. */
  let chosenWidth = 0;

  /** With `show` the window appears once its page is ready, never blank. */
  function createMainWindow(show = true): PageWindow {
    const { workArea } = displays.primary();
    const window = windows.create({
      role: 'main',
      profile: DEFAULT_PROFILE,
      title: appName,
      icon: files.icon,
      bridge: files.hostBridge,
      bounds: placeOn(workArea, PREFERRED_SIZE),
      minimumSize: smallerSize(MINIMUM_SIZE, workArea),
    });
    current = window;
    let hasLoaded = false;
    if (show) window.on('readyToShow', () => window.show());
    window.on('closing', options.onClosing);
    window.on('moved', () => {
      options.onMoved(displaysSettled ? 'displays-changed' : 'main-window-moved');
      // The seller may be dragging it already, and it would slip from his hand.
      if (displaysSettled) followDisplays();
    });
    window.on('dropped', () => bringIntoView({ dropped: true }));
    // Windows 11 minimizes the windows of a display that is unplugged, and they come back in their old size.
    window.on('restored', followDisplays);
    window.on('loaded', () => {
      if (hasLoaded) options.onReloaded();
      hasLoaded = true;
    });
    window.on('pageGone', options.onPageGone);
    window.on('closed', () => {
      if (current !== window) return;
      current = null;
      if (!options.isQuitting() && process.platform !== 'darwin') lifecycle.quit();
    });
    secureWindow(window, files.mainPage, options);
    return window;
  }

  /**
   * The seller may let it hang over an edge, but must be able to drag it, and to reach its foot. Whoever has just dropped it
   * can drag it. On a display where he has chosen no place, it stands where it would open, unless it is maximized or snapped.
   */
  function bringIntoView({ dropped = false } = {}): void {
    if (!current) return;
    const bounds = current.bounds();
    const titleBar = { ...bounds, y: bounds.y + TITLE_BAR_MIDDLE, height: 1 };
    const { workArea } = displays.matching(titleBar);
    const x = clamp(workArea.x, bounds.x, bounds.x + bounds.width - HANDLE_WIDTH);
    const handle = { ...titleBar, x, width: HANDLE_WIDTH };
    const fits = bounds.height <= workArea.height + 2 * TITLE_BAR_MIDDLE;
    const canDrag = dropped || isBoundsFullyWithinWorkArea(handle, workArea);
    if (dropped) chosenWidth = workArea.width;
    const opening = placeOn(workArea, PREFERRED_SIZE);
    const isUsualWidth = [opening.width, chosenWidth].some((width) => Math.abs(bounds.width - width) <= 2);
    const isSnapped = !isUsualWidth || bounds.height > PREFERRED_SIZE.height + 2;
    if (chosenWidth !== workArea.width && !isSnapped && !isAtOrAbove(bounds, opening)) current.setBounds(opening);
    else if (!fits || !canDrag) current.setBounds(placeOn(workArea, bounds));
    // A vertical display is often narrower than the minimum size, and the seller could not bring the right end in himself.
    else if (bounds.width > workArea.width + 2 * TITLE_BAR_MIDDLE)
      current.setBounds({ ...bounds, x: workArea.x, width: workArea.width });
  }

  /** Its display may be gone, or smaller. */
  function followDisplays(): void {
    options.timers.clearTimer(displaysSettled);
    displaysSettled = options.timers.setTimer(() => {
      bringIntoView();
      // That move has set another.
      options.timers.clearTimer(displaysSettled);
      displaysSettled = null;
    }, DISPLAYS_SETTLED_MS);
  }

  return Object.freeze({
    /** Null before it is created and after it has closed. */
    window: () => current,
    createMainWindow,
    /** Another window must be open meanwhile, because closing the last one ends the application. */
    replaceMainWindow(): void {
      const old = current;
      current = null;
      old?.destroy();
      createMainWindow();
    },
    followDisplays,
    displayForMainWindow: (): Display => (current ? displays.matching(current.bounds()) : displays.primary()),
  });
}

export type MainWindowControl = ReturnType<typeof createMainWindowControl>;
