/*
 * Runs the subtitle overlay on a simulated desktop and checks when it shows, where it stands,
 * which clicks it takes and which subtitles count as drawn. The placement tests move it, change
 * the displays or the main window, and compare bounds. A move followed by `dropped` is the
 * seller's choice and is remembered for that display, while a bare `setBounds` stands for a move
 * by the system. The overlay answers a change of displays at once, so the clock is advanced only
 * where the main window, which waits, takes part.
 */
import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import type { MemoryPlatformOptions, MemoryWindow } from '../../platform/testing/memory-platform.ts';
import type { Rectangle } from '../../shared/geometry.ts';
import { createDesk, SIDE_AREA } from './testing/desk.ts';

const top = { topFrame: true };
const caption = { x: 20, y: 150, width: 1000, height: 100 };
const diagnosticContext = { sessionId: 'desktop-1', segmentStartElapsedMs: 5, generation: 2 };
const sentence = { active: true, translation: 'Hello', diagnosticContext };

/**
 * `setOverlayVisible` creates the window if there is none, so the window can be looked up only
 * after it.
 */
async function shownOverlay(t: TestContext, desktop?: Partial<MemoryPlatformOptions>) {
  const desk = createDesk(t, desktop);
  desk.overlay.setOverlayVisible(true);
  await desk.loaded();
  return { ...desk, window: desk.platform.window('overlay')! };
}

/**
 * The bounds have to be in place before `dropped` reports them as the seller's choice.
 */
function drag(window: MemoryWindow, bounds: Rectangle): void {
  window.setBounds(bounds);
  window.events.emit('dropped');
}

test('an update without a window is kept for the page that loads later', async (t) => {
  const { platform, overlay, loaded } = createDesk(t);
  // The update is not accepted, but it still gets a request number, and its text is sent once a
  // window has loaded. Nothing has asked for that window to be shown, so it stays hidden.
  assert.deepEqual(overlay.updateOverlay(sentence, top), { accepted: false, renderExpected: false, requestId: 1 });
  overlay.createOverlayWindow();
  await loaded();
  const { visible, sent } = platform.window('overlay')!;
  assert.equal(visible, false);
  assert.partialDeepStrictEqual(sent, [{ kind: 'onOverlayPayload', payload: { translation: 'Hello' } }]);
});

test('it appears without taking the focus, and can be captured', async (t) => {
  const { window } = await shownOverlay(t);
  assert.deepEqual([window.visible, window.focused, window.contentProtection], [true, false, false]);
});

test('a request to hide wins over a page that is still loading', async (t) => {
  const { overlay, loaded } = createDesk(t);
  overlay.setOverlayVisible(true);
  overlay.setOverlayVisible(false);
  await loaded();
  assert.equal(overlay.window()!.visible, false);
});

test('closing only hides it, until the application quits', async (t) => {
  const { host, overlay, window } = await shownOverlay(t);
  window.close();
  assert.deepEqual([window.visible, window.destroyed], [false, false]);
  overlay.setOverlayVisible(true);
  assert.equal(window.visible, true);
  // From here on the same call really closes the window, and the control lets go of it.
  host.quitting = true;
  window.close();
  assert.equal(overlay.window(), null);
});

test('it stays where it was dragged, and follows the main window to another display when visible', async (t) => {
  const { host, main, overlay, window } = await shownOverlay(t);
  const mainWindow = main.createMainWindow();
  const dragged = { x: 10, y: 10, width: 800, height: 200 };
  drag(window, dragged);
  mainWindow.setBounds({ x: 40, y: 0, width: 1100, height: 680 });
  overlay.setOverlayVisible(false);
  mainWindow.setBounds(SIDE_AREA);
  assert.deepEqual(window.bounds(), dragged);

  // Showing it makes up for the move that it missed while hidden. It keeps its 800 by 200 and
  // stands centred on the main window's display, 48 px above the bottom edge. Once the main window
  // returns, it takes the dragged place again and not a centred one.
  overlay.setOverlayVisible(true);
  assert.deepEqual(window.bounds(), { x: -1680, y: 1192, width: 800, height: 200 });
  mainWindow.setBounds({ x: 0, y: 0, width: 1100, height: 680 });
  assert.deepEqual(window.bounds(), dragged);
  assert.deepEqual(host.records.at(-1), [
    'overlay.display_placement',
    { reason: 'main-window-moved', repositioned: true, targetDisplayId: 'laptop', bounds: dragged },
  ]);
});

test('a smaller display takes it in, and the former one gets it back as it was', async (t) => {
  const { platform, window } = await shownOverlay(t);
  const placed = { x: 60, y: 500, width: 1200, height: 200 };
  drag(window, placed);
  const show = (width: number, height: number) =>
    platform.changeDisplays([{ id: 'laptop', workArea: { x: 0, y: 0, width, height } }]);
  // 1200 px do not fit into 1024, so the width is cut and the overlay goes to the foot: 600 - 200
  // - 48 = 352. These bounds must not replace the seller's, or the return to 1366 px would keep
  // the narrow size.
  show(1024, 600);
  assert.deepEqual(window.bounds(), { x: 0, y: 352, width: 1024, height: 200 });
  show(1366, 728);
  assert.deepEqual(window.bounds(), placed);

  // The new drag replaces the former one. It fits the larger display, so the overlay stays near
  // the top there.
  drag(window, { ...placed, y: 10 });
  show(1920, 1040);
  assert.equal(window.bounds().y, 10);
});

const FULL_HD = { id: 'desk', workArea: { x: 0, y: 0, width: 1920, height: 1040 } };
const besideVirtual = { id: 'desk', workArea: { ...FULL_HD.workArea, x: 1920 } };
// Each row holds the displays during the session and the part of the bounds that Windows changes
// before the host hears of them. In the last one the old display lies 1920 px further right, and
// the overlay goes with it: 60 + 1920 = 1980.
for (const [session, displays, movedBySystem] of [
  ['a smaller size', [{ id: 'desk', workArea: { x: 0, y: 0, width: 720, height: 1240 } }], { x: 0, width: 720 }],
  ['a display of its own', [{ id: 'remote', workArea: { x: 0, y: 0, width: 1024, height: 728 } }], { x: 0, y: 488 }],
  ['a second, primary display', [{ ...FULL_HD, id: 'virtual' }, besideVirtual], { x: 1980 }],
] as const)
  test(`a remote session with ${session} leaves it where it was, although Windows moves it first`, async (t) => {
    const { platform, window } = await shownOverlay(t, { displays: [FULL_HD] });
    const placed = { x: 60, y: 600, width: 1200, height: 240 };
    drag(window, placed);
    // The second round shows that the first session has not overwritten the remembered place.
    for (let evening = 0; evening < 2; evening++) {
      const moved = { ...placed, ...movedBySystem };
      window.setBounds(moved);
      platform.changeDisplays([...displays]);
      if (displays.length === 2) {
        assert.deepEqual(window.bounds(), moved);
        // Its own display is still there, only shifted, so the overlay was left alone. Windows
        // also moves it back by itself, again before the change is reported.
        window.setBounds(placed);
      }
      platform.changeDisplays([FULL_HD]);
      assert.deepEqual(window.bounds(), placed);
    }
  });

test('on a larger display it leaves the main window’s buttons free, unless the seller has dragged it', async (t) => {
  const small = { id: 'laptop', workArea: { x: 0, y: 0, width: 1536, height: 912 } };
  const { platform, window } = await shownOverlay(t, { displays: [small] });
  const opened = window.bounds();
  platform.changeDisplays([FULL_HD]);
  assert.deepEqual(window.bounds(), { x: 440, y: 722, width: 1040, height: 270 });
  platform.changeDisplays([small]);
  // These are the bounds with which it opened, x 248 and y 594, but now the seller has dropped it
  // there. That alone keeps it from going to 440 and 722 on the larger display.
  drag(window, opened);
  platform.changeDisplays([FULL_HD]);
  assert.deepEqual(window.bounds(), opened);
});

test('changing displays leave it on the one to which the seller has dragged it, and else beside the main window', async (t) => {
  const { platform, clock, main, window } = await shownOverlay(t);
  const mainWindow = main.createMainWindow();
  const laptop = { id: 'laptop', workArea: { x: 0, y: 0, width: 1366, height: 728 } };
  const side = { id: 'side', workArea: SIDE_AREA };
  const lowerSide = { ...side, workArea: { ...SIDE_AREA, height: 1360 } };
  const onSide = { x: -2000, y: 1000, width: 1200, height: 240 };
  const onLaptop = { x: 83, y: 440, width: 1200, height: 240 };
  drag(window, onSide);
  // The lower side display still holds the overlay, whose foot is at 1240. When only the laptop is
  // left, it is centred there: (1366 - 1200) / 2 = 83 and 728 - 240 - 48 = 440. That place is a
  // stopgap and not a choice, so the overlay goes back as soon as the side display returns.
  for (const [displays, place] of [
    [[laptop, lowerSide], onSide],
    [[laptop], onLaptop],
    [[laptop, side], onSide],
  ] as const) {
    platform.changeDisplays(displays);
    assert.deepEqual(window.bounds(), place);
  }

  // For 1000 ms after a change, a move of the main window counts as caused by the displays. Only
  // after this wait does the next one count as the seller's own. It brings the overlay to the
  // laptop, where it then stays although the side display is present.
  await clock.advance(1000);
  mainWindow.setBounds(laptop.workArea);
  platform.changeDisplays([laptop, lowerSide]);
  assert.deepEqual(window.bounds(), onLaptop);
});

test('until the seller drags it, it returns to the main window’s display when Windows has moved it to another', async (t) => {
  const { platform, main, window } = await shownOverlay(t);
  main.createMainWindow();
  const opened = window.bounds();
  // No `dropped` follows, so the overlay has no chosen place on the side display, and the next
  // change takes it back to the main window's.
  window.setBounds({ ...opened, x: -2000 });
  platform.changeDisplays([
    { id: 'laptop', workArea: { x: 0, y: 0, width: 1366, height: 728 } },
    { id: 'side', workArea: SIDE_AREA },
  ]);
  assert.deepEqual(window.bounds(), opened);
});

test('a main window that a taskbar lifts does not take along what the seller has dragged to another display', async (t) => {
  const side = { id: 'side', workArea: SIDE_AREA };
  const laptop = (height: number) => ({ id: 'laptop', workArea: { x: 0, y: 0, width: 1536, height } });
  const { platform, clock, main, window } = await shownOverlay(t, { displays: [laptop(864), side] });
  const mainWindow = main.createMainWindow();
  const placed = { x: -2000, y: 1000, width: 1200, height: 240 };
  drag(window, placed);
  // With 864 px the main window opened at y 24, its foot at 864. The work area now ends at 816, so
  // it is lifted to y 0 after a second. Its timer is cleared only after that move, which is
  // therefore reported as `displays-changed` and does not fetch the overlay.
  platform.changeDisplays([laptop(816), side]);
  await clock.advance(1000);
  assert.equal(mainWindow.bounds().y, 0);
  assert.deepEqual(window.bounds(), placed);
});

test('after a crash of its page it opens where the seller had it', async (t) => {
  const { overlay, window, loaded } = await shownOverlay(t);
  const placed = { x: 60, y: 10, width: 1200, height: 200 };
  drag(window, placed);
  window.events.emit('pageGone', { reason: 'crashed', exitCode: 1 });
  window.destroy();
  // This creates another window, so the place must come from what the control remembers. The test
  // asks for the window again below, because `window` is still the destroyed one.
  overlay.setOverlayVisible(true);
  await loaded();
  assert.deepEqual(overlay.window()!.bounds(), placed);
});

test('only the caption takes the mouse, and not even that with click-through on', async (t) => {
  const { host, overlay, window } = await shownOverlay(t);
  assert.equal(window.clickThrough, true);
  // The edges are rounded outwards, so that no part of the caption is lost, and cut off at the
  // window: -10 to 20.2 becomes 0 to 21, and 5.5 to 15.5 becomes 5 to 16.
  overlay.setOverlayInteractiveBounds({ x: -10, y: 5.5, width: 30.2, height: 10 });
  assert.deepEqual([window.shape, window.clickThrough], [{ x: 0, y: 5, width: 21, height: 11 }, false]);
  // The caption reported above still stands, so this shows that the setting outranks it.
  host.settings.overlayClickThrough = true;
  overlay.applyOverlayMousePolicy();
  assert.equal(window.clickThrough, true);
});

test('a window that cannot be shaped follows the click-through setting alone', async (t) => {
  const { overlay, window } = await shownOverlay(t, { canShape: false });
  // Without a shape the window takes the mouse as a whole or not at all. With click-through off it
  // does so from the start, before any caption is reported.
  assert.equal(window.clickThrough, false);
  overlay.setOverlayInteractiveBounds(caption);
  assert.equal(window.shape, null);
});

/**
 * After each of these the last caption may no longer match what is on the screen. If it were kept,
 * an area without text could catch clicks meant for the window below.
 */
const forgetting: Record<string, (window: MemoryWindow) => void> = {
  hiding: (window) => window.hide(),
  resizing: (window) => window.setBounds({ ...window.bounds(), width: 700 }),
  'a crash of the page': (window) => window.events.emit('pageGone', { reason: 'crashed', exitCode: 1 }),
};
for (const [cause, happen] of Object.entries(forgetting))
  test(`after ${cause} every click passes through`, async (t) => {
    const { overlay, window } = await shownOverlay(t);
    overlay.setOverlayInteractiveBounds(caption);
    happen(window);
    assert.equal(window.clickThrough, true);
  });

test('a bad rectangle changes nothing; none, or one outside the window, frees the mouse', async (t) => {
  const { overlay, window } = await shownOverlay(t);
  // The window is 270 px high, so a caption that starts at y 270 has no part inside it. It is a
  // valid rectangle all the same, and is treated like `null` instead of being refused.
  for (const nothing of [null, { ...caption, y: 270 }]) {
    // Needed in each round, because the one before ends with the mouse freed.
    overlay.setOverlayInteractiveBounds(caption);
    for (const bad of [undefined, [], { ...caption, width: 0 }, { ...caption, x: 40_000 }, { ...caption, y: '1' }])
      assert.throws(() => overlay.setOverlayInteractiveBounds(bad), { name: 'TypeError', message: '字幕区域参数无效' });
    assert.deepEqual([window.shape, window.clickThrough], [caption, false]);
    overlay.setOverlayInteractiveBounds(nothing);
    assert.deepEqual([window.shape, window.clickThrough], [{ x: 0, y: 0, width: 1, height: 1 }, true]);
  }
  // A hidden window turns down even a good rectangle, but without an error, so a late report
  // cannot make it take the mouse.
  window.hide();
  assert.deepEqual(overlay.setOverlayInteractiveBounds(caption), { accepted: false });
});

test('a shape that the desktop refuses frees the mouse and fails the report', async (t) => {
  const { overlay, window } = await shownOverlay(t);
  overlay.setOverlayInteractiveBounds(caption);
  // A caption is already in force, so the failure must undo it and not merely leave the old area
  // in place. The error still reaches the caller.
  t.mock.method(window, 'setShape', () => assert.fail('no shape'));
  assert.throws(() => overlay.setOverlayInteractiveBounds({ ...caption, x: 0 }), /no shape/);
  assert.equal(window.clickThrough, true);
});

test('a drawn subtitle counts only while viewers could see it', async (t) => {
  const { host, overlay, window } = await shownOverlay(t);
  assert.equal(overlay.updateOverlay(sentence, { topFrame: false }).renderExpected, false);
  const { requestId } = overlay.updateOverlay(sentence, top);
  const confirms = (from = top) => overlay.confirmOverlayRendered(requestId, from).accepted;

  assert.equal(confirms({ topFrame: false }), false);
  // Each obstacle is set alone and removed again. The sentence belongs to `desktop-1`, so it
  // counts neither without a session nor in another one. A refusal does not use up the request,
  // which is why the same number can still be confirmed at the end.
  for (const obstacle of [{ stopping: true }, { sessionId: null }, { sessionId: 'desktop-2' }]) {
    Object.assign(host, obstacle);
    assert.equal(confirms(), false);
    Object.assign(host, { stopping: false, sessionId: 'desktop-1' });
  }
  window.hide();
  assert.equal(confirms(), false);
  window.show();
  assert.equal(confirms(), true);
  // The refused attempts have left no entry, and the accepted one carries the context that came
  // with the sentence.
  assert.deepEqual(host.rendered, [{ requestId, ...diagnosticContext }]);
});
