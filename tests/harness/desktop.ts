// The harness for runs through real windows: a desktop of one's own, on which the application or a test page starts.
//
//   const desktop = await startDesktop(t);
//   const application = await desktop.launch();
//   await (await application.page('agreement')).getByRole('button', { name: '同意', exact: true }).click();
//   await application.page('main');
//   assert.equal(await application.quit(), 0);
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, delimiter, join } from 'node:path';
import { build } from '../../desktop/scripts/build.ts';
import { startVirtualDisplay } from '../../desktop/scripts/virtual-display.ts';
import { until } from '../../desktop/src/base/testing/until.ts';
import { launchApplication, type Application, type LaunchOptions } from './application.ts';
import { openPlatform, type OpenPlatform } from './open-platform.ts';
import { processesWith } from './processes.ts';
import { watchScreen, type Screen } from './screen.ts';
import { openTestPage, type TestPage, type TestPageOptions } from './test-page.ts';
import { startVirtualAudio, type VirtualAudio } from './virtual-audio.ts';

export interface TestDesktop {
  /** For the test's own files; gone at the end. */
  readonly folder: string;
  /** Every launch uses it, so a second launch is a restart, or a second instance while the first runs. */
  readonly userData: string;
  /** What a program needs to run on this desktop. */
  readonly environment: NodeJS.ProcessEnv;
  readonly screen: Screen;
  /** Gives the desktop a microphone and a cable. Call it before anything is launched. */
  startAudio(): Promise<VirtualAudio>;
  /** Starts the application, or a small host script, in a process of its own. */
  launch(options?: LaunchOptions): Promise<Application>;
  /** The real platform inside the test's own process, ready, for a test that plays the host itself. */
  openPlatform(environment?: NodeJS.ProcessEnv): Promise<OpenPlatform>;
  /** Bundles a page script and shows it in a window with the main page's rights. */
  openTestPage(options: TestPageOptions): Promise<TestPage>;
  /** What was handed to the default browser so far. */
  openedAddresses(): string[];
  /** Ends all that was started here. */
  close(): Promise<void>;
}

/** Puts a fake `xdg-open`, which only records its address, first on the search path. */
function recordOpenedAddresses(folder: string) {
  const notes = join(folder, 'opened-addresses');
  writeFileSync(join(folder, 'xdg-open'), `#!/bin/sh\nprintf '%s\\n' "$1" >> '${notes}'\n`, { mode: 0o755 });
  return {
    searchPath: `${folder}${delimiter}${process.env.PATH}`,
    read: () => (existsSync(notes) ? readFileSync(notes, 'utf8').split('\n').filter(Boolean) : []),
  };
}

/** Takes a test's context, or `{ after }` of node:test for a whole file; a script passes nothing and calls `close`. */
export async function startDesktop(scope?: { after(cleanUp: () => Promise<void>): void }): Promise<TestDesktop> {
  const started = new AsyncDisposableStack();
  const close = () => started.disposeAsync();
  scope?.after(close);

  // `npm test` has built the pages before the first test.
  if (!process.env.TINGFAN_TEST_RUN_FOLDER) await build();
  const folder = mkdtempSync(join(tmpdir(), 'tingfan-desktop-'));
  started.defer(async () => {
    // The browser of a killed host goes on writing for a moment, and would create the folder anew.
    await until(() => processesWith(folder).length === 0);
    await rm(folder, { recursive: true, force: true, maxRetries: 10 });
  });
  const subfolder = (name: string) => mkdirSync(join(folder, name), { recursive: true })!;
  const display = started.adopt(await startVirtualDisplay(), ({ stop }) => stop());
  const screen = started.adopt(await watchScreen(display.name), ({ disconnect }) => disconnect());
  const opener = recordOpenedAddresses(subfolder('bin'));
  const userData = join(folder, 'user-data');
  // Not in the folder: PulseAudio reads a path with a blank as two addresses, and that of a socket ends at 107 bytes.
  const soundSocket = `/tmp/${basename(folder)}.sound`;
  const environment = {
    PATH: opener.searchPath,
    HOME: subfolder('home'),
    TMPDIR: subfolder('tmp'),
    LANG: 'C.UTF-8',
    DISPLAY: display.name,
    PULSE_SERVER: `unix:${soundSocket}`,
    NODE_COMPILE_CACHE: process.env.NODE_COMPILE_CACHE,
    TINGFAN_BROWSER: process.env.TINGFAN_BROWSER,
    TINGFAN_USER_DATA: userData,
    TINGFAN_DEBUG_BROWSER: '1',
  };

  const desktop: TestDesktop = {
    folder,
    userData,
    environment,
    screen,
    startAudio: async () =>
      started.adopt(await startVirtualAudio(soundSocket, folder, environment), ({ stop }) => stop()),
    launch: async (options = {}) => started.adopt(launchApplication(options, environment), ({ kill }) => kill()),
    openPlatform: async (own) => started.adopt(await openPlatform({ ...environment, ...own }), ({ close }) => close()),
    openTestPage: async (options) => openTestPage(await desktop.openPlatform(), join(folder, 'test-page'), options),
    openedAddresses: opener.read,
    close,
  };
  return desktop;
}
