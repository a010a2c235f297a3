// Where the tour's spotlight and card go. The card prefers the space below its target, and never leaves the window.
import type { Rectangle, Size } from '../../../src/shared/geometry.ts';

export const CARD_MARGIN = 12;
const CARD_GAP = 18;
const SPOTLIGHT_MARGIN = 4;
const SPOTLIGHT_PADDING = 6;

type Point = Pick<Rectangle, 'x' | 'y'>;

function isInView({ x, y, width, height }: Rectangle, view: Size): boolean {
  return width > 0 && height > 0 && y + height > 0 && y < view.height && x + width > 0 && x < view.width;
}

function spotlightOn(target: Rectangle, view: Size): Rectangle {
  const x = Math.max(SPOTLIGHT_MARGIN, target.x - SPOTLIGHT_PADDING);
  const y = Math.max(SPOTLIGHT_MARGIN, target.y - SPOTLIGHT_PADDING);
  const right = Math.min(view.width - SPOTLIGHT_MARGIN, target.x + target.width + SPOTLIGHT_PADDING);
  const bottom = Math.min(view.height - SPOTLIGHT_MARGIN, target.y + target.height + SPOTLIGHT_PADDING);
  return { x, y, width: Math.max(0, right - x), height: Math.max(0, bottom - y) };
}

function beside(target: Rectangle, card: Size, view: Size): Point {
  const below = { x: target.x, y: target.y + target.height + CARD_GAP };
  const above = { x: target.x, y: target.y - card.height - CARD_GAP };
  const right = { x: target.x + target.width + CARD_GAP, y: target.y };
  const left = { x: target.x - card.width - CARD_GAP, y: target.y };
  if (below.y + card.height <= view.height - CARD_MARGIN) return below;
  if (above.y >= CARD_MARGIN) return above;
  if (right.x + card.width < view.width) return right;
  return left.x > CARD_MARGIN ? left : below;
}

/** In a window that is too small for the card, its top left corner stays in view. */
const keepInside = (start: number, room: number) => Math.max(CARD_MARGIN, Math.min(room - CARD_MARGIN, start));

/** A target that cannot be seen has no spotlight, and the card is centred. */
export function placeTour(target: Rectangle, card: Size, view: Size): { spotlight: Rectangle | null; card: Point } {
  const room = { width: view.width - card.width, height: view.height - card.height };
  const visible = isInView(target, view);
  const { x, y } = visible ? beside(target, card, view) : { x: room.width / 2, y: room.height / 2 };
  return {
    spotlight: visible ? spotlightOn(target, view) : null,
    card: { x: keepInside(x, room.width), y: keepInside(y, room.height) },
  };
}
