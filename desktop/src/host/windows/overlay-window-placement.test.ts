/*
 * Checks the arithmetic that places the subtitle overlay, with plain rectangles and no window.
 * Each row's result is fed back in and must then stay as it is, so a placement never sets off
 * another.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { calculateOverlayBounds, resolveOverlayBoundsForDisplay } from './overlay-window-placement.ts';

const box = (x: number, y: number, width: number, height: number) => ({ x, y, width, height });
const workArea = box(0, 0, 1920, 1040);
const home = box(440, 722, 1040, 270);

/**
 * The x is half of the width left over, and 48 px stay free below: 1920 gives 440, and 1040 - 270
 * - 48 gives 722. In the fifth row 1121 + 800 = 1921 is one too many.
 */
const placements = [
  ['a new overlay is centred above the bottom edge', { workArea }, home],
  ['a display left of the primary one', { workArea: box(-1280, -20, 1280, 700) }, box(-1160, 362, 1040, 270)],
  ['the margin gives way on a low display', { workArea: box(0, 30, 1040, 300) }, box(0, 30, 1040, 270)],
  ['the size gives way on a tiny one', { workArea: box(0, 0, 801, 200) }, box(0, 0, 801, 200)],
  ['one pixel outside: moved, size kept', { workArea, currentBounds: box(1121, 0, 800, 200) }, box(560, 792, 800, 200)],
  ['unreadable bounds count as none', { workArea, currentBounds: box(Number.NaN, 0, 800, 200) }, home],
  ['a forced placement', { workArea, currentBounds: box(0, 0, 1040, 270), force: true }, home],
] as const;
for (const [title, request, bounds] of placements)
  test(title, () => {
    assert.deepEqual(resolveOverlayBoundsForDisplay(request), { bounds, repositioned: true });
    const again = resolveOverlayBoundsForDisplay({ workArea: request.workArea, currentBounds: bounds });
    assert.deepEqual(again, { bounds, repositioned: false });
  });

test('refuses a work area without extent', () => {
  // The width of 0.4 is rounded to 0 before it is checked.
  assert.throws(() => calculateOverlayBounds(box(0, 0, 0.4, 100), home), /显示器工作区必须具有正宽度和正高度/);
});
