// The platform for the sellers' Windows machines: a thin layer over Electron.
import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import {
  app,
  dialog,
  ipcMain,
  Menu,
  powerSaveBlocker,
  nativeTheme,
  safeStorage,
  screen,
  session,
  shell,
} from 'electron';
import { heldBack, Listeners } from '../listeners.ts';
import type * as Desktop from '../platform.ts';
import { createRequestRouter } from '../request-router.ts';
import { REQUEST_CHANNEL } from './channels.ts';
import { ElectronWindow } from './page-window.ts';
import { removeAbandonedCopies } from './portable-copies.ts';
import { isRequestAllowed } from './request-filter.ts';

const CLIPBOARD_WRITE = 'clipboard-sanitized-write';

/**
 * WebTransport and WebRTC over TCP pass the request filter, but they end at a proxy that is not there. The pages only use
 * WebSockets, which go past it. Of two rules the later one counts; the first one stands for the loopback address, which
 * Chromium would otherwise let past.
 */
const ONLY_WEB_SOCKETS = { proxyRules: 'http://127.0.0.1:9', proxyBypassRules: '<-loopback>,ws://*,wss://*' };

/** Chromium itself waits for seconds, or minutes after many changes. What was not written, a killed program loses. */
const PAGE_STORAGE_WRITE_MS = 1000;

/** By then the home screen stands, and the disk is free. */
const PORTABLE_CLEANUP_DELAY_MS = 60_000;

/** Switches off the defaults of Electron that can end a live session, hide a fault or betray a password. */
function removeDefaults(): void {
  // Other programs set it for the whole computer. With "0", Node takes any certificate, and so sends keys to anybody.
  delete process.env.NODE_TLS_REJECT_UNAUTHORIZED;
  // The default menu's shortcuts work even while it is hidden: Ctrl+R would reload the main page.
  Menu.setApplicationMenu(null);
  // Without a listener Electron opens an error box, which blocks the event loop. The host writes the log record.
  process.on('uncaughtException', (error) => console.error(error));
  // Electron only warns of a rejection that nobody handles. Thrown, it reaches the host's log like an exception.
  process.on('unhandledRejection', (reason) => {
    throw reason;
  });
}

/** At a logoff or a restart Windows tells only the windows, and Electron raises no "before-quit". */
function quitAtLogoff(window: Electron.BrowserWindow): void {
  // Windows may end the process right after "session-end", so it is asked to wait until the shutdown is done.
  window.on('query-session-end', (event) => {
    event.preventDefault();
    app.quit();
  });
  // A forced logoff does not ask first.
  window.on('session-end', () => app.quit());
}

function createLifecycle(): Desktop.Lifecycle {
  const events = new Listeners<Desktop.LifecycleEvents>();
  app.on('second-instance', () => events.emit('secondLaunch'));
  app.on('activate', () => events.emit('activated'));
  app.on('window-all-closed', () => events.emit('allWindowsClosed'));
  app.on('browser-window-created', (_event, window) => quitAtLogoff(window));
  app.on('before-quit', (event) => {
    if (heldBack((hold) => events.emit('quitRequested', hold))) event.preventDefault();
  });
  // Otherwise Electron would exit with 0, whatever code the host has set.
  app.on('will-quit', () => app.exit(Number(process.exitCode ?? 0)));
  return {
    packaged: app.isPackaged,
    version: app.getVersion(),
    executable: process.execPath,
    appPath: app.getAppPath(),
    resources: app.isPackaged ? process.resourcesPath : null,
    home: app.getPath('home'),
    get documents() {
      try {
        return app.getPath('documents');
      } catch {
        // It is redirected to a drive that is not there. The seller chooses another folder in the dialog.
        return app.getPath('home');
      }
    },
    applicationData: app.getPath('appData'),
    userData: () => app.getPath('userData'),
    replaceUserData(folder) {
      // Electron refuses a folder that does not exist yet.
      mkdirSync(folder, { recursive: true });
      app.setPath('userData', folder);
    },
    takeSingleInstance: () => app.requestSingleInstanceLock(),
    // Electron is already starting when it runs the host.
    async launch() {},
    async ready() {
      await app.whenReady();
      nativeTheme.themeSource = 'system';
      if (process.env.PORTABLE_EXECUTABLE_FILE)
        setTimeout(() => void removeAbandonedCopies(process.execPath), PORTABLE_CLEANUP_DELAY_MS).unref();
    },
    setIdentity: (id) => app.setAppUserModelId(id),
    quit: () => app.quit(),
    relaunch() {
      // The portable program runs from a temporary copy, which goes away with this process.
      const portable = process.env.PORTABLE_EXECUTABLE_FILE;
      app.relaunch(portable ? { execPath: portable } : {});
    },
    on: events.on,
  };
}

/** A profile gets its filters at its first use. They look up its current rules at every request. */
function createProfiles() {
  const rules = new Map<string, Desktop.PageRules>();
  const sessions = new Map<string, Electron.Session>();

  function guard(profile: string): Electron.Session {
    const guarded = profile ? session.fromPartition(profile) : session.defaultSession;
    const allowsMicrophone = (page: Electron.WebContents | null, topFrame: boolean, address: string | undefined) => {
      const window = ElectronWindow.showing(page);
      if (!page || !window) return false;
      return rules.get(profile)?.allowMicrophone({ window, topFrame, address: address || page.getURL() }) ?? false;
    };
    guarded.setPermissionRequestHandler((page, permission, answer, details) => {
      if (permission === CLIPBOARD_WRITE) return answer(true);
      const audioOnly = permission === 'media' && 'mediaTypes' in details && details.mediaTypes?.join() === 'audio';
      answer(audioOnly && allowsMicrophone(page, details.isMainFrame, details.requestingUrl));
    });
    guarded.setPermissionCheckHandler(
      (page, permission, _origin, { mediaType, isMainFrame, requestingUrl }) =>
        permission === CLIPBOARD_WRITE ||
        (permission === 'media' && mediaType === 'audio' && allowsMicrophone(page, isMainFrame, requestingUrl)),
    );
    guarded.setDevicePermissionHandler(() => false);
    guarded.webRequest.onBeforeRequest(({ url }, answer) =>
      answer({ cancel: !isRequestAllowed(url, app.getAppPath(), rules.get(profile)) }),
    );
    guarded.on('will-download', (event) => event.preventDefault());
    void guarded.setProxy(ONLY_WEB_SOCKETS);
    setInterval(() => guarded.flushStorageData(), PAGE_STORAGE_WRITE_MS).unref();
    sessions.set(profile, guarded);
    return guarded;
  }

  return {
    setRules: (profile: string, pageRules: Desktop.PageRules) => void rules.set(profile, pageRules),
    sessionOf: (profile: string) => sessions.get(profile) ?? guard(profile),
  };
}

function createMessaging(): Desktop.Messaging {
  const router = createRequestRouter();
  ipcMain.handle(REQUEST_CHANNEL, ({ sender, senderFrame }, kind: unknown, values: unknown) => {
    const window = ElectronWindow.showing(sender);
    if (!window || typeof kind !== 'string' || !Array.isArray(values)) throw new Error('Not a request of a bridge');
    const from = { window, topFrame: senderFrame === sender.mainFrame, address: senderFrame?.url ?? '' };
    return router.answer(from, kind, values);
  });
  return router;
}

const parentOf = (over?: Desktop.PageWindow | null) =>
  over instanceof ElectronWindow && !over.destroyed ? over.native : undefined;

const nativeChoice = ({ title, filters }: Desktop.FileChoice) => ({
  title,
  filters: filters.map(({ name, extensions }) => ({ name, extensions: [...extensions] })),
});

/** Where the seller last found a file. Windows no longer remembers it: Electron opens every dialog in "Downloads". */
let lastFolder: string | undefined;

const dialogs: Desktop.Dialogs = {
  async ask({ over, kind, buttons, defaultButton, cancelButton, ...texts }) {
    const parent = parentOf(over);
    const options = {
      ...texts,
      type: kind,
      buttons: [...buttons],
      defaultId: defaultButton,
      cancelId: cancelButton,
      noLink: true,
    };
    return (await (parent ? dialog.showMessageBox(parent, options) : dialog.showMessageBox(options))).response;
  },
  showError: async (title, message) => dialog.showErrorBox(title, message),
  async openFile(choice) {
    const parent = parentOf(choice.over);
    const options: Electron.OpenDialogOptions = {
      ...nativeChoice(choice),
      ...(lastFolder && { defaultPath: lastFolder }),
      properties: ['openFile'],
    };
    const answer = await (parent ? dialog.showOpenDialog(parent, options) : dialog.showOpenDialog(options));
    if (answer.filePaths[0]) lastFolder = dirname(answer.filePaths[0]);
    return answer;
  },
  saveFile(choice) {
    const parent = parentOf(choice.over);
    const options = { ...nativeChoice(choice), defaultPath: choice.defaultPath };
    return parent ? dialog.showSaveDialog(parent, options) : dialog.showSaveDialog(options);
  },
  openAddress: (address) => shell.openExternal(address, { activate: true }),
};

const asDisplay = ({ id, workArea }: Electron.Display): Desktop.Display => ({ id: String(id), workArea });

export function createElectronPlatform(): Desktop.Platform {
  removeDefaults();
  const profiles = createProfiles();
  return {
    lifecycle: createLifecycle(),
    profiles,
    windows: {
      canShape: process.platform !== 'darwin',
      create: (options) => new ElectronWindow(options, profiles.sessionOf(options.profile)),
    },
    messaging: createMessaging(),
    dialogs,
    protectedStrings: {
      available: () => safeStorage.isAsyncEncryptionAvailable(),
      encrypt: (text) => safeStorage.encryptStringAsync(text),
      decrypt: async (bytes) => (await safeStorage.decryptStringAsync(bytes)).result,
    },
    displays: {
      primary: () => asDisplay(screen.getPrimaryDisplay()),
      matching: (bounds) => asDisplay(screen.getDisplayMatching(bounds)),
      onChange(listener) {
        screen.on('display-added', listener);
        screen.on('display-removed', listener);
        screen.on('display-metrics-changed', listener);
      },
    },
    power: {
      block: () => powerSaveBlocker.start('prevent-app-suspension'),
      release: (id) => void powerSaveBlocker.stop(id),
      blocking: (id) => powerSaveBlocker.isStarted(id),
    },
  };
}
