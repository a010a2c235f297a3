// Which display a window belongs to, and where a new window is placed.
import type { Rectangle } from '../shared/geometry.ts';
import type { Display, WindowOptions } from './platform.ts';

function overlap(a: Rectangle, b: Rectangle): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  return Math.max(0, width) * Math.max(0, height);
}

/** The display that shows most of the rectangle; the first one when none shows any. */
export function bestMatchingDisplay(displays: readonly Display[], bounds: Rectangle): Display {
  return displays.reduce((best, next) =>
    overlap(next.workArea, bounds) > overlap(best.workArea, bounds) ? next : best,
  );
}

/** Bounds that already have `x` and `y` keep them. */
export function centredIn(area: Rectangle, bounds: WindowOptions['bounds']): Rectangle {
  const { width, height } = bounds;
  const { x = area.x + Math.round((area.width - width) / 2), y = area.y + Math.round((area.height - height) / 2) } =
    bounds;
  return { x, y, width, height };
}
