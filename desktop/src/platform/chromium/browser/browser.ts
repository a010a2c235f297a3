// The browser of one profile: opening its windows, closing unexpected ones, and ending it.
import { readlinkSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { backgroundTimers } from '../../../base/background-timers.ts';
import { SerialQueue } from '../../../shared/async.ts';
import { spawnBrowser, spawnUntilItAnswers, writeFirstPreferences, type BrowserSettings } from './browser-process.ts';
import { browserSwitches } from './browser-program.ts';
import type { Session } from './devtools-pipe.ts';
import type { ScreenInfo } from './devtools-protocol.ts';

const CLOSE_LIMIT_MS = 5000;
const LOAD_WAIT_LIMIT_MS = 1000;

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

/** Sends the running browser the message that a second start would send, which saves a third of a second. */
async function handOverBySocket(folder: string, commandLine: readonly string[]): Promise<void> {
  const socket = connect(readlinkSync(join(folder, 'SingletonSocket')));
  socket.end(['START', folder, 'browser', ...commandLine].join('\0'));
  if ((await text(socket)) !== 'ACK') throw new Error('The browser did not take the address');
}

/** Windows that open side by side slow each other down, and the first is the one that the user waits for. */
function loadedOrTimedOut({ page }: PageTarget): Promise<void> {
  return new Promise((over) => {
    page.on('Page.loadEventFired', over);
    page.on('detached', over);
    backgroundTimers.setTimer(over, LOAD_WAIT_LIMIT_MS);
  });
}

export async function startBrowser(settings: BrowserSettings, folder: string, proxyPort: number): Promise<Browser> {
  writeFirstPreferences(folder);
  const switches = [...browserSwitches(folder, proxyPort), ...settings.switches];
  const { child, pipe, exited } = await spawnUntilItAnswers(settings, [...switches, '--no-startup-window']);
  const { browser } = pipe;
  const awaited = new Map<string, Omit<PromiseWithResolvers<PageTarget>, 'promise'>>();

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

  const expectPage = (address: string) =>
    new Promise<PageTarget>((resolve, reject) => awaited.set(address, { resolve, reject }));

  let closing = false;
  let secondStart: ReturnType<typeof spawnBrowser> | undefined;

  /** On Windows, and where the browser is packaged with a temporary folder of its own. */
  async function handOverBySecondStart(commandLine: readonly string[]): Promise<void> {
    // Were the browser gone or closing, the second start would take its place. A closing one still answers.
    await browser.call('Browser.getVersion');
    if (closing) throw new Error('The browser has ended');
    // It gets a pipe too, so that it cannot stay behind when the host is killed just now.
    const second = spawnBrowser(settings, commandLine);
    secondStart = second;
    if ((await second.exited) !== 0) throw new Error(`The window did not open: ${second.failureReason()}`);
  }

  /** The protocol opens only windows with tabs; the other kind is asked for as a second start of the browser would. */
  async function open(address: string): Promise<PageTarget> {
    const commandLine = [...switches, `--app=${address}`];
    const handedOver = handOverBySocket(folder, commandLine).catch(() => handOverBySecondStart(commandLine));
    const [target] = await Promise.all([expectPage(address), handedOver]);
    return target;
  }

  const openings = new SerialQueue();
  return {
    openWindow(address) {
      const opening = openings.run(() => open(address));
      // A window that did not open must not block the next one; its caller gets the error.
      void openings.run(() => opening.then(loadedOrTimedOut, () => {}));
      return opening;
    },
    async readScreens() {
      // Only a page can be asked. A minimized window is never drawn.
      const blankWindow = { url: 'about:blank', newWindow: true, windowState: 'minimized' };
      const [{ id, page }] = await Promise.all([
        expectPage('about:blank'),
        browser.call('Target.createTarget', blankWindow),
      ]);
      page.tell('Runtime.runIfWaitingForDebugger');
      const { screenInfos } = await page.call('Emulation.getScreenInfos');
      browser.tell('Target.closeTarget', { targetId: id });
      return screenInfos;
    },
    async close() {
      closing = true;
      secondStart?.child.kill('SIGKILL');
      browser.tell('Browser.close');
      const limit = backgroundTimers.setTimer(() => child.kill('SIGKILL'), CLOSE_LIMIT_MS);
      await Promise.all([exited, secondStart?.exited]);
      backgroundTimers.clearTimer(limit);
    },
  };
}
