// Takes the place of the `electron` module in tests: records what the platform sets up, so that a test can trigger it.
import { EventEmitter } from 'node:events';
import { resolve } from 'node:path';

type Answer<Value> = (value: Value) => void;

export const app = Object.assign(new EventEmitter(), {
  isPackaged: true,
  quits: 0,
  relaunched: undefined as { execPath?: string } | undefined,
  getVersion: () => '1.0.0',
  getAppPath: () => resolve('/programs/汀帆 同传/app'),
  getPath: (name: string) => resolve('/folders', name),
  quit() {
    app.quits++;
  },
  relaunch: (options: object) => void (app.relaunched = options),
});

interface MenuItem {
  readonly label: string;
  readonly enabled: boolean;
  click(): void;
}

export const Menu = {
  current: 'default' as unknown,
  opened: [] as readonly MenuItem[],
  setApplicationMenu: (menu: unknown) => void (Menu.current = menu),
  buildFromTemplate: (items: readonly MenuItem[]) => ({ popup: () => void (Menu.opened = items) }),
};

class FakeSession extends EventEmitter {
  storageWrites = 0;
  #filter: { urls: string[] } | undefined;
  #beforeRequest?: (request: { url: string }, answer: Answer<{ cancel: boolean }>) => void;
  #requestPermission?: (page: unknown, permission: string, answer: Answer<boolean>, details: object) => void;
  #checkPermission?: (page: unknown, permission: string, origin: string, details: object) => boolean;

  readonly webRequest = {
    onBeforeRequest: (...values: [never] | [{ urls: string[] }, never]) => {
      [this.#filter, this.#beforeRequest] = values.length === 2 ? values : [undefined, values[0]];
    },
  };

  setPermissionRequestHandler(handler: never) {
    this.#requestPermission = handler;
  }

  setPermissionCheckHandler(handler: never) {
    this.#checkPermission = handler;
  }

  setDevicePermissionHandler() {}

  async setProxy() {}

  flushStorageData() {
    this.storageWrites++;
  }

  /** As in Electron, a request that the filter does not match passes without a question. */
  async allowsRequest(url: string): Promise<boolean> {
    if (this.#filter?.urls.every((pattern) => !pattern.startsWith(new URL(url).protocol))) return true;
    return new Promise((answer) => this.#beforeRequest?.({ url }, ({ cancel }) => answer(!cancel)));
  }

  /** Electron has two handlers, and asks one or the other depending on the feature. */
  async permits(page: unknown, permission: string, details: object) {
    const requested = await new Promise((answer) => this.#requestPermission?.(page, permission, answer, details));
    return { requested, checked: this.#checkPermission?.(page, permission, '', details) };
  }
}

export const session = { defaultSession: new FakeSession() };

interface WindowOptions {
  readonly minWidth?: number;
  readonly minHeight?: number;
  readonly webPreferences?: { readonly backgroundThrottling?: boolean };
}

export class BrowserWindow extends EventEmitter {
  static latest: BrowserWindow;
  readonly ignoreMouseCalls: unknown[][] = [];
  destroyed = false;
  shown = false;
  focused = false;
  snapped = false;
  onTop = false;
  minimized = false;
  bounds = { x: 0, y: 0, width: 0, height: 0 };
  readonly webContents = Object.assign(new EventEmitter(), {
    getURL: () => '',
    openWindow: (): unknown => 'opened',
    setWindowOpenHandler(handler: () => unknown) {
      this.openWindow = handler;
    },
    setWebRTCIPHandlingPolicy() {},
  });

  readonly #options: WindowOptions;
  #minimum: readonly [width: number, height: number];

  constructor(options: WindowOptions) {
    super();
    this.#options = options;
    this.#minimum = [options.minWidth ?? 0, options.minHeight ?? 0];
    BrowserWindow.latest = this;
    app.emit('browser-window-created', {}, this);
  }

  isDestroyed() {
    return this.destroyed;
  }

  /** Electron slows down the page of a window that nobody sees, unless told otherwise. */
  get slowed() {
    return this.minimized && this.#options.webPreferences?.backgroundThrottling !== false;
  }

  isMinimized() {
    return this.minimized;
  }

  /** On Windows a minimized one is not visible either. */
  isVisible() {
    return this.shown && !this.minimized;
  }

  getBounds() {
    return this.bounds;
  }

  async loadURL() {}

  /** As on Windows, a visible window that is snapped to a side of the screen loses its place there. */
  show() {
    if (this.isVisible()) this.snapped = false;
    this.showInactive();
  }

  /** As on Windows, it comes back where it was, but at least as large as its minimum is by now. */
  restore() {
    this.minimized = false;
    this.setBounds(this.bounds);
  }

  focus() {
    this.focused = this.isVisible();
  }

  showInactive() {
    this.shown = true;
    this.emit('show');
  }

  setMinimumSize(...minimum: [width: number, height: number]) {
    this.#minimum = minimum;
  }

  /**
   * Left of the primary display lies one of 150 %. As on Windows, a window that arrives there is scaled once more, and a
   * minimized one ignores its new bounds.
   */
  setBounds(bounds: typeof this.bounds) {
    if (this.minimized) return;
    const scaleOf = ({ x }: typeof bounds) => (x < 0 ? 1.5 : 1);
    const growth = scaleOf(bounds) / scaleOf(this.bounds);
    const [width, height] = this.#minimum;
    this.bounds = {
      ...bounds,
      width: Math.max(width, bounds.width * growth),
      height: Math.max(height, bounds.height * growth),
    };
  }

  /** As on Linux, a window that is not on the screen yet stays as it is. */
  setAlwaysOnTop(on: boolean) {
    if (this.shown) this.onTop = on;
  }

  setIgnoreMouseEvents(...values: unknown[]) {
    this.ignoreMouseCalls.push(values);
  }
}

export const ipcMain = { handle() {} };

/** The seller closes each box by its cross or with Escape. */
export const dialog = {
  showMessageBox: async ({ cancelId }: { cancelId: number }) => ({ response: cancelId }),
  showOpenDialog: async (_options: { defaultPath?: string }) => ({ canceled: true, filePaths: [] as string[] }),
};

// Imported by the platform, but not reached by any test.
export const nativeTheme = {};
export const powerSaveBlocker = {};
export const safeStorage = {};
export const screen = {};
export const shell = {};
