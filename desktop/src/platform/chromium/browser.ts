// The browser process of one profile: starting it, opening its windows, ending it. It never outlives its pipe.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import type { Readable, Writable } from 'node:stream';
import { backgroundTimers } from '../../base/background-timers.ts';
import { sleep } from '../../shared/timers.ts';
import { browserSwitches } from './browser-program.ts';
import { DevToolsPipe, type Session } from './devtools-pipe.ts';
import type { ScreenInfo } from './devtools-protocol.ts';

const START_RETRY_DELAYS_MS = [200, 500, 1000, 3000];
/** The process gave way to another one on its folder: it handed over (0) or found the profile in use (21). */
const FOLDER_TAKEN_CODES: readonly unknown[] = [0, 21];
const CLOSE_LIMIT_MS = 5000;

const PREFERENCES = {
  // WebRTC's packets would pass by the proxy, and so by the network filter.
  webrtc: { ip_handling_policy: 'disable_non_proxied_udp' },
  // Only a frame that the window manager draws can be taken off.
  browser: { custom_chrome_frame: false, enable_spellchecking: false },
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
};

export interface BrowserSettings {
  readonly program: string;
  readonly environment: NodeJS.ProcessEnv;
  readonly switches: readonly string[];
  /** Hears the address of the debugging port, when the switches open one. */
  onDebugger(endpoint: string): void;
}

/** The page of one window. */
export interface PageTarget {
  /** Also the id of its top frame. */
  readonly id: string;
  readonly page: Session;
  readonly browser: Session;
}

export interface Browser {
  /** Opens a window without tabs or address bar. Its page waits for `Runtime.runIfWaitingForDebugger`. */
  openWindow(address: string): Promise<PageTarget>;
  readScreens(): Promise<readonly ScreenInfo[]>;
  close(): Promise<void>;
}

function writeFirstPreferences(folder: string): void {
  const file = join(folder, 'Default', 'Preferences');
  if (existsSync(file)) return;
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, JSON.stringify(PREFERENCES));
}

function spawnBrowser({ program, environment, onDebugger }: BrowserSettings, switches: readonly string[]) {
  const child = spawn(program, switches, {
    env: environment,
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    // In a process group of its own, so that Ctrl+C reaches only the host, which then shuts down in order.
    detached: process.platform !== 'win32',
  });
  let lastWords = '';
  createInterface(child.stderr!).on('line', (line) => {
    const endpoint = /^DevTools listening on (\S+)/.exec(line)?.[1];
    if (endpoint) onDebugger(endpoint);
    lastWords = line.replace(/^\[.*?\] */, '') || lastWords;
  });
  const exited = once(child, 'exit').then(
    ([code]) => code as number | null,
    (error: Error) => ((lastWords = error.message), null),
  );
  const pipe = new DevToolsPipe(child.stdio[3] as Writable, child.stdio[4] as Readable);
  return { child, pipe, exited, lastWords: () => lastWords };
}

/** After a host was killed, its browser holds the folder for a moment longer. */
async function spawnUntilItAnswers(settings: BrowserSettings, switches: readonly string[]) {
  for (let attempt = 0; ; attempt++) {
    const started = spawnBrowser(settings, switches);
    try {
      await started.pipe.browser.call('Target.setDiscoverTargets', { discover: true, filter: [{ type: 'page' }] });
      return started;
    } catch (cause) {
      const delayMs = START_RETRY_DELAYS_MS[attempt];
      if (!FOLDER_TAKEN_CODES.includes(await started.exited) || delayMs === undefined)
        throw new Error(`The browser ${settings.program} did not start: ${started.lastWords()}`, { cause });
      await sleep(delayMs);
    }
  }
}

export async function startBrowser(settings: BrowserSettings, folder: string, proxyPort: number): Promise<Browser> {
  writeFirstPreferences(folder);
  const switches = [...browserSwitches(folder, proxyPort), ...settings.switches];
  const { child, pipe, exited } = await spawnUntilItAnswers(settings, [...switches, '--no-startup-window']);
  const { browser } = pipe;
  const awaited = new Map<string, PromiseWithResolvers<PageTarget>>();

  browser.on('Target.attachedToTarget', ({ sessionId, targetInfo: { targetId, url } }) => {
    const opening = awaited.get(url);
    awaited.delete(url);
    // A window that nobody asked for, such as the one of Ctrl+N, is closed at once.
    if (opening) opening.resolve({ id: targetId, page: pipe.attach(sessionId), browser });
    else browser.tell('Target.closeTarget', { targetId });
  });
  browser.on('detached', () => awaited.forEach(({ reject }) => reject(new Error('The browser has ended'))));
  const autoAttach = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter: [{ type: 'page' }] };
  await browser.call('Target.setAutoAttach', autoAttach);

  function expectPage(address: string): PromiseWithResolvers<PageTarget> {
    const opening = Promise.withResolvers<PageTarget>();
    awaited.set(address, opening);
    return opening;
  }

  return {
    async openWindow(address) {
      // Were the browser gone, the messenger would take its place.
      await browser.call('Browser.getVersion');
      const opening = expectPage(address);
      // The protocol opens only windows with tabs. A second start hands its address to the first and ends; it gets a
      // pipe too, so that it cannot stay behind when the host is killed just now.
      const messenger = spawnBrowser(settings, [...switches, `--app=${address}`]);
      void messenger.exited.then((code) => {
        if (code !== 0) opening.reject(new Error(`The window did not open: ${messenger.lastWords()}`));
      });
      return opening.promise;
    },
    async readScreens() {
      // Only a page can be asked. A minimized window is never drawn.
      const opening = expectPage('about:blank');
      const blankWindow = { url: 'about:blank', newWindow: true, windowState: 'minimized' };
      const [{ id, page }] = await Promise.all([opening.promise, browser.call('Target.createTarget', blankWindow)]);
      page.tell('Runtime.runIfWaitingForDebugger');
      const { screenInfos } = await page.call('Emulation.getScreenInfos');
      browser.tell('Target.closeTarget', { targetId: id });
      return screenInfos;
    },
    async close() {
      browser.tell('Browser.close');
      const limit = backgroundTimers.setTimer(() => child.kill('SIGKILL'), CLOSE_LIMIT_MS);
      await exited;
      backgroundTimers.clearTimer(limit);
    },
  };
}
