// The Chromium platform away from its usual desktop: on a scaled screen, and with only the browser to rely on.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { until } from '../../desktop/src/base/testing/until.ts';
import { findBrowser } from '../../desktop/src/platform/chromium/browser/browser-program.ts';
import { words, X11Connection } from '../../desktop/src/platform/chromium/x11/x11-connection.ts';
import { startDesktop, type TestDesktop } from '../harness/desktop.ts';
import { createWindow } from './stage.ts';

/**
 * Both tests change the surroundings before the platform opens, then judge it by pixels and window
 * states read from the screen. One writes the scale into the X11 resources; the other puts a shell
 * script in the browser's place.
 */
const CHANGE_PROPERTY = 18;
const RED = '#ff0000';
const RED_PAGE = `<html style="background: ${RED}">`;

async function doubleTheScale({ environment }: TestDesktop): Promise<void> {
  const x11 = (await X11Connection.open(environment))!;
  // 192 is twice the usual 96 dpi. The text is 16 bytes long, a multiple of four, as the length of
  // an X11 request has to be.
  const resources = Buffer.from('Xft.dpi:    192\n');
  const head = words(x11.root, await x11.atom('RESOURCE_MANAGER'), await x11.atom('STRING'), 8, resources.length);
  x11.send(CHANGE_PROPERTY, Buffer.concat([head, resources]));
  await x11.flush();
  x11.close();
}

test('on a screen of double scale, displays, bounds and shapes count in device-independent pixels', async (t) => {
  const desktop = await startDesktop(t);
  await doubleTheScale(desktop);
  const { platform } = await desktop.openPlatform();
  // The screen's 1920 by 1080 pixels are halved.
  assert.deepEqual(platform.displays.primary().workArea, { x: 0, y: 0, width: 960, height: 540 });
  const window = createWindow(t, platform, { bounds: { x: 100, y: 100, width: 400, height: 200 }, transparent: true });
  await window.loadMarkup(RED_PAGE);
  window.setShape({ x: 200, y: 0, width: 200, height: 200 });
  window.show();
  const { colourAt } = desktop.screen;
  // The shape starts at 100 + 200 = 300 units, which is pixel 600, so pixel 599 lies just outside.
  // The window ends at 300 units down, so row 599 is its last.
  await until(async () => (await colourAt({ x: 600, y: 599 })) === RED && (await colourAt({ x: 599, y: 599 })) !== RED);
});

test('without X11 and the socket of the browser, as on Windows, a window opens and hides by minimizing', async (t) => {
  const desktop = await startDesktop(t);
  const { folder, environment, screen } = desktop;
  // Only the browser learns of the display, and it keeps its socket where the platform does not look.
  const browser = join(folder, 'browser');
  // `exec` lets the browser take over the script's process. The folder comes after the platform's
  // own arguments because Chromium takes the last of repeated switches.
  const command = `DISPLAY=${environment.DISPLAY} exec '${findBrowser(environment)}' "$@" '--user-data-dir=${folder}/apart'`;
  writeFileSync(browser, `#!/bin/sh\n${command}\n`, { mode: 0o755 });
  const { platform } = await desktop.openPlatform({ DISPLAY: '', TINGFAN_BROWSER: browser });
  assert.deepEqual([platform.windows.canShape, platform.displays.primary().workArea.width], [false, 1920]);

  const window = createWindow(t, platform);
  await window.loadMarkup(RED_PAGE);
  // The window has not been shown yet, and already counts as minimized.
  await until(async () => (await screen.window('main'))?.minimized);
  window.show();
  await until(async () => (await screen.colourAt({ x: 960, y: 540 })) === RED);
  window.hide();
  await until(async () => (await screen.window('main'))?.minimized);
});
