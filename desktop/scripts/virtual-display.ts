// A screen for a machine without one: Xvfb on a free display, and openbox for frames, stacking and focus.
import { helperOutput, startHelper, stopHelper } from './helper-process.ts';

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
  const name = `:${await helperOutput(server)}`;
  const manager = startHelper('openbox', ['--sm-disable', '--startup', 'echo ready'], {
    ...process.env,
    DISPLAY: name,
  });
  await helperOutput(manager);
  return {
    name,
    async stop() {
      await stopHelper(manager);
      await stopHelper(server);
    },
  };
}
