// The desktop's window around a page, as far as the browser's control protocol alone can handle it.
import type { Rectangle } from '../../../shared/geometry.ts';
import type { PageTarget } from '../browser/browser.ts';

export interface Outline {
  /** The part that is drawn and takes the mouse; null: all of it. */
  readonly shape: Rectangle | null;
  readonly clickThrough: boolean;
}

export interface NativeWindow {
  /** Hides the window that has just opened, and gives it its size. */
  hideAndResize(bounds: Rectangle): Promise<void>;
  show(): Promise<void>;
  hide(): Promise<void>;
  /** Restores the window when it is minimized, brings it to the front and focuses it. */
  activate(): Promise<void>;
  setOutline(outline: Outline): void;
  setBounds(bounds: Rectangle): Promise<void>;
  /** Returns null while the window is minimized, because its bounds are then meaningless. */
  readBounds(): Promise<Rectangle | null>;
  /** Absent where nothing tells that the window's place, size or state has changed. */
  watchChanges?(listener: () => void): void;
}

/** Where there is no X server: hidden means minimized, and a window keeps its frame and its corners. */
export async function plainWindow({ id: targetId, page, browser }: PageTarget): Promise<NativeWindow> {
  const read = () => browser.call('Browser.getWindowForTarget', { targetId });
  const { windowId } = await read();
  const set = (bounds: object) => browser.call('Browser.setWindowBounds', { windowId, bounds });
  const setBounds = ({ x, y, width, height }: Rectangle) => set({ left: x, top: y, width, height });
  const hide = () => set({ windowState: 'minimized' });
  return {
    // In this order, because new bounds restore a minimized window.
    hideAndResize: (bounds) => setBounds(bounds).then(hide),
    show: () => set({ windowState: 'normal' }),
    hide,
    activate: () => page.call('Page.bringToFront'),
    setOutline() {},
    setBounds,
    async readBounds() {
      const { left, top, width, height, windowState } = (await read()).bounds;
      return windowState === 'minimized' ? null : { x: left, y: top, width, height };
    },
  };
}
