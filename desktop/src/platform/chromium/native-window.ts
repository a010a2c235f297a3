// The desktop's window around a page, as far as the browser's control protocol alone can handle it.
import type { Rectangle } from '../../shared/geometry.ts';
import type { PageTarget } from './browser.ts';

export interface Outline {
  /** The part that is drawn and takes the mouse; null: all of it. */
  readonly shape: Rectangle | null;
  readonly clickThrough: boolean;
}

export interface NativeWindow {
  show(): Promise<void>;
  hide(): Promise<void>;
  /** Restored when minimized, in front, focused. */
  activate(): Promise<void>;
  setOutline(outline: Outline): void;
  setBounds(bounds: Rectangle): Promise<void>;
  /** Null while it is minimized, when its place means nothing. */
  readBounds(): Promise<Rectangle | null>;
}

/** Where there is no X server: hidden means minimized, and a window keeps its frame and its corners. */
export async function plainWindow({ id: targetId, page, browser }: PageTarget): Promise<NativeWindow> {
  const read = () => browser.call('Browser.getWindowForTarget', { targetId });
  const { windowId } = await read();
  const set = (bounds: object) => browser.call('Browser.setWindowBounds', { windowId, bounds });
  return {
    show: () => set({ windowState: 'normal' }),
    hide: () => set({ windowState: 'minimized' }),
    activate: () => page.call('Page.bringToFront'),
    setOutline() {},
    setBounds: ({ x, y, width, height }) => set({ left: x, top: y, width, height }),
    async readBounds() {
      const { left, top, width, height, windowState } = (await read()).bounds;
      return windowState === 'minimized' ? null : { x: left, y: top, width, height };
    },
  };
}
