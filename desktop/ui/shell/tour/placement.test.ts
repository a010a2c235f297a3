/*
 * Checks the placement arithmetic without a page, by giving `placeTour` plain rectangles for one
 * window and one card.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { placeTour } from './placement.ts';

const VIEW = { width: 1000, height: 600 };
const CARD = { width: 300, height: 200 };

// For the target that fills the window no side has room, so the choice falls back to below, at y
// 1018. Clamping then gives x 12 and y 600 - 200 - 12 = 388.
for (const [where, [x, y, width, height], card] of [
  ['below its target', [100, 100, 80, 30], { x: 100, y: 148 }],
  ['below, but away from the right edge', [950, 100, 40, 30], { x: 688, y: 148 }],
  ['above a target near the bottom', [100, 500, 80, 30], { x: 100, y: 282 }],
  ['right of a tall target', [100, 50, 80, 500], { x: 198, y: 50 }],
  ['left of a tall target at the right edge', [800, 50, 180, 500], { x: 482, y: 50 }],
  ['over a target that fills the window', [0, 0, 1000, 600], { x: 12, y: 388 }],
  ['in the middle when the target is hidden', [0, 0, 0, 0], { x: 350, y: 200 }],
  ['in the middle when the target is scrolled away', [100, 600, 80, 30], { x: 350, y: 200 }],
] as const)
  test(`the card stands ${where}`, () => assert.deepEqual(placeTour({ x, y, width, height }, CARD, VIEW).card, card));

// At x 950 the padded left edge is 944 and the right edge stops at 996, which leaves a width of
// 52. At x -100 the target ends exactly at 0 and counts as unseen.
test('the spotlight surrounds its target, as far as the window allows', () => {
  const spotlightOn = (x: number) => placeTour({ x, y: 0, width: 100, height: 30 }, CARD, VIEW).spotlight;
  assert.deepEqual(spotlightOn(950), { x: 944, y: 4, width: 52, height: 32 });
  assert.equal(spotlightOn(-100), null);
});
