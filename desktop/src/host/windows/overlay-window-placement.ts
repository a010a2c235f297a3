// Where the subtitle overlay goes on a display.
import type { Rectangle, Size } from '../../shared/geometry.ts';

export const DEFAULT_OVERLAY_SIZE: Size = Object.freeze({ width: 1040, height: 270 });
export const DEFAULT_BOTTOM_MARGIN = 48;

function normalizeBounds(bounds: Rectangle | undefined): Rectangle | null {
  if (!bounds) return null;
  const { x, y, width, height } = bounds;
  if (![x, y, width, height].every(Number.isFinite) || width <= 0 || height <= 0) return null;
  return { x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height) };
}

function normalizeWorkArea({ x, y, width, height }: Rectangle): Rectangle | null {
  const orZero = (value: number) => (Number.isFinite(value) ? value : 0);
  return normalizeBounds({ x: orZero(x), y: orZero(y), width: Math.round(width), height: Math.round(height) });
}

export function isBoundsFullyWithinWorkArea(bounds: Rectangle | undefined, workArea: Rectangle): boolean {
  const inner = normalizeBounds(bounds);
  const area = normalizeWorkArea(workArea);
  if (!inner || !area) return false;
  return (
    inner.x >= area.x &&
    inner.y >= area.y &&
    inner.x + inner.width <= area.x + area.width &&
    inner.y + inner.height <= area.y + area.height
  );
}

/** A display of another scale may round each value. */
export const isSamePlace = (a: Rectangle, b: Rectangle) =>
  (['x', 'y', 'width', 'height'] as const).every((side) => Math.abs(a[side] - b[side]) <= 2);

const foot = ({ y, height }: Rectangle) => y + height;

/** Whether its foot is where `opening` has it, or higher by no more than a taskbar that has gone. */
export const isAtOrAbove = (bounds: Rectangle, opening: Rectangle) =>
  Math.abs(bounds.x - opening.x) <= 2 && foot(bounds) <= foot(opening) + 2 && foot(bounds) >= foot(opening) - 100;

/** Centred above the bottom edge. On a low display the margin shrinks first, then the height. */
export function calculateOverlayBounds(
  workArea: Rectangle,
  size: Size,
  bottomMargin = DEFAULT_BOTTOM_MARGIN,
): Rectangle {
  const area = normalizeWorkArea(workArea);
  if (!area) throw new TypeError('显示器工作区必须具有正宽度和正高度');
  const width = Math.min(Math.round(size.width), area.width);
  const height = Math.min(Math.round(size.height), area.height);
  return {
    x: area.x + Math.round((area.width - width) / 2),
    y: area.y + Math.max(0, area.height - height - Math.round(bottomMargin)),
    width,
    height,
  };
}

export interface PlacementRequest {
  readonly workArea: Rectangle;
  readonly currentBounds?: Rectangle;
  readonly preferredSize?: Size;
  readonly bottomMargin?: number;
  readonly force?: boolean;
}

/** An overlay that the seller moved or resized stays as long as it fits, and keeps its size when it has to move. */
export function resolveOverlayBoundsForDisplay(request: PlacementRequest): {
  bounds: Rectangle;
  repositioned: boolean;
} {
  const { workArea, preferredSize = DEFAULT_OVERLAY_SIZE, bottomMargin, force } = request;
  const current = normalizeBounds(request.currentBounds);
  if (current && !force && isBoundsFullyWithinWorkArea(current, workArea))
    return { bounds: current, repositioned: false };
  return { bounds: calculateOverlayBounds(workArea, current ?? preferredSize, bottomMargin), repositioned: true };
}
