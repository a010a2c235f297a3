// The subtitle overlay: a transparent window above all others that the streaming software captures.
import type { Display, PageIdentity, PageWindow, Platform } from '../../platform/platform.ts';
import { smallerSize, type Rectangle } from '../../shared/geometry.ts';
import type { OverlayRenderContext, OverlayReply } from '../../shared/host/overlay.ts';
import type { Settings } from '../../shared/host/settings.ts';
import { asRecord } from '../../shared/values.ts';
import { clipCaptionArea } from './caption-area.ts';
import { isAtOrAbove, isSamePlace, resolveOverlayBoundsForDisplay } from './overlay-window-placement.ts';
import { pageFiles } from './page-files.ts';
import { DEFAULT_PROFILE } from './page-security.ts';
import { secureWindow, type PageWatchOptions } from './secure-window.ts';
import { createSubtitleFeed } from './subtitle-feed.ts';

const MINIMUM_SIZE = { width: 640, height: 180 };
/** An empty shape would mean the whole window. */
const SMALLEST_SHAPE = { x: 0, y: 0, width: 1, height: 1 };

export interface OverlayOptions extends PageWatchOptions {
  readonly platform: Pick<Platform, 'lifecycle' | 'windows' | 'displays'>;
  readonly displayForMainWindow: () => Display;
  readonly getSettings: () => Pick<Settings, 'overlayClickThrough' | 'subtitleFontSize'>;
  /** Null while no live session runs. */
  readonly liveSessionId: () => string | null;
  /** Whether a stop of the live session is in progress. */
  readonly isStopping: () => boolean;
  readonly isQuitting: () => boolean;
  /** The seller closed the window, which only hides it. */
  readonly onClosed: () => void;
  /** The overlay page confirmed that it drew an awaited subtitle. */
  readonly onRendered: (context: OverlayRenderContext) => void;
  readonly onPageGone: () => void;
}

type Sender = Pick<PageIdentity, 'topFrame'>;

/** Its operations accept unchecked values from a page. The caller must check which window may call them. */
export function createOverlayControl(options: OverlayOptions) {
  const { platform, displayForMainWindow, getSettings, log } = options;
  const files = pageFiles(platform.lifecycle);
  let current: PageWindow | null = null;
  let captionArea: Rectangle | null = null;
  let showWhenReady = false;
  /**
   * The last move by the host. Until the seller touches the overlay, it belongs where it was before. It returns there with the
   * main window, or `withDisplays` if only they had changed.
   */
  let displaced: { readonly from: Rectangle; readonly to: Rectangle; readonly withDisplays: boolean } | null = null;
  /**
   * Where the seller has dropped it. When that display becomes smaller or goes, Windows itself moves and shrinks the window,
   * often before the host hears of the change, and leaves it so.
   */
  let home: { bounds: Rectangle; display: Display; mainDisplay: string; isGone: boolean } | null = null;
  let boundsAtCrash: Rectangle | undefined;

  const feed = createSubtitleFeed({
    savedFontSize: () => getSettings().subtitleFontSize,
    isOnAir: (sessionId) => current?.visible === true && sessionId === options.liveSessionId() && !options.isStopping(),
  });

  const pushLatestPayload = () => current?.send('onOverlayPayload', feed.latest());

  /**
   * If the window can be shaped, only the caption receives mouse input. Otherwise the whole window does, or none of it.
   */
  function applyOverlayMousePolicy(): void {
    if (!current) return;
    const { canShape } = platform.windows;
    try {
      if (canShape && captionArea) current.setShape(captionArea);
    } catch (error) {
      // Without a shape, the invisible rest of the window would block the clicks meant for the programs below.
      current.setClickThrough(true);
      throw error;
    }
    current.setClickThrough(getSettings().overlayClickThrough || (canShape && !captionArea));
  }

  function setCaptionArea(area: Rectangle | null): void {
    captionArea = area;
    applyOverlayMousePolicy();
  }

  /** Null unless the display there has just become again what it was, and the main window is where it was. */
  function regainedHome(): Rectangle | null {
    if (!home) return null;
    const { id, workArea } = platform.displays.matching(home.bounds);
    const wasGone = home.isGone;
    home.isGone = id !== home.display.id || !isSamePlace(workArea, home.display.workArea);
    return wasGone && !home.isGone && displayForMainWindow().id === home.mainDisplay ? home.bounds : null;
  }

  /**
   * It belongs on the main window's display. Until the seller drags it, that is where it would open now, clear of the buttons
   * there. Only a taskbar that goes leaves it higher. When only the displays have changed, it stays where he has dragged it.
   */
  function positionOverlay(window: PageWindow, reason: string): void {
    const shown = window.bounds();
    const lastMove = displaced && isSamePlace(shown, displaced.to) ? displaced : null;
    const displaysChanged = reason === 'displays-changed';
    const currentBounds = (displaysChanged && regainedHome()) || (lastMove?.from ?? shown);
    const withDisplays = home !== null && displaysChanged && (lastMove?.withDisplays ?? true);
    const { id, workArea } = withDisplays ? platform.displays.matching(currentBounds) : displayForMainWindow();
    const opening = resolveOverlayBoundsForDisplay({ workArea }).bounds;
    const keepsPlace = home !== null || isAtOrAbove(shown, opening);
    const bounds = keepsPlace ? resolveOverlayBoundsForDisplay({ workArea, currentBounds }).bounds : opening;
    const repositioned = !isSamePlace(bounds, shown);
    if (repositioned) {
      window.setBounds(bounds);
      displaced = home && { from: currentBounds, to: bounds, withDisplays };
    }
    log('overlay.display_placement', { reason, repositioned, targetDisplayId: id, bounds });
  }

  function reveal(window: PageWindow, reason: string): void {
    positionOverlay(window, reason);
    window.show({ focus: false });
  }

  function followEvents(window: PageWindow): void {
    window.on('readyToShow', () => {
      if (showWhenReady) reveal(window, 'ready-to-show');
      showWhenReady = false;
    });
    window.on('loaded', pushLatestPayload);
    window.on('shown', pushLatestPayload);
    window.on('hidden', () => setCaptionArea(null));
    window.on('pageGone', () => {
      boundsAtCrash = window.bounds();
      setCaptionArea(null);
      options.onPageGone();
    });
    window.on('dropped', () => {
      const bounds = window.bounds();
      const display = platform.displays.matching(bounds);
      home = { bounds, display, mainDisplay: displayForMainWindow().id, isGone: false };
    });
    window.on('resized', () => {
      setCaptionArea(null);
      pushLatestPayload();
    });
    window.on('closing', (keep) => {
      if (options.isQuitting()) return;
      keep();
      window.hide();
      options.onClosed();
    });
    window.on('closed', () => (current = null));
  }

  function createOverlayWindow(show = false): PageWindow {
    const { workArea } = displayForMainWindow();
    const { bounds } = resolveOverlayBoundsForDisplay({ workArea, currentBounds: boundsAtCrash });
    const window = platform.windows.create({
      role: 'overlay',
      profile: DEFAULT_PROFILE,
      title: '汀帆同传字幕',
      icon: files.icon,
      bridge: files.hostBridge,
      bounds,
      minimumSize: smallerSize(MINIMUM_SIZE, bounds),
      transparent: true,
      alwaysOnTop: 'floating',
    });
    current = window;
    showWhenReady = show;
    setCaptionArea(null);
    followEvents(window);
    secureWindow(window, files.overlayPage, options);
    return window;
  }

  return Object.freeze({
    /** Null before it is created and after it has closed. */
    window: () => current,
    createOverlayWindow,
    applyOverlayMousePolicy,

    /** A hidden overlay is placed when it is next shown. */
    followMainWindow(reason: string): void {
      if (current?.visible) positionOverlay(current, reason);
    },

    setOverlayVisible(visible: boolean): { visible: boolean } {
      showWhenReady &&= visible;
      if (!current) createOverlayWindow(visible);
      else if (!visible) current.hide();
      else {
        reveal(current, 'visibility-request');
        pushLatestPayload();
      }
      log('overlay.visibility', { visible });
      return { visible };
    },

    updateOverlay(request: unknown, from: Sender): OverlayReply {
      const ticket = feed.update(asRecord(request), from.topFrame);
      pushLatestPayload();
      return { accepted: current !== null, ...ticket };
    },

    confirmOverlayRendered(requestId: unknown, from: Sender): { accepted: boolean } {
      const context = from.topFrame ? feed.confirm(requestId) : null;
      if (context) options.onRendered(context);
      return { accepted: context !== null };
    },

    setOverlayInteractiveBounds(bounds: unknown): { accepted: boolean } {
      if (!current?.visible) return { accepted: false };
      setCaptionArea(clipCaptionArea(bounds, current.contentSize()));
      // A desktop without translucency would show the last caption's outline as a blank bar.
      if (!captionArea && platform.windows.canShape) current.setShape(SMALLEST_SHAPE);
      return { accepted: true };
    },
  });
}

export type OverlayControl = ReturnType<typeof createOverlayControl>;
