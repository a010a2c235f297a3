/*
 * Drives the main window on a simulated desktop and compares its bounds, visibility and records
 * with fixed values. A placement test puts the window somewhere with `setBounds`, tells with an
 * event such as `dropped` or `restored` how it got there, changes the displays and advances the
 * clock, because the window is put right only after 1000 ms without a further change. Without
 * `dropped`, a place does not count as the seller's choice and may give way to the opening place.
 * The last tests cover showing, closing and what is recorded about the page.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createDesk } from './testing/desk.ts';

test('fits a small display and appears only when its page is ready', async (t) => {
  const { platform, main, loaded } = createDesk(t);
  const window = main.createMainWindow();
  const { bounds, minimumSize } = platform.window('main')!.options;
  // A work area of 1366 by 728 gives these numbers: the height is cut from 840 to 728, so nothing
  // is left over above, and x is (1366 - 1280) / 2 = 43.
  assert.deepEqual(bounds, { x: 43, y: 0, width: 1280, height: 728 });
  assert.deepEqual(minimumSize, { width: 1100, height: 680 });
  assert.equal(window.visible, false);
  await loaded();
  assert.equal(window.visible, true);
});

// The offset depends on the height left over by the 840 px window. Below 135 px all of it goes
// above: 960 leaves 120. From there on 282 px (48 + 270 - 36) are kept free below if possible: 976
// leaves 136, too little, so y is 0, and 1160 leaves 320, so y is 38. The window never sinks below
// the centre: 1500 leaves 660, and its half, 330, is less than 378.
for (const [height, y] of [
  [960, 120],
  [976, 0],
  [1160, 38],
  [1500, 330],
] as const)
  test(`on a display ${height} px high it opens ${y} px from the top, to keep clear of the subtitles`, (t) => {
    // The work area starts at y 40, so a placement that left out its origin would fail.
    const { main } = createDesk(t, { displays: [{ id: 'desk', workArea: { x: 0, y: 40, width: 1920, height } }] });
    assert.deepEqual(main.createMainWindow().bounds(), { x: 320, y: 40 + y, width: 1280, height: 840 });
  });

const DISPLAY = { x: 0, y: 0, width: 1920, height: 1040 };
const SMALLER = { x: 0, y: 0, width: 1280, height: 680 };
// What decides is whether 200 px of the title bar lie on the display. At x 1500 they span 1500 to
// 1700; at x -900 the window reaches to 380, so 0 to 200 will do; at x 2500 there are none, and
// the window is centred again. On the smaller display the foot at 840 is below the opening one at
// 680, so the opening place is taken.
for (const [what, before, display, after] of [
  ['on a display that is gone', { x: 2500, y: 100 }, DISPLAY, { x: 320, y: 0, width: 1280, height: 840 }],
  ['higher than its display', { x: 0, y: 0 }, SMALLER, { x: 0, y: 0, width: 1280, height: 680 }],
  ['mostly over the right edge', { x: 1500, y: 300 }, DISPLAY, { x: 1500, y: 300, width: 1280, height: 840 }],
  ['mostly over the left edge', { x: -900, y: 300 }, DISPLAY, { x: -900, y: 300, width: 1280, height: 840 }],
] as const)
  test(`when the displays change, a window ${what} can still be used`, async (t) => {
    const { platform, clock, main } = createDesk(t, { displays: [{ id: 'left', workArea: DISPLAY }] });
    const window = main.createMainWindow();
    // The drop makes 1920 the width on which the seller's place holds. Without it, the windows
    // that hang over an edge would be sent to the opening place.
    platform.window('main')!.events.emit('dropped');
    window.setBounds({ width: 1280, height: 840, ...before });
    platform.changeDisplays([{ id: 'left', workArea: display }]);
    await clock.advance(1000);
    assert.deepEqual(window.bounds(), after);
  });

// In the first case 840 px exceed the work area of 728 by more than the 32 px allowed for the
// frame. In the second only 66 px of the width remain in sight, less than the 200 px handle, but
// whoever drops a window evidently has hold of it.
for (const [where, place, after] of [
  ['a smaller display', { x: 20, y: 10, height: 840 }, { x: 43, y: 0, height: 728 }],
  ['the edge, almost out of sight,', { x: 1300, y: 10, height: 700 }, { x: 1300, y: 10, height: 700 }],
] as const)
  test(`a window that is dropped on ${where} shows its foot, and else stays there`, (t) => {
    const { platform, main } = createDesk(t);
    const window = main.createMainWindow();
    window.setBounds({ width: 1280, ...place });
    platform.window('main')!.events.emit('dropped');
    assert.deepEqual(window.bounds(), { width: 1280, ...after });
  });

test('on a vertical display it becomes as narrow as that, and opens anew beside the subtitles once the display is gone', async (t) => {
  const desk = { id: 'desk', workArea: DISPLAY };
  const vertical = { id: 'vertical', workArea: { x: -864, y: 0, width: 864, height: 1488 } };
  const { platform, clock, main } = createDesk(t, { displays: [desk, vertical] });
  const window = main.createMainWindow();
  // The title bar covers 800 px of the vertical display and 480 px of the other, so the vertical
  // one counts. As 1280 exceeds 864 by more than 32, the window takes that display's left edge and
  // width, and keeps y and height.
  window.setBounds({ x: -800, y: 300, width: 1280, height: 840 });
  platform.window('main')!.events.emit('dropped');
  assert.deepEqual(window.bounds(), { x: -864, y: 300, width: 864, height: 840 });

  // 864 is the width remembered from the drop, so the window does not pass for a snapped one.
  // Otherwise it would stay this narrow on the wide display.
  window.setBounds({ x: 0, y: 200, width: 864, height: 840 });
  platform.changeDisplays([desk]);
  await clock.advance(1000);
  assert.deepEqual(window.bounds(), { x: 320, y: 0, width: 1280, height: 840 });
});

test('until the seller moves them, both windows stand where they would open, and only a taskbar that goes moves nothing', async (t) => {
  const laptop = { x: 0, y: 0, width: 1536, height: 816 };
  const withoutTaskbar = { ...laptop, height: 864 };
  const { platform, clock, main, overlay, loaded } = createDesk(t, { displays: [{ id: 'desk', workArea: laptop }] });
  const [window, subtitles] = [main.createMainWindow(), overlay.createOverlayWindow(true)];
  await loaded();
  // Each row starts from the bounds that the previous one left, so their order matters. When the
  // taskbar goes, the opening foot sinks from 816 to 864, but a foot up to 100 px higher is
  // accepted and the window stays. The fifth row has the same work area and yet gives y 24,
  // because the window comes from x 320. In the last row a foot at 864 is too low for 816, so it
  // is lifted.
  for (const [workArea, x, y, height, subtitlesY] of [
    [withoutTaskbar, 128, 0, 816, 498],
    [laptop, 128, 0, 816, 498],
    [DISPLAY, 320, 0, 840, 722],
    [{ ...DISPLAY, height: 1500 }, 320, 330, 840, 1182],
    [withoutTaskbar, 128, 24, 840, 546],
    [laptop, 128, 0, 816, 498],
  ] as const) {
    platform.changeDisplays([{ id: 'desk', workArea }]);
    await clock.advance(1000);
    assert.deepEqual(window.bounds(), { x, y, width: 1280, height });
    assert.deepEqual(subtitles.bounds(), { x: x + 120, y: subtitlesY, width: 1040, height: 270 });
  }
});

test('the place that the seller has chosen holds only on a display of that width', async (t) => {
  const { platform, clock, main } = createDesk(t, { displays: [{ id: 'desk', workArea: DISPLAY }] });
  const window = main.createMainWindow();
  const chosen = { x: 90, y: 150, width: 1280, height: 840 };
  window.setBounds(chosen);
  platform.window('main')!.events.emit('dropped');
  // At 1707 the width differs from the remembered 1920, so the window opens anew: 213.5 is rounded
  // to 214, and the 170 px left over are fewer than the subtitles need, so y is 0.
  for (const [width, place] of [
    [1920, chosen],
    [1707, { ...chosen, x: 214, y: 0 }],
  ] as const) {
    platform.changeDisplays([{ id: 'desk', workArea: { ...DISPLAY, width, height: 1010 } }]);
    await clock.advance(1000);
    assert.deepEqual(window.bounds(), place);
  }
});

// None of these is dropped, so their shape alone protects them. 1936 and 1100 are not the opening
// width of 1280, and the stretched one is higher than 842. The frame may lie outside: 1056 is
// within 1040 + 32, and the middle of the title bar, at -8 + 16 = 8, is on the display.
for (const [shape, bounds] of [
  ['maximized', { x: -8, y: -8, width: 1936, height: 1056 }],
  ['snapped', { x: -7, y: 0, width: 1100, height: 1047 }],
  ['stretched', { x: 320, y: 0, width: 1280, height: 1047 }],
] as const)
  test(`a ${shape} window stays so when the displays change`, async (t) => {
    const { platform, clock, main } = createDesk(t, { displays: [{ id: 'desk', workArea: DISPLAY }] });
    const window = main.createMainWindow();
    window.setBounds(bounds);
    platform.changeDisplays([
      { id: 'desk', workArea: DISPLAY },
      { id: 'side', workArea: { ...DISPLAY, x: 1920 } },
    ]);
    await clock.advance(1000);
    assert.deepEqual(window.bounds(), bounds);
  });

test('a window that the seller drags as soon as he has restored it stays in his hand', async (t) => {
  const { platform, clock, main } = createDesk(t, { displays: [{ id: 'desk', workArea: DISPLAY }] });
  const window = main.createMainWindow();
  platform.window('main')!.events.emit('restored');
  await clock.advance(500);
  // The first turn ends 1100 ms after `restored`. Each move must therefore start the wait of 1000
  // ms again, or the window would jump to x 320 under the seller's hand.
  for (const x of [300, 250, 200, 150]) {
    window.setBounds({ x, y: 150, width: 1280, height: 840 });
    await clock.advance(600);
    assert.equal(window.bounds().x, x);
  }
});

test('a window that was minimized when its display went away can be used once it is back', async (t) => {
  const { platform, clock, main } = createDesk(t);
  const window = main.createMainWindow();
  window.setBounds({ x: 2500, y: 100, width: 1280, height: 840 });
  // Plays a minimized window, on which new bounds have no effect. The correction after the display
  // change is lost, so the one that `restored` starts has to do the work.
  const ignored = t.mock.method(window, 'setBounds', () => {});
  platform.changeDisplays([{ id: 'laptop', workArea: SMALLER }]);
  await clock.advance(1000);
  ignored.mock.restore();
  platform.window('main')!.events.emit('restored');
  await clock.advance(1000);
  assert.deepEqual(window.bounds(), SMALLER);
});

test('stays hidden when asked to', async (t) => {
  const { main, loaded } = createDesk(t);
  const window = main.createMainWindow(false);
  // Before the page is ready, a window that is to be shown is hidden too, so the check means
  // something only after this.
  await loaded();
  assert.equal(window.visible, false);
});

for (const quitting of [false, true])
  test(`closing it ${quitting ? 'during the shutdown does not quit again' : 'quits'}`, (t) => {
    const { platform, host, main } = createDesk(t);
    const quit = t.mock.method(platform.lifecycle, 'quit');
    host.quitting = quitting;
    main.createMainWindow();
    platform.window('main')!.close();
    assert.equal(main.window(), null);
    // On macOS closing the window does not quit, so the count is 0 there in both cases.
    assert.equal(quit.mock.callCount(), quitting || process.platform === 'darwin' ? 0 : 1);
  });

test('records each change of responsiveness once, and a crash, and saves the metrics each time', (t) => {
  const { platform, host, main } = createDesk(t);
  main.createMainWindow();
  const { events } = platform.window('main')!;
  // The first event changes nothing, because a new window counts as responsive, and the third
  // repeats the second. Four events thus give two records, and the crash adds the third.
  for (const state of ['responsive', 'unresponsive', 'unresponsive', 'responsive'] as const) events.emit(state);
  events.emit('pageGone', { reason: 'killed', exitCode: 9 });
  const detail = {
    windowRole: 'main',
    observedBy: 'electron-main-process',
    automaticAction: 'none',
    rawTextPersisted: false,
    rawAudioPersisted: false,
  };
  assert.deepEqual(host.records, [
    ['window.unresponsive', detail],
    ['window.responsive', detail],
    ['renderer.process_gone', { reason: 'killed', exitCode: 9 }],
  ]);
  assert.equal(host.metricsFlushes, 3);
});

test('a page that cannot be loaded is recorded, not thrown', async (t) => {
  const { host, main, loaded } = createDesk(t, { appPath: 'nowhere' });
  main.createMainWindow();
  await loaded();
  assert.equal(host.records[0]?.[0], 'window.load_failed');
});
