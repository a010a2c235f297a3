// The Chromium platform's windows as the user meets them: by the pixels on the screen, the mouse and the frame's buttons.
import assert from 'node:assert/strict';
import { after, test, type TestContext } from 'node:test';
import { isDeepStrictEqual } from 'node:util';
import { until } from '../../desktop/src/base/testing/until.ts';
import type { BridgeChannel } from '../../desktop/src/shared/bridge/bridge-channel.ts';
import { startDesktop } from '../harness/desktop.ts';
import { enterHostWorld, eventsOf, setStage } from './stage.ts';

/**
 * The constant exists only inside the pages. The callbacks given to `page.evaluate` are sent there
 * to run, and this declaration lets them type-check here.
 */
declare const host: BridgeChannel;

const desktop = await startDesktop({ after });
const stage = await setStage(desktop);
const { screen } = desktop;
const { messaging } = stage.platform;

/**
 * `DESKTOP` is the colour of the bare screen, seen at a point where no window paints.
 */
const [BLUE, RED, GREEN, DESKTOP] = ['#0000ff', '#ff0000', '#00ff00', '#000000'];
const MAIN = { x: 100, y: 100, width: 900, height: 600 };
const OVERLAY = { x: 200, y: 400, width: 700, height: 200 };
const CAPTION = { x: 100, y: 50, width: 300, height: 100 };
/**
 * A shape counts from the overlay's own corner, so `CAPTION` covers 300 to 600 across and 450 to
 * 550 down on the screen. This point lies inside it. The next one lies outside it, but still
 * within both `OVERLAY` and `MAIN`.
 */
const onCaption = { x: 450, y: 500 };
const besideCaption = { x: 800, y: 500 };

/**
 * The page fills its window with one colour, so a single pixel tells which window is on top. Each
 * click is reported with its screen position, which `whoTakes` compares with the point it clicked.
 */
const painted = (colour: string, style = '') =>
  `<html style="background: ${colour}; height: 100%; ${style}" onclick="host.request('clicked', event.screenX)">`;
/**
 * Polls because painting and the window manager lag behind the calls: a single reading straight
 * after `show()` could still see the old picture.
 */
const shows = (point: { x: number; y: number }, colour: string) =>
  until(async () => (await screen.colourAt(point)) === colour);
const focusedRole = async () => (await screen.windows()).find(({ focused }) => focused)?.role;

/**
 * Returns only once the window is both painted and focused, so a later check that `main` holds the
 * focus cannot pass or fail by timing.
 */
async function showMain(t: TestContext) {
  const main = await stage.open(t, { bounds: MAIN }, painted(BLUE));
  main.window.show();
  await shows(besideCaption, BLUE);
  await until(async () => (await focusedRole()) === 'main');
  return main;
}

const openOverlay = (t: TestContext, style?: string) =>
  stage.open(t, { role: 'overlay', bounds: OVERLAY, transparent: true, alwaysOnTop: 'floating' }, painted(RED, style));

/**
 * The role of the window that a real click at this point reaches. It clicks until one does: until the window manager
 * has followed a change of shape, its own frame swallows the click.
 */
async function whoTakes(point: { x: number; y: number }): Promise<string> {
  let taker = '';
  // Only a click at the asked position counts. A late report from an earlier click at x 450 cannot
  // answer a question about x 800.
  const stopListening = messaging.handle('clicked', ({ window }, x) => x === point.x && (taker = window.role));
  return until(async () => {
    await screen.click(point);
    // Gives one click a second to be reported. The empty string then counts as no result, so the
    // outer `until` clicks again.
    return until(() => taker, 1000).catch(() => '');
  }).finally(stopListening);
}

test('a window is not on the screen until shown, and comes back where it was', async (t) => {
  const { window } = await stage.open(t, { bounds: MAIN }, painted(BLUE));
  assert.deepEqual(await screen.windows(), []);
  // Several rounds, because a window could drift a little with each hide and show, which one round
  // might not reveal.
  for (let round = 0; round < 3; round++) {
    window.show();
    // `MAIN` serves as a point here: its x and y are the upper left corner, so the content must
    // begin exactly there.
    await shows(MAIN, BLUE);
    const shown = await screen.window('main');
    assert.deepEqual([shown?.bounds, shown?.framed, shown?.inTaskBar], [MAIN, true, true]);
    window.hide();
    await shows(MAIN, DESKTOP);
    await until(async () => (await screen.windows()).length === 0);
  }
});

test('the overlay has no frame, takes no focus, stays on top, and is there only within its shape', async (t) => {
  const { window: overlay } = await openOverlay(t);
  // The overlay is open but still hidden while the main window takes the focus. Showing it
  // afterwards proves that it leaves the focus where it was.
  const { window: main } = await showMain(t);
  overlay.show({ focus: false });
  await shows(besideCaption, RED);
  const shown = await screen.window('overlay');
  assert.deepEqual([shown?.bounds, shown?.framed, await focusedRole()], [OVERLAY, false, 'main']);

  overlay.setShape(CAPTION);
  // Bringing the main window forward must not cover the overlay: the caption stays red, while the
  // part outside the shape shows blue.
  main.present();
  await shows(besideCaption, BLUE);
  // Picture and mouse are checked separately, since a window could be invisible at a point and
  // still take its clicks.
  assert.deepEqual([await whoTakes(besideCaption), await screen.colourAt(onCaption)], ['main', RED]);
  assert.equal(await whoTakes(onCaption), 'overlay');

  overlay.setClickThrough(true);
  // The overlay may still take a few clicks before the change arrives, so the whole question is
  // repeated until the main window answers.
  await until(async () => (await whoTakes(onCaption)) === 'main');
  assert.equal(await screen.colourAt(onCaption), RED);

  overlay.hide();
  await shows(onCaption, BLUE);
  overlay.show({ focus: false });
  // The overlay now reaches from 200 to 950, so x 800 is still within its bounds. Blue there shows
  // that the shape outlived the hiding and the resizing.
  overlay.setBounds({ ...OVERLAY, width: 750 });
  await shows(onCaption, RED);
  await shows(besideCaption, BLUE);

  // With `null` the whole window is there again, and clicks beside the former caption reach the
  // overlay once more.
  overlay.setShape(null);
  overlay.setClickThrough(false);
  await until(async () => (await whoTakes(besideCaption)) === 'overlay');
});

test('the user drags the overlay by its drag region', async (t) => {
  const { window } = await openOverlay(t, '-webkit-app-region: drag');
  window.show();
  await shows(onCaption, RED);
  // The button stays down while the position is polled, and is released only after the window has
  // followed. From 200, 400 the move by 30 and 20 must lead to 230, 420.
  await screen.input('mousemove', onCaption.x, onCaption.y, 'mousedown', 1, 'mousemove_relative', 30, 20);
  const dragged = { ...OVERLAY, x: OVERLAY.x + 30, y: OVERLAY.y + 20 };
  await until(async () => isDeepStrictEqual((await screen.window('overlay'))?.bounds, dragged));
  await screen.input('mouseup', 1);
  // The host's own idea of the bounds must agree with the screen, although it was the user who
  // moved the window.
  assert.deepEqual(window.bounds(), dragged);
});

test('a notice stays out of the task bar and the focus, and takes a new text', async (t) => {
  // The main window comes first so that there is a focus which the notice could wrongly take.
  await showMain(t);
  const bounds = { x: 200, y: 460, width: 640, height: 80 };
  const options = { role: 'reminder', bounds, transparent: true, alwaysOnTop: 'screen-saver', notice: true } as const;
  const { window } = await stage.open(t, options, painted(RED));
  const events = eventsOf(window, 'closing');
  window.show();
  await shows(onCaption, RED);
  // The second load starts before the first has ended. Both promises must still resolve, the later
  // text must win, and no `closing` may be reported on the way.
  await Promise.all([window.loadMarkup(painted(BLUE)), window.loadMarkup(painted(GREEN))]);
  await shows(onCaption, GREEN);
  await until(async () => (await screen.window('reminder'))?.inTaskBar === false);
  assert.deepEqual([(await screen.window('reminder'))?.bounds, await focusedRole(), events], [bounds, 'main', []]);
});

test('the host hears when the user moves and resizes a window, and can bring a minimized one back', async (t) => {
  const { window } = await showMain(t);
  const events = eventsOf(window, 'moved', 'resized');
  const { id } = (await screen.window('main'))!;
  await screen.input('windowmove', id, 300, 200, 'windowsize', id, 700, 500);
  await until(() => events.includes('moved') && events.includes('resized'));
  // The bounds are compared with what the screen reports and not with the requested numbers, so
  // the test does not depend on how the window manager counts the frame.
  await until(async () => isDeepStrictEqual(window.bounds(), (await screen.window('main'))?.bounds));

  await screen.input('windowminimize', id);
  // Moved to about 300, 200 with a size of 700 by 500, the window still covers this point. The
  // bare desktop there means that it was really minimized.
  await shows(besideCaption, DESKTOP);
  window.present();
  await shows(besideCaption, BLUE);
  await until(async () => (await focusedRole()) === 'main');
});

test('a reload is no closing, keeps the bridge, and gets no answer that was meant for the page before', async (t) => {
  const { window, page } = await stage.open(t);
  // Listening starts after the first page has loaded, so the two `loaded` at the end belong to the
  // two reloads.
  const events = eventsOf(window, 'closing', 'loaded');
  const answers: ((answer: string) => void)[] = [];
  // Each question is left open and its answer function kept in order of arrival, so the test
  // decides when each page is answered.
  t.after(messaging.handle('ask', () => new Promise((answer) => answers.push(answer))));
  // `void` keeps `evaluate` from waiting for an answer that this page will never get.
  await page.evaluate(() => void host.request('ask'));
  await until(() => answers.length === 1);
  await page.reload();
  const answer = page.evaluate(() => host.request('ask'));
  await until(() => answers.length === 2);
  // The old answer goes out while the new page is still waiting. If it got through, the pending
  // request would end with `stale`.
  answers[0]!('stale');
  answers[1]!('fresh');
  assert.equal(await answer, 'fresh');
  // This time the page reloads itself, which must count as a loading and not as a closing too.
  await page.evaluate(() => location.reload());
  await until(() => events.length >= 2);
  assert.deepEqual(events, ['loaded', 'loaded']);
});

test('the screen is kept awake until the last blocker is released', async (t) => {
  const inHostWorld = await enterHostWorld((await showMain(t)).page);
  const { power } = stage.platform;
  // Wraps the browser's request so that every lock it grants is kept for inspection. This has to
  // happen before the first `block()`, or its lock would go unseen. `bind` is needed because the
  // native method works only on its own object.
  await inHostWorld(`
    const locks = [], request = navigator.wakeLock.request.bind(navigator.wakeLock);
    navigator.wakeLock.request = (type) => request(type).then((lock) => (locks.push(lock), lock));`);
  const awake = () => inHostWorld('locks.some(({ released }) => !released)');
  const [first, second] = [power.block(), power.block()];
  power.release(first);
  await until(awake);
  // Only now must every granted lock be released. The strict comparison with `false` also keeps an
  // absent reply from passing.
  power.release(second);
  await until(async () => (await awake()) === false);
});
