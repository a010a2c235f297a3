/*
 * Runs the Electron platform against a fake `electron` module that records what is set up and lets
 * a test raise events on it. One platform, its main window and the default session are created
 * while the module loads and are shared by the tests, so counters, bounds and listeners carry over
 * from one test to the next. A test acts through `platform` or `window`, or emits an event on the
 * fake, and then reads what the fake recorded. Timers are mocked, so time passes only when a test
 * ticks them.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:https';
import { registerHooks } from 'node:module';
import type { AddressInfo } from 'node:net';
import { resolve } from 'node:path';
import { mock, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { createCertificate } from '../../../../stand-ins/certificate.ts';
import { errorCode } from '../../shared/errors.ts';
import { app, BrowserWindow, dialog, Menu, session } from './testing/fake-electron.ts';

// The path is resolved against the importing module, so it fits importers that lie in this folder,
// as platform.ts does. Both sides then share one instance of the fake.
registerHooks({
  resolve: (name, context, next) => next(name === 'electron' ? './testing/fake-electron.ts' : name, context),
});
/**
 * A static import would be loaded before the hook above is registered, and would ask for the real
 * `electron`.
 */
const { createElectronPlatform } = await import('./platform.ts');

/**
 * Taken before the platform exists, so that the filter below leaves only the listeners it has
 * added.
 */
const runnerListeners = process.listeners('uncaughtException');
// Must come before the first window: creating it starts the interval that writes the page storage.
mock.timers.enable({ apis: ['setInterval', 'setTimeout'] });
// Creating the platform has to delete this again; the certificate test below depends on it.
process.env.NODE_TLS_REJECT_UNAUTHORIZED = '0';
const platform = createElectronPlatform();
const exceptionListeners = process.listeners('uncaughtException').filter((added) => !runnerListeners.includes(added));

// The microphone is allowed outright, so a refusal in the permission tests comes from the handlers
// and not from this rule.
platform.profiles.setRules('', { allowMicrophone: () => true, allowRequest: (url) => url.includes('//127.0.0.1') });
const window = platform.windows.create({ role: 'main', profile: '', title: '测试', bounds: { width: 8, height: 6 } });
/**
 * `latest` changes with each window that a later test creates, so the shared one is kept here.
 */
const native = BrowserWindow.latest;

test('there is no menu, whose shortcuts would reload or close a live page', () => assert.equal(Menu.current, null));

test('a right click pastes into a field, copies selected text, and does nothing elsewhere', (t) => {
  const page = Object.assign(native.webContents, { copy: t.mock.fn(), paste: t.mock.fn() });
  const editFlags = { canCut: false, canCopy: true, canPaste: true, canSelectAll: true };
  function rightClick(place: { isEditable: boolean; selectionText: string }): string[] {
    // If no menu pops up, the list stays empty instead of showing the previous one.
    Menu.opened = [];
    page.emit('context-menu', {}, { ...place, editFlags, x: 1, y: 1 });
    // Disabled items are clicked as well, so the counts below also cover entries that are listed
    // but greyed out.
    for (const item of Menu.opened) if (/复制|粘贴/.test(item.label)) item.click();
    return Menu.opened.flatMap(({ label, enabled }) => (enabled ? label : []));
  }
  assert.deepEqual(rightClick({ isEditable: false, selectionText: '' }), []);
  assert.deepEqual(rightClick({ isEditable: true, selectionText: '' }), ['复制', '粘贴', '全选']);
  assert.deepEqual(rightClick({ isEditable: false, selectionText: '译文' }), ['复制']);
  // Copy was offered by the second and third click, paste by the second alone: 2 and 1.
  assert.deepEqual([page.copy.mock.callCount(), page.paste.mock.callCount()], [2, 1]);
});

// With the variable still at "0", Node would accept the self-signed certificate and the request
// would succeed.
test('a server with an untrusted certificate gets no password, whatever the environment says', async (t) => {
  const server = createServer(createCertificate(), (_request, response) => response.end());
  t.after(() => server.close());
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  const request = fetch(`https://127.0.0.1:${port}`, { method: 'POST', body: 'password' });
  // `fetch` rejects with a general error and carries the TLS error in `cause`.
  await assert.rejects(request, ({ cause }) => errorCode(cause) === 'DEPTH_ZERO_SELF_SIGNED_CERT');
});

test("an uncaught exception has a listener, which keeps Electron's error box away, and ends nothing", (t) => {
  t.mock.method(console, 'error', () => {});
  const quits = app.quits;
  assert.equal(exceptionListeners.length, 1);
  // Called directly, because a really uncaught error would also reach the listeners of the test
  // runner.
  exceptionListeners[0]!(new Error('unexpected'), 'uncaughtException');
  assert.equal(app.quits, quits);
});

test('files can be exported without a Documents folder', (t) => {
  const { getPath } = app;
  // The failing assertion throws, as Electron does for a folder it cannot find. `documents` is a
  // getter, so it meets this mock although the platform was created earlier.
  t.mock.method(app, 'getPath', (name: string) => (name === 'documents' ? assert.fail() : getPath(name)));
  assert.equal(platform.lifecycle.documents, getPath('home'));
});

/**
 * The path of the app has a space and Chinese characters, which are percent-encoded here, so the
 * filter must decode an address before it compares.
 */
const own = pathToFileURL(app.getAppPath()).href;
/**
 * `..notes.txt` is a plain file name: only a whole first segment of `..` leads outside. `%2e%2e`
 * counts as `..` in a URL, while `..%2F` and `%zz` make the conversion to a path throw. `-data` is
 * a sibling folder that merely shares the prefix.
 */
const requests = [
  [`${own}/desktop/build/pages/index.html?v=1#top`, true],
  [`${own}/..notes.txt`, true],
  [`${own}/../secret.txt`, false],
  [`${own}/%2e%2e/secret.txt`, false],
  [`${own}/..%2Fsecret.txt`, false],
  [`${own}-data/secret.txt`, false],
  [`${own}/%zz`, false],
  [own.replace('file://', 'file://other-machine'), false],
  ['file:///C:/Users/seller/secret.txt', false],
  ['ws://127.0.0.1:5000/api', true],
  ['wss://other.test/', false],
  ['https://other.test/', false],
  ['data:text/html,reminder', true],
] as const;
for (const [url, allowed] of requests)
  test(`a request for ${url.replace(own, 'APP')} is ${allowed ? 'allowed' : 'refused'}`, async () =>
    assert.equal(await session.defaultSession.allowsRequest(url), allowed));

test('a page can start no download', (t) => {
  const preventDefault = t.mock.fn();
  session.defaultSession.emit('will-download', { preventDefault });
  assert.equal(preventDefault.mock.callCount(), 1);
});

// Expects exactly 1, so no earlier test may tick the clock; later ones do.
test('what a page has stored is on the disk a second later', () => {
  mock.timers.tick(1000);
  assert.equal(session.defaultSession.storageWrites, 1);
});

/**
 * The request handler reads `mediaTypes`, the check handler `mediaType`. In the last row the list
 * joins to "audio,video", which is not "audio", so a microphone asked for together with a camera
 * is refused too.
 */
const permissions = [
  ['clipboard-sanitized-write', {}, true],
  ['clipboard-read', {}, false],
  ['notifications', {}, false],
  ['media', { mediaType: 'audio', mediaTypes: ['audio'] }, true],
  ['media', { mediaType: 'video', mediaTypes: ['audio', 'video'] }, false],
] as const;
for (const [permission, details, granted] of permissions)
  test(`${permission} ${JSON.stringify(details)} is ${granted ? 'granted' : 'denied'}`, async () =>
    assert.deepEqual(await session.defaultSession.permits(native.webContents, permission, details), {
      requested: granted,
      checked: granted,
    }));

// The fake keeps all arguments of a call, so an added options object would fail the comparison.
test('click-through asks for no forwarded movement, which would hook the mouse of the whole system', () => {
  window.setClickThrough(true);
  assert.deepEqual(native.ignoreMouseCalls, [[true]]);
});

test('the overlay is above the other windows once it is shown, and cannot be minimized', () => {
  const options = { role: 'overlay', profile: '', title: '字幕', bounds: { width: 8, height: 6 } } as const;
  // The fake ignores `setAlwaysOnTop` until the window is shown, so setting it at creation alone
  // would not be enough.
  platform.windows.create({ ...options, alwaysOnTop: 'floating' }).show({ focus: false });
  const overlay = BrowserWindow.latest;
  assert.equal(overlay.onTop, true);
  // Hidden by hand, so that only the reaction to the event can make it true again.
  overlay.shown = false;
  overlay.emit('minimize');
  assert.equal(overlay.shown, true);
});

const beforeLoad: [what: string, happens: (native: BrowserWindow) => void, times: number][] = [
  ['nothing told it to', () => {}, 1],
  ['it was ready before', (native) => native.emit('ready-to-show'), 1],
  ['it has been shown already', (native) => native.show(), 0],
  ['it has been closed', (native) => (native.destroyed = true), 0],
];
for (const [what, happens, times] of beforeLoad)
  test(`a second after its page has loaded, a window has been told to appear ${times} times if ${what}`, (t) => {
    const ready = t.mock.fn();
    platform.windows
      .create({ role: 'main', profile: '', title: '测试', bounds: native.bounds })
      .on('readyToShow', ready);
    const window = BrowserWindow.latest;
    happens(window);
    window.webContents.emit('did-finish-load');
    mock.timers.tick(1000);
    // Electron's own signal arrives after the wait here. It must not add a second call in the
    // first two rows, nor a first one in the last two.
    window.emit('ready-to-show');
    assert.equal(ready.mock.callCount(), times);
  });

test('the page of a minimized window goes on listening and speaking', () => {
  native.minimized = true;
  // `slowed` is true for a minimized window unless it was created with `backgroundThrottling:
  // false`.
  assert.equal(native.slowed, false);
  native.minimized = false;
});

test('a window comes forward from wherever it is, and stays snapped to its side of the screen', () => {
  // `show()` on a visible window clears `snapped` in the fake, so the third round passes only if
  // `present` avoids that call. `minimized` is not reset between rounds; the second one must have
  // restored the window.
  for (const state of [{ shown: false }, { minimized: true }, { snapped: true }]) {
    Object.assign(native, { shown: true, focused: false }, state);
    window.present();
    assert.deepEqual([native.isVisible(), native.focused], [true, true]);
  }
  assert.equal(native.snapped, true);
});

test('a maximized window that is minimized and restored has not moved', (t) => {
  const moved = t.mock.fn();
  window.on('moved', moved);
  const maximized = native.bounds;
  const normal = { ...maximized, x: 40 };
  // The counts are cumulative. Bounds reported while minimized are ignored, the old ones
  // afterwards are no change, and only the last row is a real move.
  for (const [minimized, bounds, moves] of [
    [true, normal, 0],
    [false, maximized, 0],
    [false, normal, 1],
  ] as const) {
    Object.assign(native, { minimized, bounds });
    native.emit('move');
    assert.equal(moved.mock.callCount(), moves);
  }
});

test('a window keeps its size when it is moved to a display of another scale, and back', () => {
  // One call is not enough in the fake: on the way to -900 the width of 600 becomes 900, and on
  // the way back 400. Once the window is on the display, the same bounds are no longer scaled.
  for (const x of [-900, 100]) {
    const bounds = { x, y: 0, width: 600, height: 180 };
    window.setBounds(bounds);
    assert.deepEqual(native.bounds, bounds);
  }
});

test('a window can be fitted to a display that has become smaller than its minimum, and has that again afterwards', () => {
  const minimumSize = { width: 1100, height: 680 };
  const main = platform.windows.create({
    role: 'main',
    profile: '',
    title: '测试',
    bounds: native.bounds,
    minimumSize,
  });
  const fitted = BrowserWindow.latest;
  // The first size is below the minimum in both directions, so the minimum has to give way; the
  // second has room for it.
  for (const size of [
    { width: 1024, height: 528 },
    { width: 1280, height: 840 },
  ]) {
    main.setBounds({ x: 0, y: 0, ...size });
    assert.deepEqual(fitted.bounds, { x: 0, y: 0, ...size });
  }
  // Goes to the native window directly, past the platform, and so shows which minimum is in force:
  // 300 × 200 grows to 1100 × 680.
  fitted.setBounds({ x: 0, y: 0, width: 300, height: 200 });
  assert.deepEqual(fitted.bounds, { x: 0, y: 0, ...minimumSize });

  const narrow = { x: 0, y: 0, width: 864, height: 840 };
  main.setBounds(narrow);
  fitted.minimized = true;
  // A minimized window ignores new bounds but not a new minimum. Raised to 1100 now, it would make
  // the window return wider than its 864.
  main.setBounds({ ...narrow, width: 1280 });
  fitted.restore();
  assert.deepEqual(fitted.bounds, narrow, 'wider once it is back');
});

// The number is how often the event is held back: once for the query, not at all for the final
// notice.
for (const [name, delays] of [
  ['query-session-end', 1],
  ['session-end', 0],
] as const)
  test(`${name} starts the ordered shutdown`, (t) => {
    const quits = app.quits;
    const preventDefault = t.mock.fn();
    native.emit(name, { preventDefault });
    assert.equal(app.quits, quits + 1);
    assert.equal(preventDefault.mock.callCount(), delays);
  });

test('a quit and the closing of a window wait for the host when it holds them back', (t) => {
  const held = t.mock.fn();
  let isLive = false;
  const holdWhileLive = (hold: () => void) => isLive && hold();
  platform.lifecycle.on('quitRequested', holdWhileLive);
  window.on('closing', holdWhileLive);
  // The loop assigns the outer `isLive`, which the listeners read at each event. The 2 is one hold
  // for the quit and one for the window.
  for (isLive of [false, true]) {
    app.emit('before-quit', { preventDefault: held });
    native.emit('close', { preventDefault: held });
    assert.equal(held.mock.callCount(), isLive ? 2 : 0);
  }
});

test('a question that is closed without an answer counts as cancelled, not as its default', async () => {
  const question = { kind: 'question', title: '充值', message: '充值 100 元？', buttons: ['充值', '取消'] } as const;
  // The fake answers with the `cancelId` it is given, so 1 shows that `cancelButton` arrived there
  // and was not mixed up with the default.
  assert.equal(await platform.dialogs.ask({ ...question, defaultButton: 0, cancelButton: 1 }), 1);
});

test('the page of a live session can neither be left nor open another window', async (t) => {
  await window.loadMarkup('字幕');
  const stopped = t.mock.fn();
  for (const leave of ['will-navigate', 'will-redirect'])
    native.webContents.emit(leave, { url: 'https://other.test/', preventDefault: stopped });
  assert.equal(stopped.mock.callCount(), 2);
  assert.deepEqual(native.webContents.openWindow(), { action: 'deny' });
});

test('the portable program starts anew from its own file, because its running copy goes away', (t) => {
  t.after(() => delete process.env.PORTABLE_EXECUTABLE_FILE);
  process.env.PORTABLE_EXECUTABLE_FILE = 'D:\\汀帆同传.exe';
  platform.lifecycle.relaunch();
  assert.equal(app.relaunched?.execPath, 'D:\\汀帆同传.exe');
});

test('a file dialog opens where the last file was found, also after one that was closed without a choice', async (t) => {
  const openedIn: (string | undefined)[] = [];
  // The first dialog has no folder yet, since no earlier test chooses a file. The empty answer of
  // the second must leave the folder of the first in place for the third.
  for (const filePaths of [[resolve('/直播资料/价格.xlsx')], [], [resolve('/直播资料/炒锅.pdf')]]) {
    t.mock.method(dialog, 'showOpenDialog', async ({ defaultPath }: { defaultPath?: string }) => {
      openedIn.push(defaultPath);
      return { canceled: filePaths.length === 0, filePaths };
    });
    await platform.dialogs.openFile({ title: '添加商品资料', filters: [] });
  }
  assert.deepEqual(openedIn, [undefined, resolve('/直播资料'), resolve('/直播资料')]);
});
