// A window's visibility, bounds and shape. The state changes at once; the real window is updated in the same order.
import { backgroundTimers } from '../../../base/background-timers.ts';
import type { Rectangle } from '../../../shared/geometry.ts';
import type { Timer } from '../../../shared/timers.ts';
import type { Listeners } from '../../listeners.ts';
import type { WindowEvents } from '../../platform.ts';
import type { NativeWindow, Outline } from './native-window.ts';

/** The browser does not tell when the user moves a window, so its bounds are polled. */
const WATCH_INTERVAL_MS = 250;
/** Where the desktop tells of a change, the polls end this long after it. The browser learns of it later than we do. */
const POLLS_AFTER_CHANGE = 20;

export class WindowPresence {
  visible = false;
  bounds: Rectangle;
  readonly #events: Listeners<WindowEvents>;
  readonly #opened = Promise.withResolvers<NativeWindow>();
  #steps: Promise<unknown> = this.#opened.promise;
  #outline: Outline = { shape: null, clickThrough: false };
  #watch: Timer | null = null;
  #pollsSinceChange = 0;
  #pollsPerWatch = Infinity;

  constructor(bounds: Rectangle, events: Listeners<WindowEvents>) {
    this.bounds = bounds;
    this.#events = events;
  }

  /** Takes over the window that the browser has just shown: hidden and at its size, before its page is laid out. */
  async attach(native: NativeWindow): Promise<void> {
    if (native.watchChanges) this.#pollsPerWatch = POLLS_AFTER_CHANGE;
    native.watchChanges?.(() => this.#keepWatching());
    await native.hideAndResize(this.bounds);
    this.#opened.resolve(native);
  }

  show(focus: boolean): void {
    const appears = !this.visible;
    if (appears) {
      this.visible = true;
      this.#keepWatching();
      void this.#inTurn((native) => native.show());
      // A window manager may place a window anew each time that it appears.
      this.#place();
    }
    if (focus) void this.#inTurn((native) => native.activate());
    if (appears) this.#events.emit('shown');
  }

  hide(): void {
    if (!this.visible) return;
    this.end();
    void this.#inTurn((native) => native.hide());
    this.#events.emit('hidden');
  }

  setBounds(bounds: Rectangle): void {
    if (this.visible) this.#place();
    this.#updateBounds(bounds);
  }

  setOutline(change: Partial<Outline>): void {
    this.#outline = { ...this.#outline, ...change };
    void this.#inTurn((native) => native.setOutline(this.#outline));
  }

  end(): void {
    this.visible = false;
    this.#stopWatching();
  }

  #keepWatching(): void {
    if (!this.visible) return;
    this.#pollsSinceChange = 0;
    this.#watch ??= backgroundTimers.setRepeatingTimer(() => {
      if (++this.#pollsSinceChange >= this.#pollsPerWatch) this.#stopWatching();
      void this.#pollBounds();
    }, WATCH_INTERVAL_MS);
  }

  #stopWatching(): void {
    backgroundTimers.clearTimer(this.#watch);
    this.#watch = null;
  }

  #place(): void {
    void this.#inTurn(async (native) => {
      await native.setBounds(this.bounds);
      native.setOutline(this.#outline);
    });
  }

  async #pollBounds(): Promise<void> {
    const known = this.bounds;
    const found = await this.#inTurn((native) => {
      // The browser drops the shape whenever the window's size or state changes.
      native.setOutline(this.#outline);
      return native.readBounds();
    });
    if (found && this.visible && this.bounds === known) this.#updateBounds(found);
  }

  #updateBounds(bounds: Rectangle): void {
    const before = this.bounds;
    this.bounds = bounds;
    if (bounds.x !== before.x || bounds.y !== before.y) this.#events.emit('moved');
    if (bounds.width !== before.width || bounds.height !== before.height) this.#events.emit('resized');
  }

  #inTurn<Result>(step: (native: NativeWindow) => Result | Promise<Result>): Promise<Result | undefined> {
    const done = this.#steps
      .then(async () => step(await this.#opened.promise))
      // The window has closed meanwhile, which its owner is told, or it is maximized and refuses new bounds.
      .catch(() => undefined);
    this.#steps = done;
    return done;
  }
}
