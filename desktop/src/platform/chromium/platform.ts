// The desktop made of plain Node and a Chromium browser: puts the parts together.
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { bestMatchingDisplay } from '../display-matching.ts';
import { heldBack, Listeners } from '../listeners.ts';
import type { LifecycleEvents, PageRules, PageWindow, Platform, Power, WindowOptions } from '../platform.ts';
import { createRequestRouter } from '../request-router.ts';
import { findBrowser } from './browser/browser-program.ts';
import { notifyFirstInstance, takeInstanceLock, type InstanceLock } from './instance-lock.ts';
import { createProtectedStrings } from './protected-strings.ts';
import { createDialogs } from './windows/dialogs.ts';
import { startWindowSystem, type WindowSystem } from './windows/window-system.ts';

export interface ApplicationInfo {
  /** Names the ordinary user-data folder. */
  readonly name: string;
  readonly version: string;
  readonly appPath: string;
  /** In a packaged build `appPath` is also the folder of the resources. */
  readonly packaged?: boolean;
}

export interface ChromiumPlatformOptions {
  readonly application: ApplicationInfo;
  /**
   * `TINGFAN_BROWSER` names the browser and `TINGFAN_USER_DATA` the user-data folder. `TINGFAN_DEBUG_BROWSER=1` opens a
   * debugging port through which any local program can drive the pages: for tests only.
   */
  readonly environment: NodeJS.ProcessEnv;
  onDebugger(endpoint: string): void;
  /** Starts a new process like this one. */
  restart(): void;
  /** Ends the process. */
  exit(): void;
}

export interface ChromiumPlatform extends Platform {
  /** Releases the browsers and the instance lock, without raising `quitRequested` or ending the process. */
  close(): Promise<void>;
  /** Raises `crashing`, and resolves when the work of its listeners has settled. */
  announceCrash(): Promise<void>;
}

function applicationDataRoot({ APPDATA, XDG_CONFIG_HOME }: NodeJS.ProcessEnv, home: string): string {
  if (process.platform === 'win32') return APPDATA || join(home, 'AppData', 'Roaming');
  if (process.platform === 'darwin') return join(home, 'Library', 'Application Support');
  return XDG_CONFIG_HOME || join(home, '.config');
}

function createPower(keepAwake: (on: boolean) => void): Power {
  const blockers = new Set<number>();
  let lastId = 0;
  return {
    block() {
      blockers.add(++lastId);
      keepAwake(true);
      return lastId;
    },
    release(id) {
      blockers.delete(id);
      keepAwake(blockers.size > 0);
    },
    blocking: (id) => blockers.has(id),
  };
}

export function createChromiumPlatform(options: ChromiumPlatformOptions): ChromiumPlatform {
  const { application, environment, onDebugger } = options;
  const switches = environment.TINGFAN_DEBUG_BROWSER === '1' ? ['--remote-debugging-port=0'] : [];
  const spawned = Promise.withResolvers<void>();
  const browser = { program: findBrowser(environment), environment, switches, onDebugger, onSpawned: spawned.resolve };
  const home = environment.HOME || homedir();
  const applicationData = applicationDataRoot(environment, home);
  const events = new Listeners<LifecycleEvents>();
  const router = createRequestRouter();
  const rules = new Map<string, PageRules>();
  const hostWindows = new Set<PageWindow>();
  let userData = resolve(environment.TINGFAN_USER_DATA || join(applicationData, application.name));
  let lock: InstanceLock | null = null;
  let notifying: Promise<void> | undefined;
  let starting: Promise<WindowSystem> | undefined;
  let started: WindowSystem | undefined;
  let closing: Promise<void> | undefined;
  let relaunching = false;

  const ready = () =>
    (starting ??= startWindowSystem({ browser, userData, router, rules }).then((system) => (started = system)));

  function windowSystem(): WindowSystem {
    if (!started) throw new Error('No window and no display before the platform is ready');
    return started;
  }

  async function releaseAll(): Promise<void> {
    // A start that failed has already cleaned up, and `ready` has reported the error.
    await Promise.allSettled([starting, notifying]);
    await started?.close();
    lock?.release();
  }
  const close = () => (closing ??= releaseAll());

  function end(): void {
    if (relaunching) options.restart();
    options.exit();
  }

  function createWindow(windowOptions: WindowOptions): PageWindow {
    const window = windowSystem().create(windowOptions);
    hostWindows.add(window);
    window.on('closed', () => {
      hostWindows.delete(window);
      // After the host's own listeners, which may open the next window.
      queueMicrotask(() => hostWindows.size === 0 && !closing && events.emit('allWindowsClosed'));
    });
    return window;
  }

  return {
    lifecycle: {
      packaged: application.packaged ?? false,
      version: application.version,
      executable: process.execPath,
      appPath: application.appPath,
      resources: application.packaged ? application.appPath : null,
      home,
      documents: join(home, 'Documents'),
      applicationData,
      userData: () => userData,
      replaceUserData: (folder) => void (userData = folder),
      takeSingleInstance() {
        lock ??= takeInstanceLock(userData, () => events.emit('secondLaunch'));
        if (!lock) {
          console.log(
            'The application is running already, and shows its window. TINGFAN_USER_DATA lets a second one run.',
          );
          notifying = notifyFirstInstance(userData);
        }
        return lock !== null;
      },
      async launch() {
        await Promise.race([spawned.promise, ready()]);
      },
      async ready() {
        await ready();
      },
      // The task bar groups the windows under the browser, which cannot be changed.
      setIdentity() {},
      quit() {
        if (!closing && !heldBack((hold) => events.emit('quitRequested', hold))) void close().finally(end);
      },
      relaunch: () => void (relaunching = true),
      on: events.on,
    },
    profiles: { setRules: (profile, pageRules) => void rules.set(profile, pageRules) },
    windows: {
      get canShape() {
        return started?.canShape ?? false;
      },
      create: createWindow,
    },
    messaging: router,
    dialogs: createDialogs(ready, environment),
    protectedStrings: createProtectedStrings(() => userData),
    displays: {
      primary: () => windowSystem().primaryDisplay,
      matching: (bounds) => bestMatchingDisplay(windowSystem().displays, bounds),
      // They are read once.
      onChange() {},
    },
    power: createPower((on) =>
      started?.openWindows
        .values()
        .find(({ role }) => role === 'main')
        ?.keepAwake(on),
    ),
    close,
    async announceCrash() {
      const pending: unknown[] = [];
      events.emit('crashing', (work) => pending.push(work));
      await Promise.allSettled(pending);
    },
  };
}
