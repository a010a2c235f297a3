// The caption rectangle that the overlay page reports: the one part of its window that receives mouse input.
import type { Rectangle, Size } from '../../shared/geometry.ts';
import { isCaptionRectangle } from '../../shared/host/overlay.ts';

/** The whole pixels that the reported box touches inside the window; null when there are none. */
export function clipCaptionArea(reported: unknown, content: Size): Rectangle | null {
  if (reported === null) return null;
  if (!isCaptionRectangle(reported)) throw new TypeError('字幕区域参数无效');
  const x = Math.max(0, Math.floor(reported.x));
  const y = Math.max(0, Math.floor(reported.y));
  const width = Math.min(content.width, Math.ceil(reported.x + reported.width)) - x;
  const height = Math.min(content.height, Math.ceil(reported.y + reported.height)) - y;
  return width > 0 && height > 0 ? { x, y, width, height } : null;
}
