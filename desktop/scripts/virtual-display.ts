// A screen for a machine without one: Xvfb on a free display, and openbox for frames, stacking and focus.
import { helperLine, startHelper, stopHelper } from './helper-process.ts';

export const VIRTUAL_SCREEN = { width: 1920, height: 1080 } as const;

export interface VirtualDisplay {
  /** The value for `DISPLAY`, such as ":3". */
  readonly name: string;
  /** Without this call the display ends with the process that started it. */
  stop(): Promise<void>;
}

export async function startVirtualDisplay(): Promise<VirtualDisplay> {
  const screen = `${VIRTUAL_SCREEN.width}x${VIRTUAL_SCREEN.height}x24`;
  // With `-displayfd` the server picks a free number itself, and prints it once it accepts connections.
  const server = startHelper('Xvfb', ['-displayfd', '1', '-screen', '0', screen, '-nolisten', 'tcp', '-noreset']);
  const name = `:${await helperLine(server, /^\d+$/)}`;
  const manager = startHelper('openbox', ['--sm-disable', '--startup', 'echo ready'], {
    ...process.env,
    DISPLAY: name,
  });
  // It complains first when `LANG` names a language that is not installed.
  await helperLine(manager, /^ready$/);
  return {
    name,
    async stop() {
      await stopHelper(manager);
      await stopHelper(server);
    },
  };
}

/** Starts a virtual display for this process and its children, unless there is a display already. */
export async function provideDisplay(): Promise<void> {
  if (process.platform !== 'linux' || process.env.DISPLAY || process.env.WAYLAND_DISPLAY) return;
  const { name } = await startVirtualDisplay();
  process.env.DISPLAY = name;
  console.log(`There is no display, so the windows open on the virtual display ${name}.`);
  console.log(`To see them, run \`x11vnc -localhost -display ${name}\` and connect a VNC viewer to it.`);
}
