// One window of the Electron platform, locked to the page that the host loads into it.
import { pathToFileURL } from 'node:url';
import { BrowserWindow, Menu } from 'electron';
import { smallerSize, type Rectangle } from '../../shared/geometry.ts';
import { heldBack, Listeners } from '../listeners.ts';
import type { PageWindow, WindowEvents, WindowOptions } from '../platform.ts';
import { EVENT_CHANNEL } from './channels.ts';

const TRANSPARENT = { transparent: true, frame: false, hasShadow: false, backgroundColor: '#00000000' };
const NOTICE = {
  focusable: false,
  skipTaskbar: true,
  resizable: false,
  movable: false,
  minimizable: false,
  maximizable: false,
};

/** Some releases of Electron never raise "ready-to-show" for some windows, which would then stay hidden for good. */
const READY_AFTER_LOAD_MS = 1000;

function nativeOptions(options: WindowOptions, session: Electron.Session): Electron.BrowserWindowConstructorOptions {
  return {
    ...options.bounds,
    ...(options.minimumSize && { minWidth: options.minimumSize.width, minHeight: options.minimumSize.height }),
    ...(options.icon && { icon: options.icon }),
    ...(options.transparent && TRANSPARENT),
    ...(options.notice && NOTICE),
    title: options.title,
    show: false,
    autoHideMenuBar: true,
    webPreferences: {
      session,
      ...(options.bridge && { preload: options.bridge }),
      javascript: options.scripts ?? true,
      contextIsolation: true,
      sandbox: true,
      nodeIntegration: false,
      webSecurity: true,
      webviewTag: false,
      spellcheck: false,
      navigateOnDragDrop: false,
      safeDialogs: true,
      // A seller minimizes the main window while its page goes on listening and speaking.
      backgroundThrottling: false,
      autoplayPolicy: 'no-user-gesture-required',
    },
  };
}

export class ElectronWindow implements PageWindow {
  static readonly #byPage = new WeakMap<Electron.WebContents, ElectronWindow>();

  static showing(page: Electron.WebContents | null): ElectronWindow | undefined {
    return page ? ElectronWindow.#byPage.get(page) : undefined;
  }

  readonly #events = new Listeners<WindowEvents>();
  readonly on = this.#events.on;
  readonly options: WindowOptions;
  readonly role: string;
  readonly native: BrowserWindow;
  address = '';

  constructor(options: WindowOptions, session: Electron.Session) {
    this.options = options;
    this.role = options.role;
    this.native = new BrowserWindow(nativeOptions(options, session));
    // Some window managers forget it of a window that they have not shown yet.
    if (options.alwaysOnTop) this.native.on('show', () => this.native.setAlwaysOnTop(true, options.alwaysOnTop));
    // Showing the desktop also minimizes the subtitles, which the viewers go on reading.
    if (options.alwaysOnTop) this.native.on('minimize', () => this.native.showInactive());
    ElectronWindow.#byPage.set(this.native.webContents, this);
    this.#lockPage();
    this.#offerEditMenu();
    this.#forwardEvents();
  }

  get destroyed() {
    return this.native.isDestroyed();
  }

  get visible() {
    return !this.destroyed && this.native.isVisible();
  }

  load(file: string) {
    return this.#open(pathToFileURL(file).href);
  }

  loadMarkup(html: string) {
    return this.#open(`data:text/html;charset=utf-8,${encodeURIComponent(html)}`);
  }

  async evaluate(script: string): Promise<unknown> {
    return this.native.webContents.executeJavaScript(script);
  }

  show({ focus = true } = {}) {
    if (focus) this.#ifOpen?.show();
    else this.#ifOpen?.showInactive();
  }

  hide() {
    this.#ifOpen?.hide();
  }

  present() {
    if (this.#ifOpen?.isMinimized()) this.native.restore();
    // Shown once more, a window that the seller has snapped to half of the screen goes back to its earlier size and place.
    if (!this.visible) this.#ifOpen?.show();
    this.#ifOpen?.focus();
  }

  destroy() {
    this.#ifOpen?.destroy();
  }

  bounds() {
    return this.native.getBounds();
  }

  setBounds(bounds: Rectangle) {
    const { minimumSize } = this.options;
    // Windows leaves a minimized window its old bounds, but would bring it back as large as a new minimum.
    if (minimumSize && !this.#ifOpen?.isMinimized()) {
      // Its display may have become smaller than that, and would cut off the window's foot.
      const { width, height } = smallerSize(minimumSize, bounds);
      this.#ifOpen?.setMinimumSize(width, height);
    }
    this.#ifOpen?.setBounds(bounds, false);
    // Windows scales a window once more when it arrives on a display of another scale. The second time it is there already.
    this.#ifOpen?.setBounds(bounds, false);
  }

  contentSize() {
    const { width, height } = this.native.getContentBounds();
    return { width, height };
  }

  setShape(shape: Rectangle | null) {
    this.#ifOpen?.setShape(shape ? [shape] : []);
  }

  setClickThrough(on: boolean) {
    this.#ifOpen?.setIgnoreMouseEvents(on);
  }

  setContentProtection(on: boolean) {
    this.#ifOpen?.setContentProtection(on);
  }

  send(kind: string, payload: unknown) {
    this.#ifOpen?.webContents.send(EVENT_CHANNEL, kind, payload);
  }

  /** Electron throws at any call on a destroyed window. */
  get #ifOpen() {
    return this.destroyed ? null : this.native;
  }

  #open(address: string) {
    this.address = address;
    return this.native.loadURL(address);
  }

  #lockPage() {
    const page = this.native.webContents;
    const stay = (navigation: { url: string; preventDefault(): void }) => {
      if (navigation.url !== this.address) navigation.preventDefault();
    };
    page.on('will-navigate', stay);
    page.on('will-redirect', stay);
    page.on('will-attach-webview', (event) => event.preventDefault());
    page.setWindowOpenHandler(() => ({ action: 'deny' }));
    // WebRTC passes the network filter.
    page.setWebRTCIPHandlingPolicy('disable_non_proxied_udp');
    // Chromium may spell a file address differently from Node ("%7E" and "~"); senders are compared with its spelling.
    page.on('did-navigate', (_event, address) => (this.address = address));
  }

  /** Electron has none, and many sellers paste a key or copy a sentence only by a right click. */
  #offerEditMenu() {
    const page = this.native.webContents;
    page.on('context-menu', (_event, { isEditable, selectionText, editFlags, x, y }) => {
      if (!isEditable && !selectionText.trim()) return;
      const change: Electron.MenuItemConstructorOptions[] = [
        { label: '剪切', enabled: editFlags.canCut, click: () => page.cut() },
        { label: '复制', enabled: editFlags.canCopy, click: () => page.copy() },
        { label: '粘贴', enabled: editFlags.canPaste, click: () => page.paste() },
        { label: '全选', enabled: editFlags.canSelectAll, click: () => page.selectAll() },
      ];
      // The menu key opens it at the caret, wherever the mouse is.
      Menu.buildFromTemplate(isEditable ? change : change.slice(1, 2)).popup({ window: this.native, x, y });
    });
  }

  /** At most once, and not after somebody else has shown the window: by now, it may be meant to stay hidden. */
  #announceReady() {
    const { native } = this;
    let isAwaited = true;
    const announce = () => {
      if (isAwaited && !native.isDestroyed()) this.#events.emit('readyToShow');
      isAwaited = false;
    };
    native.on('show', () => (isAwaited = false));
    native.on('ready-to-show', announce);
    native.webContents.on('did-finish-load', () => setTimeout(announce, READY_AFTER_LOAD_MS));
  }

  #forwardEvents() {
    const { native } = this;
    const events = this.#events;
    this.#announceReady();
    native.on('show', () => events.emit('shown'));
    native.on('hide', () => events.emit('hidden'));
    let place = native.getBounds();
    native.on('move', () => {
      // Windows also calls it a move when a window is minimized or restored. Meanwhile a maximized one tells its smaller bounds.
      if (native.isMinimized()) return;
      const before = place;
      place = native.getBounds();
      if (place.x !== before.x || place.y !== before.y) events.emit('moved');
    });
    // Unlike "move" and "resize", these come once, after a drag.
    native.on('moved', () => events.emit('dropped'));
    native.on('resized', () => events.emit('dropped'));
    native.on('restore', () => events.emit('restored'));
    native.on('resize', () => events.emit('resized'));
    native.on('closed', () => events.emit('closed'));
    native.on('unresponsive', () => events.emit('unresponsive'));
    native.on('responsive', () => events.emit('responsive'));
    native.on('close', (event) => {
      if (heldBack((keep) => events.emit('closing', keep))) event.preventDefault();
    });
    native.webContents.on('did-finish-load', () => events.emit('loaded'));
    native.webContents.on('render-process-gone', (_event, details) => events.emit('pageGone', details));
  }
}
