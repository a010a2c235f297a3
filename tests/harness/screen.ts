// The virtual screen as a user sees and operates it: windows, pixels, mouse and keyboard.
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { VIRTUAL_SCREEN } from '../../desktop/scripts/virtual-display.ts';
import { until } from '../../desktop/src/base/testing/until.ts';
import { OPENING_SIZE } from '../../desktop/src/platform/chromium/browser/browser-program.ts';
import { halves, words, X11Connection } from '../../desktop/src/platform/chromium/x11/x11-connection.ts';
import type { Rectangle } from '../../desktop/src/shared/geometry.ts';

const GET_GEOMETRY = 14;
const TRANSLATE_COORDINATES = 40;
const GET_INPUT_FOCUS = 43;
const GET_IMAGE = 73;
const Z_PIXMAP = 2;
const ALL_PLANES = 0xffffffff;

type Point = Pick<Rectangle, 'x' | 'y'>;

export interface ScreenWindow {
  readonly id: number;
  /** "main", "overlay", "dialog-1" and so on. */
  readonly role: string;
  /** The bounds of the content, without the frame. */
  readonly bounds: Rectangle;
  readonly framed: boolean;
  /** Keys go there. The window manager calls a window active before the browser takes the focus. */
  readonly focused: boolean;
  readonly minimized: boolean;
  readonly inTaskBar: boolean;
}

export interface Screen {
  /** The windows that the application shows or has minimized, the frontmost last. */
  windows(): Promise<ScreenWindow[]>;
  window(role: string): Promise<ScreenWindow | undefined>;
  /** Writes a PNG file of the whole screen, or of a part. For one page alone there is Playwright's `screenshot`. */
  screenshot(file: string, part?: Rectangle): Promise<void>;
  /** Row by row, each pixel a little-endian word 0x00RRGGBB. */
  pixels(part: Rectangle): Promise<Buffer>;
  /** As "#rrggbb". */
  colourAt(point: Point): Promise<string>;
  /** A real click, which goes to whichever window receives mouse input there. */
  click(point: Point): Promise<void>;
  /** Anything else that xdotool can do: `input('key', 'ctrl+n')`, `input('mousedown', 1)`. */
  input(...command: (string | number)[]): Promise<void>;
  /** Waits for the window and presses the close button in its frame. */
  close(role: string): Promise<void>;
  disconnect(): void;
}

/**
 * Undefined when the window went away meanwhile, and while the browser is still opening it: then it is seen before the
 * application has placed it or wants it shown.
 */
async function describe(x11: X11Connection, id: number): Promise<ScreenWindow | undefined> {
  const [name, states, frame, focus, size, place] = await Promise.all([
    x11.property(id, 'WM_CLASS'),
    x11.numbers(id, '_NET_WM_STATE'),
    x11.numbers(id, '_NET_FRAME_EXTENTS'),
    x11.ask(GET_INPUT_FOCUS, words()),
    x11.ask(GET_GEOMETRY, words(id)),
    x11.ask(TRANSLATE_COORDINATES, words(id, x11.root, 0)),
  ]);
  if (!size || !place) return undefined;
  const [x, y] = [place.readInt16LE(12), place.readInt16LE(14)];
  const [width, height] = [size.readUInt16LE(16), size.readUInt16LE(18)];
  if (width === OPENING_SIZE.width && height === OPENING_SIZE.height) return undefined;
  return {
    id,
    role: String(name).split(/[.\0]/)[0]!,
    bounds: { x, y, width, height },
    framed: frame.some((extent) => extent > 0),
    focused: focus?.readUInt32LE(8) === id,
    minimized: states.includes(await x11.atom('_NET_WM_STATE_HIDDEN')),
    inTaskBar: !states.includes(await x11.atom('_NET_WM_STATE_SKIP_TASKBAR')),
  };
}

export async function watchScreen(display: string): Promise<Screen> {
  const env = { ...process.env, DISPLAY: display };
  const x11 = await X11Connection.open(env);
  if (!x11) throw new Error(`No X server answers at ${display}`);

  const pixelsOf = async ({ x, y, width, height }: Rectangle) => {
    const request = Buffer.concat([words(x11.root), halves(x, y, width, height), words(ALL_PLANES)]);
    const reply = await x11.ask(GET_IMAGE, request, Z_PIXMAP);
    if (!reply) throw new Error('That part lies outside the screen');
    return reply.subarray(32);
  };

  const screen: Screen = {
    async windows() {
      const ids = await x11.numbers(x11.root, '_NET_CLIENT_LIST_STACKING');
      return (await Promise.all(ids.map((id) => describe(x11, id)))).filter((window) => window !== undefined);
    },
    window: async (role) => (await screen.windows()).findLast((window) => window.role === role),
    async screenshot(file, part = { x: 0, y: 0, ...VIRTUAL_SCREEN }) {
      // Loaded here, because most tests take no picture.
      const { default: sharp } = await import('sharp');
      const { width, height } = part;
      const blueFirst = sharp(await pixelsOf(part), { raw: { width, height, channels: 4 } });
      await blueFirst
        .removeAlpha()
        .recomb([
          [0, 0, 1],
          [0, 1, 0],
          [1, 0, 0],
        ])
        .png()
        .toFile(file);
    },
    pixels: pixelsOf,
    async colourAt(point) {
      const pixel = await pixelsOf({ ...point, width: 1, height: 1 });
      return `#${pixel.readUIntLE(0, 3).toString(16).padStart(6, '0')}`;
    },
    click: ({ x, y }) => screen.input('mousemove', x, y, 'click', 1),
    async input(...command) {
      await promisify(execFile)('xdotool', command.map(String), { env });
    },
    async close(role) {
      const window = await until(() => screen.window(role));
      await x11.tellWindowManager(window.id, '_NET_CLOSE_WINDOW');
    },
    disconnect: () => x11.close(),
  };
  return screen;
}
