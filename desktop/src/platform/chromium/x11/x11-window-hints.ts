// What the browser cannot do to its windows, told to the X server: hidden, frameless, on top, shaped, click-through.
import { randomUUID } from 'node:crypto';
import type { Rectangle } from '../../../shared/geometry.ts';
import { sleep } from '../../../shared/timers.ts';
import type { Display, WindowOptions } from '../../platform.ts';
import type { NativeWindow } from '../windows/native-window.ts';
import { halves, words, X11Connection } from './x11-connection.ts';
import { readX11Displays } from './x11-displays.ts';

const Opcode = { mapWindow: 8, unmapWindow: 10 } as const;
const ShapeRequest = { rectangles: 1, mask: 2 } as const;
const ShapeKind = { drawn: 0, input: 2 } as const;
const SHAPE_SET = 0;
const NO_MASK = 0;
const ADD_STATE = 1;
/** A window manager always obeys a pager; for an application it may only flash the task bar entry. */
const FROM_PAGER = 2;
/** Motif hints: the flag "decorations are given", and no decorations. */
const NO_DECORATIONS = [2, 0, 0, 0, 0];
/** ICCCM hints: the flag "input is given", and no input. */
const NO_INPUT = [1, 0, 0, 0, 0, 0, 0, 0, 0];
const SEARCH = { attempts: 2000, pauseMs: 5 };

export class X11Desktop {
  readonly #x11: X11Connection;
  readonly #shapeOpcode: number;
  /** Tells our windows from those of another instance on the same display. */
  readonly #windowClass = `tingfan-${randomUUID()}`;
  readonly #adopted = new Set<number>();
  readonly browserSwitches = ['--ozone-platform=x11', `--class=${this.#windowClass}`];

  /** Null without an X server, a window manager or the shape extension. */
  static async open(environment: NodeJS.ProcessEnv): Promise<X11Desktop | null> {
    const x11 = await X11Connection.open(environment);
    if (!x11) return null;
    const [manager] = await x11.numbers(x11.root, '_NET_SUPPORTING_WM_CHECK');
    const shapeOpcode = await x11.extension('SHAPE');
    if (manager && shapeOpcode) return new X11Desktop(x11, shapeOpcode);
    x11.close();
    return null;
  }

  private constructor(x11: X11Connection, shapeOpcode: number) {
    this.#x11 = x11;
    this.#shapeOpcode = shapeOpcode;
  }

  readDisplays(): Promise<Display[]> {
    return readX11Displays(this.#x11);
  }

  /** Takes over the window that the browser has just opened for that role. */
  async adopt(plain: NativeWindow, options: WindowOptions, pixelRatio: number): Promise<NativeWindow> {
    const x11 = this.#x11;
    const window = await this.#find(options.role);
    function hide(): Promise<void> {
      x11.send(Opcode.unmapWindow, words(window));
      return x11.flush();
    }
    return {
      ...plain,
      hideAndResize: (bounds) => hide().then(() => plain.setBounds(bounds)),
      show: () => this.#show(window, options),
      hide,
      activate: () => x11.tellWindowManager(window, '_NET_ACTIVE_WINDOW', FROM_PAGER),
      watchChanges: (listener) => x11.watch(window, listener),
      setOutline: ({ shape, clickThrough }) => {
        this.#setShape(window, ShapeKind.drawn, shape && [shape], pixelRatio);
        this.#setShape(window, ShapeKind.input, clickThrough ? [] : null, pixelRatio);
      },
    };
  }

  close(): void {
    this.#x11.close();
  }

  /** The browser names an application window after its address. Only a managed window can be taken off the screen. */
  async #find(role: string): Promise<number> {
    for (let attempt = 0; attempt < SEARCH.attempts; attempt++) {
      const managed = await this.#x11.numbers(this.#x11.root, '_NET_CLIENT_LIST');
      for (const window of managed.filter((id) => !this.#adopted.has(id))) {
        const [name, windowClass] = String(await this.#x11.property(window, 'WM_CLASS')).split('\0');
        if (!name!.startsWith(`${role}.`) || windowClass !== this.#windowClass) continue;
        this.#adopted.add(window);
        return window;
      }
      await sleep(SEARCH.pauseMs);
    }
    throw new Error(`The window manager never took the ${role} window`);
  }

  /** The window manager reads the hints when the window is mapped, and forgets the states when it is unmapped. */
  async #show(window: number, { transparent, alwaysOnTop, notice }: WindowOptions): Promise<void> {
    const x11 = this.#x11;
    const addState = async (state: string) =>
      x11.tellWindowManager(window, '_NET_WM_STATE', ADD_STATE, await x11.atom(state), 0, FROM_PAGER);
    if (transparent) await x11.setNumbers(window, '_MOTIF_WM_HINTS', '_MOTIF_WM_HINTS', NO_DECORATIONS);
    if (notice) await x11.setNumbers(window, 'WM_HINTS', 'WM_HINTS', NO_INPUT);
    // The time 0 asks not to be focused on mapping; whoever wants the focus activates the window afterwards.
    await x11.setNumbers(window, '_NET_WM_USER_TIME', 'CARDINAL', [0]);
    x11.send(Opcode.mapWindow, words(window));
    if (alwaysOnTop) await addState('_NET_WM_STATE_ABOVE');
    if (notice) await addState('_NET_WM_STATE_SKIP_TASKBAR');
    await x11.flush();
  }

  /** Null removes the shape; an empty list makes the shape empty. */
  #setShape(window: number, kind: number, parts: readonly Rectangle[] | null, pixelRatio: number): void {
    const head = Buffer.concat([Buffer.of(SHAPE_SET, kind, 0, 0), words(window), halves(0, 0)]);
    const numbers = parts?.flatMap(({ x, y, width, height }) => [x, y, width, height]);
    const body = numbers ? halves(...numbers.map((number) => Math.round(number * pixelRatio))) : words(NO_MASK);
    this.#x11.send(this.#shapeOpcode, Buffer.concat([head, body]), parts ? ShapeRequest.rectangles : ShapeRequest.mask);
  }
}
