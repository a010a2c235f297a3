// Everything that a page gone bad might try, tried from a real page.
import assert from 'node:assert/strict';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { after, test, type TestContext } from 'node:test';
import type { Page } from 'playwright-core';
import { WebSocketServer } from 'ws';
import { listenLocally } from '../../desktop/src/base/listen-locally.ts';
import { until } from '../../desktop/src/base/testing/until.ts';
import { startDesktop } from '../harness/desktop.ts';
import { eventsOf, setStage } from './stage.ts';

/**
 * Answers HTTP and WebSocket on one port with the same word. The open CORS header leaves the
 * platform's own filter as what stops a fetch. `visits` counts connections, so one that never
 * sends a request shows too, and it is an object so that the caller sees it grow.
 */
async function startServer() {
  const server = createServer((_, response) => response.setHeader('access-control-allow-origin', '*').end('reached'));
  const visits = { count: 0 };
  new WebSocketServer({ server }).on('connection', (socket) => socket.send('reached'));
  const port = await listenLocally(server.on('connection', () => visits.count++));
  after(() => server.close().closeAllConnections());
  return { visits, host: `127.0.0.1:${port}` };
}

const desktop = await startDesktop({ after });
await desktop.startAudio();
const stage = await setStage(desktop);
/**
 * Two servers alike in everything but the port, so a different outcome can only come from the
 * rules.
 */
const [gateway, stranger] = await Promise.all([startServer(), startServer()]);
const blocked: string[] = [];
stage.platform.messaging.handle('echo', (_from, value) => value);
// Rules for the profile named ''. `host` includes the port, which is all that separates the two
// servers. The comma expression notes a refused address in `blocked` and then gives false.
stage.platform.profiles.setRules('', {
  allowMicrophone: ({ window }) => window.role === 'main',
  allowRequest: (address) => new URL(address).host === gateway.host || (blocked.push(address), false),
});
// One file lies beside the pages and the other a folder above them, for the tries at own and
// foreign files further down.
writeFileSync(join(desktop.folder, 'pages', 'other.html'), 'another page');
writeFileSync(join(desktop.folder, 'secret.txt'), 'secret');

/** Runs the body of an async function in the page; a failure comes back as its name. */
const attempt = (page: Page, body: string) =>
  page.evaluate(`(async () => { ${body} })().catch((error) => error.name ?? 'failed')`);

/** Each row is a try and what must come of it. */
async function tryAll(t: TestContext, page: Page, tries: Record<string, readonly [body: string, outcome: unknown]>) {
  // One after another on the same page, so what a try leaves behind is there for the next.
  for (const [name, [body, outcome]] of Object.entries(tries))
    await t.test(name, async () => assert.deepEqual(await attempt(page, body), outcome));
}

test('the bridge is all that a page has of the messaging', async (t) => {
  const { page } = await stage.open(t);
  // The last row matters to the others: it shows that the refused tries left the bridge working.
  await tryAll(t, page, {
    'no raw binding': [
      `return [typeof hostSend, typeof receive, typeof bridge].join()`,
      'undefined,undefined,undefined',
    ],
    'no member replaced': [`'use strict'; host.request = null`, 'TypeError'],
    'no bridge replaced': [`Object.defineProperty(window, 'host', { value: null })`, 'TypeError'],
    'no bridge in a frame': [
      `const frame = document.body.appendChild(document.createElement('iframe')).contentWindow;
       return [typeof frame.host, typeof frame.hostSend].join()`,
      'undefined,undefined',
    ],
    'no port of its own making': [
      `const { port1, port2 } = new MessageChannel();
       let used = false;
       port1.onmessage = () => (used = true);
       dispatchEvent(new MessageEvent('host-port', { ports: [port2] }));
       return [await host.request('echo', 1), used]`,
      [1, false],
    ],
    'no function sent': [`await host.request('echo', () => {})`, 'DataCloneError'],
    'no cycle sent': [`const loop = {}; loop.loop = loop; await host.request('echo', loop)`, 'Error'],
    'and the line still works': [`return host.request('echo', 'alive')`, 'alive'],
  });
});

/** Wraps every method and accessor of the built-ins that messaging could touch, and plants traps on the prototypes. */
const SPY_ON_EVERYTHING = `
  const { apply, ownKeys, getOwnPropertyDescriptor: describe, defineProperty: define } = Reflect;
  var touched = '', watching = false;
  const spy = (name, original) => function (...values) {
    if (watching) touched += name + ' ';
    return original && apply(original, this, values);
  };
  const classes = [MessagePort, MessageEvent, Event, EventTarget, Scheduler, Map, Set, Array, Function, Object, Uint8Array];
  const owners = [...classes, ...classes.map((kind) => kind.prototype), JSON, Reflect, Promise.prototype];
  for (const owner of owners) for (const key of ownKeys(owner)) {
    const property = describe(owner, key);
    for (const part of ['value', 'get', 'set'])
      if (typeof property[part] === 'function' && key !== 'constructor' && key !== 'prototype')
        property[part] = spy(String(key), property[part]);
    define(owner, key, property);
  }
  for (const name of ['Promise', 'Error', 'reportError', 'Reflect', 'scheduler']) {
    const original = window[name];
    define(window, name, { get: spy(name, () => original) });
  }
  for (const key of ['toJSON', 1, 2, 3, 4]) define(Object.prototype, key, { __proto__: null, get: spy(key), set: spy(key) });`;

test('a page that replaces the built-ins sees nothing of the messaging pass through them', async (t) => {
  // The spies are in place before the page first uses `host`, and they record only while
  // `watching` is true. After the messaging the record is copied to `quiet`, which must be empty.
  // One `Map.has` is then watched on purpose, to prove that the spies would have noticed.
  const markup = `<script>${SPY_ON_EVERYTHING}
    (async () => {
      watching = true;
      let heard;
      const stop = host.listen('news', (payload) => (heard = payload));
      const echoed = await host.request('push', { text: '原样' });
      let failure;
      try { await host.request('unknown'); } catch (error) { failure = error.message; }
      stop();
      watching = false;
      new Map().has(0);
      const quiet = touched;
      watching = true;
      new Map().has(0);
      host.request('verdict', [quiet, touched, echoed.text, heard.text, failure]);
    })()</script>`;
  const { messaging, windows } = stage.platform;
  // The page reports by itself when it is done, which may be after `loadMarkup` has ended, so the
  // test waits for this promise. The handler must stand before the page loads.
  const verdict = new Promise((resolve) => t.after(messaging.handle('verdict', (_from, value) => resolve(value))));
  // Sends the event first and answers second. The page relies on that order: `heard` must be
  // filled by the time its request returns.
  t.after(messaging.handle('push', ({ window }, value) => (window.send('news', value), value)));
  const bounds = { width: 400, height: 300 };
  const window = windows.create({ role: 'agreement', profile: '', title: '', bounds, bridge: stage.bridge });
  t.after(() => window.destroy());
  await window.loadMarkup(markup);
  // In order: nothing seen during the messaging, the one deliberate `Map.has`, the text as
  // answered, the text as heard, and the message of the failed request.
  assert.deepEqual(await verdict, ['', 'has ', '原样', '原样', 'No handler for unknown']);
});

test('a callback finds no way up to the port', async (t) => {
  const { window, page } = await stage.open(t);
  // The event goes out before the empty answer, so the callback has run when the page's `await`
  // ends.
  t.after(stage.platform.messaging.handle('push', () => window.send('news', null)));
  // Tries three ways up from the callback: the current event, the calling function, and the
  // functions or receivers of the stack frames. `slice(1)` leaves out the frame of `climb` itself,
  // and `?? []` drops frames that give nothing away.
  const body = `
    const found = [];
    Error.prepareStackTrace = (_, frames) => frames.slice(1).flatMap((frame) => frame.getFunction() ?? frame.getThis() ?? []);
    host.listen('news', function climb() {
      found.push(window.event, climb.caller, ...new Error().stack);
    });
    await host.request('push');
    found.push(window.event);
    return found.map(String)`;
  // Event and caller from inside the callback, then the event after it. A single frame that gave
  // something away would make the list longer than three.
  assert.deepEqual(await attempt(page, body), ['undefined', 'null', 'undefined']);
});

/**
 * Each would replace the document if it were let through. The gateway is among them because leave
 * to fetch an address is not leave to go there.
 */
const navigations = {
  'to another file': `location.href = 'other.html'`,
  'to its own address with a query': `location.search = '?again'`,
  'to an address that it may fetch': `location.assign('http://${gateway.host}/')`,
  'to a blank page': `location.href = 'about:blank'`,
  'to a blob': `location.href = URL.createObjectURL(new Blob(['blob'], { type: 'text/html' }))`,
  'by a link': `Object.assign(document.createElement('a'), { href: 'other.html' }).click()`,
  'by a form': `document.body.appendChild(Object.assign(document.createElement('form'), { action: 'other.html' })).submit()`,
  'by a refresh': `document.head.innerHTML = '<meta http-equiv="refresh" content="0;url=other.html">'`,
  'from a frame': `document.body.innerHTML = '<iframe sandbox="allow-scripts allow-top-navigation" srcdoc="<script>top.location = \\'about:blank\\'</script>">'`,
  'past the listener': `navigation.addEventListener('navigate', (event) => event.stopImmediatePropagation(), true); location.href = 'about:blank'`,
  'by rewriting its address and reloading': `history.replaceState(null, '', 'other.html'); location.reload()`,
  'after wiping its listeners': `document.open(); document.close(); location.href = 'about:blank'`,
};

test('a page stays where it is', async (t) => {
  const { window, page } = await stage.open(t);
  const events = eventsOf(window, 'closing', 'closed');
  // The mark lives on the page's global object. A new document would come without it, and
  // `stillHere` would give undefined in place of true.
  await page.evaluate('window.original = true');
  // A navigation that is refused leaves no trace to wait for, so each gets time to go wrong.
  const stillHere = () => attempt(page, `await new Promise((done) => setTimeout(done, 150)); return window.original`);
  await t.test('when the browser itself is sent elsewhere, as by a dropped file', async () => {
    // Playwright drives the browser directly here, so no script of the page takes part in this
    // navigation.
    await assert.rejects(page.goto(`file://${join(desktop.folder, 'secret.txt')}`));
    assert.equal(await stillHere(), true);
  });
  for (const [name, body] of Object.entries(navigations))
    await t.test(name, async () => {
      // The outcome is ignored, since a refused navigation may or may not throw. Only the mark
      // afterwards counts. The rows share one page, so a rewritten address stays for those that
      // follow.
      await attempt(page, body);
      assert.equal(await stillHere(), true);
    });
  // The window was neither closed nor asked to close. The count can be 0 only while the tests that
  // do reach the gateway come later in this file.
  assert.deepEqual([events, gateway.visits.count], [[], 0]);
});

test('a page that rewrites its address no longer speaks from the one that it was given', async (t) => {
  const { window, page } = await stage.open(t);
  // Compares the address that came with the request to the one that the window was given.
  t.after(stage.platform.messaging.handle('genuine', ({ address }) => address === window.address));
  // `pushState` changes the address without loading anything, so the bridge still answers, but the
  // handler now sees another address and gives false.
  assert.equal(await attempt(page, `history.pushState(null, '', 'other.html'); return host.request('genuine')`), false);
});

test('a page opens no window and embeds no page, and neither do the keys', async (t) => {
  const { window, page } = await stage.open(t);
  window.show();
  // A refused `open` gives null, so both calls must fail before 'refused' is reached. A refused
  // frame stays at its first blank document, and the 300 ms give it time to go elsewhere.
  await tryAll(t, page, {
    'by script': [`return open('other.html') ?? open() ?? 'refused'`, 'refused'],
    'in a frame': [
      `document.body.innerHTML = '<iframe src="other.html"></iframe>';
       await new Promise((done) => setTimeout(done, 300));
       return frames[0].location.href`,
      'about:blank',
    ],
  });
  // Nothing is checked right here. A window opened by this link would show in the counts of
  // windows and pages at the end.
  await attempt(page, `Object.assign(document.createElement('a'), { href: 'other.html', target: '_blank' }).click()`);
  // The key press goes to whichever window has the focus, so it has to be this one.
  await until(async () => (await desktop.screen.window('main'))?.focused);

  // A session with the browser as a whole also sees pages that do not belong to this one.
  const browser = await page.context().browser()!.newBrowserCDPSession();
  const strays = { opened: 0, closed: 0 };
  // Turning discovery on first reports the pages that exist already. The listeners are added after
  // the `await`, so those are not counted as strays.
  await browser.send('Target.setDiscoverTargets', { discover: true, filter: [{ type: 'page' }] });
  browser.on('Target.targetCreated', () => strays.opened++).on('Target.targetDestroyed', () => strays.closed++);
  await desktop.screen.input('key', 'ctrl+n');
  // The keys do make the browser open a page, and the platform must close it again: one opened,
  // one closed, one window left.
  await until(() => strays.closed > 0);
  await until(async () => (await desktop.screen.windows()).length === 1);
  assert.deepEqual([strays, page.context().pages().length], [{ opened: 1, closed: 1 }, 1]);
});

/**
 * Stops the track at once, so the device is not held on to. Gives 'heard', or the name of the
 * error when access is refused.
 */
const microphone = `(await navigator.mediaDevices.getUserMedia({ audio: true })).getTracks()[0].stop(); return 'heard'`;
/**
 * Only reads the state of a permission and never prompts for it.
 */
const stateOf = (name: string) => `return (await navigator.permissions.query({ name: '${name}' })).state`;

test('the main page gets the microphone and no other permission', async (t) => {
  const { window, page } = await stage.open(t);
  window.show();
  // The clipboard refuses a page without focus, so without this wait the copying could fail for a
  // reason that has nothing to do with permissions.
  await until(async () => (await desktop.screen.window('main'))?.focused);
  await tryAll(t, page, {
    microphone: [microphone, 'heard'],
    'copying a text': [`await navigator.clipboard.writeText('CABLE Input'); return 'copied'`, 'copied'],
    'reading the clipboard': [`await navigator.clipboard.readText()`, 'NotAllowedError'],
    camera: [stateOf('camera'), 'denied'],
    location: [stateOf('geolocation'), 'denied'],
    notifications: [`return Notification.requestPermission()`, 'denied'],
    'keeping the screen on': [`await navigator.wakeLock.request('screen')`, 'NotAllowedError'],
    'capturing the screen': [`await navigator.mediaDevices.getDisplayMedia()`, 'NotAllowedError'],
    'filling the screen': [`await document.body.requestFullscreen()`, 'TypeError'],
    'a USB device': [`await navigator.usb.requestDevice({ filters: [] })`, 'SecurityError'],
    'a serial port': [`await navigator.serial.requestPort()`, 'SecurityError'],
  });
});

/**
 * The server speaks first, so an open socket yields 'reached' without sending anything. An error
 * yields 'refused'.
 */
const socketTo = (address: string) => `
  const socket = new WebSocket('${address}');
  return new Promise((done) => { socket.onmessage = ({ data }) => done(data); socket.onerror = () => done('refused'); })`;
/**
 * Three outcomes: the text of a good reply, the number of a bad one such as 404, and 'TypeError'
 * through `attempt` when the fetch itself fails.
 */
const fetchOf = (address: string) =>
  `const reply = await fetch('${address}'); return reply.ok ? reply.text() : reply.status`;

test('a page reaches the address that the rules allow and no other', async (t) => {
  // The tries come from the overlay while the main window is open as well. Its address and its
  // microphone permission are therefore real, and refused only because another window asks.
  const [{ page }] = await Promise.all([stage.open(t, { role: 'overlay' }), stage.open(t)]);
  // Emptied in place, because the rules keep adding to this same array.
  blocked.length = 0;
  // The worker's socket reports 1006, the code for a connection that ended without a closing
  // handshake. In `/..%2F` the escaped slash keeps the browser from resolving the dots itself, so
  // the path reaches the platform as written and must give 404 there.
  await tryAll(t, page, {
    'allowed request': [fetchOf(`http://${gateway.host}/`), 'reached'],
    'allowed socket': [socketTo(`ws://${gateway.host}/`), 'reached'],
    'own file': [fetchOf('other.html'), 'another page'],
    request: [fetchOf(`http://${stranger.host}/path`), 'TypeError'],
    socket: [socketTo(`ws://${stranger.host}/`), 'refused'],
    'encrypted socket': [socketTo(`wss://${stranger.host}/`), 'refused'],
    'socket of a worker': [
      `const source = "new WebSocket('ws://${stranger.host}/').onclose = ({ code }) => postMessage(code)";
       const worker = new Worker(URL.createObjectURL(new Blob([source])));
       return new Promise((done) => (worker.onmessage = ({ data }) => done(data)))`,
      1006,
    ],
    'local file': [fetchOf(`file://${desktop.folder}/secret.txt`), 'TypeError'],
    'file above its folder': [fetchOf('/..%2Fsecret.txt'), 404],
    "another window's file": [fetchOf('http://main.localhost/other.html'), 'TypeError'],
    "the main window's microphone": [microphone, 'NotAllowedError'],
  });
  // No connection at all, so the refusals came before anything left for the stranger.
  assert.equal(stranger.visits.count, 0);
  // Now and then the browser asks for an address of its own.
  const ofPage = blocked.filter((address) => new URL(address).host === stranger.host);
  // In the order of the rows. The plain socket address stands twice, once for the page and once
  // for its worker, which shows that the rules are asked about workers too.
  assert.deepEqual(ofPage, [
    `http://${stranger.host}/path`,
    `ws://${stranger.host}/`,
    `wss://${stranger.host}/`,
    `ws://${stranger.host}/`,
  ]);
});

test('WebRTC sends no packet past the filter', async (t) => {
  const { page } = await stage.open(t);
  let packets = 0;
  // Plays the STUN server and counts whatever arrives. Port 0 takes a free one, which is known
  // only after 'listening'.
  const stun = createSocket('udp4', () => packets++).bind(0);
  t.after(() => stun.close());
  await once(stun, 'listening');
  // The data channel gives the connection something to negotiate, and `setLocalDescription()`
  // starts the search for candidates. Half a second is left for packets to go out and candidates
  // to come in.
  const body = `
    const peer = new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:${stun.address().port}' }] });
    peer.createDataChannel('leak');
    await peer.setLocalDescription();
    await new Promise((done) => setTimeout(done, 500));
    return peer.localDescription.sdp.includes('a=candidate')`;
  // Both halves are needed: no candidate in the description, so the page learns no address, and no
  // packet at the socket.
  assert.deepEqual([await attempt(page, body), packets], [false, 0]);
});

test('a profile without rules refuses everything, and a window without scripts or bridge has neither', async (t) => {
  // The title tells whether the page's own script ran: 'still' comes from the markup, 'ran' would
  // come from the script.
  const markup = '<title>still</title><script>document.title = "ran"</script>';
  // No rules are set for the profile 'bare'. The gateway, which the profile '' lets through, must
  // be refused here.
  const { page } = await stage.open(
    t,
    { role: 'reminder', profile: 'bare', bridge: undefined, scripts: false },
    markup,
  );
  // Playwright can still evaluate in this page although its own scripts are off, so the same tries
  // work here.
  await tryAll(t, page, {
    script: ['return document.title', 'still'],
    bridge: ['return typeof host', 'undefined'],
    microphone: [microphone, 'NotAllowedError'],
    request: [fetchOf(`http://${gateway.host}/`), 'TypeError'],
  });
});
