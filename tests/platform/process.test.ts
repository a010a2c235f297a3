// A host on the Chromium platform as a process: launched twice, killed, asked to quit, started without a browser.
import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { until } from '../../desktop/src/base/testing/until.ts';
import { readLog } from '../../desktop/src/host/testing/started-host.ts';
import { startDesktop } from '../harness/desktop.ts';
import { browserProcesses, killWhileStarting, SMALL_HOST } from './kills.ts';

/**
 * Hosts run here as separate processes and are judged from outside, by their output, exit code,
 * windows and browser processes. An exit code of 0 means that a second launch gave way, 1 that the
 * start failed or an exception was not caught, and 7 that the small host ran its shutdown. Device
 * ids are keyed by label, so they can be compared between two runs.
 */
const deviceIds = (page: Page) =>
  page.evaluate(async () => {
    const devices = await navigator.mediaDevices.enumerateDevices();
    return Object.fromEntries(devices.map(({ label, deviceId }) => [label, deviceId]));
  });

test('after SIGKILL the next start, made at once, finds storage, device ids and protected strings', async (t) => {
  const desktop = await startDesktop(t);
  await desktop.startAudio();
  const first = await desktop.launch({ script: SMALL_HOST });
  const page = await first.page('main');
  const devices = await deviceIds(page);
  // `until` hands back the match once the host has printed it; the skipped first element is the
  // whole match, the second the hex text.
  const [, sealed] = await until(() => /sealed (\w+)/.exec(first.output()));
  assert.match(devices['CABLE Input']!, /^\w{64}$/);
  await page.evaluate(() => localStorage.setItem('tour', '已完成'));
  // The next browser uses the same folder, so the old processes can be told apart only by ids
  // noted before the kill.
  const oldBrowser = browserProcesses(desktop);
  await first.kill();

  // `SEALED` makes the small host decrypt this text instead of encrypting a new one.
  const second = await desktop.launch({ script: SMALL_HOST, environment: { SEALED: sealed } });
  const again = await second.page('main');
  assert.equal(await again.evaluate(() => localStorage.getItem('tour')), '已完成');
  assert.deepEqual(await deviceIds(again), devices);
  await until(() => second.output().includes('opened 密钥'));
  await until(() => !browserProcesses(desktop).some((pid) => oldBrowser.includes(pid)));
});

test('a host killed while it starts leaves no browser', async (t) => {
  // The first kill comes as soon as a browser process is seen, the second 700 ms later.
  await killWhileStarting(await startDesktop(t), [0, 700]);
});

test('a second launch brings the first window to the front and ends; a signal runs the shutdown', async (t) => {
  const desktop = await startDesktop(t);
  const { screen } = desktop;
  const first = await desktop.launch({ script: SMALL_HOST });
  // The small host prints this after showing its window, so there is a window to find from here
  // on.
  await until(() => first.output().includes('sealed'));
  const { id } = await until(async () => (await screen.windows()).find(({ focused }) => focused));
  // The window manager gives the focus before the host's own activation arrives, and that restores a minimized window.
  await until(async () => {
    // The request is repeated with every try, since one activation may undo an earlier one.
    await screen.input('windowminimize', id);
    return (await screen.window('main'))?.minimized;
  });

  const second = await desktop.launch({ script: SMALL_HOST });
  assert.equal(await second.exited, 0);
  assert.match(second.output(), /^The application is running already.*\n$/);
  await until(async () => (await screen.windows()).some(({ focused, minimized }) => focused && !minimized));
  assert.equal((await screen.windows()).length, 1);

  process.kill(first.pid, 'SIGINT');
  // The small host sets 7 while it holds the quit, so this code shows that the signal led through
  // the shutdown and did not simply end the process.
  assert.equal(await first.exited, 7);
  await until(() => browserProcesses(desktop).length === 0);
});

test('what keeps the browser from starting is told in one sentence', async (t) => {
  const desktop = await startDesktop(t);
  const crashingBrowser = join(desktop.folder, 'crashing-browser');
  // The reason comes first and a closing line follows, so taking the last line of the complaints
  // would report the wrong one.
  const complaints = 'echo "[1:1:FATAL:main.cc(1)] The reason" >&2; echo "[end of stack trace] Aborted" >&2';
  writeFileSync(crashingBrowser, `#!/bin/sh\n${complaints}; exit 1`, { mode: 0o755 });
  // The patterns span the whole output, and a dot does not match a line break, so a second line or
  // a stack trace would fail them.
  const hindrances = [
    [{ TINGFAN_BROWSER: crashingBrowser }, /^The browser .+ did not start: The reason\n$/],
    [{ TINGFAN_BROWSER: 'no-such-browser' }, /^TINGFAN_BROWSER names "no-such-browser", which does not exist: .*\n$/],
    [{ DISPLAY: '' }, /^The browser .+ did not start: .+\n$/],
  ] as const;
  for (const [environment, sentence] of hindrances) {
    const application = await desktop.launch({ script: SMALL_HOST, environment });
    assert.equal(await application.exited, 1);
    assert.match(await until(application.output), sentence);
  }
});

test('under a long temporary folder the browser starts, and a second launch reaches the first', async (t) => {
  const desktop = await startDesktop(t);
  // The name alone has 120 characters, more than the 108 bytes that Linux allows for the path of a
  // Unix socket.
  const environment = { TMPDIR: join(desktop.folder, 'long'.repeat(30)) };
  mkdirSync(environment.TMPDIR);
  const first = await desktop.launch({ script: SMALL_HOST, environment });
  // Once the page is there, the first host holds the single instance and the second launch has
  // something to reach.
  await first.page('main');
  await desktop.launch({ script: SMALL_HOST, environment });
  await until(() => first.output().includes('second launch'));
});

test('an uncaught exception is in the log before the process ends', async (t) => {
  const desktop = await startDesktop(t);
  const userData = join(desktop.folder, 'crashing');
  const script = join(import.meta.dirname, 'crashing-host.ts');
  const application = await desktop.launch({ script, environment: { TINGFAN_USER_DATA: userData } });
  assert.equal(await application.exited, 1);
  // The log is read after the exit, so a record that was still unwritten when the process ended
  // would be missing.
  const record = readLog(userData).find(({ type }) => type === 'process.uncaught_exception');
  assert.deepEqual(record?.detail, { name: 'RangeError', message: 'too far' });
  await until(() => application.output().includes('RangeError: too far'));
});
