// Running a host on the Chromium platform as a process of plain Node.
import { errorMessage } from '../../shared/errors.ts';
import type { Platform } from '../platform.ts';
import { createChromiumPlatform, type Product } from './platform.ts';

/** Printed before the address of each debugging port, so that a test can join the browser. */
export const DEBUGGER_ANNOUNCEMENT = 'Browser debugger at';

export type Host = (platform: Platform) => unknown;

export async function runOnChromium(start: Host, product: Product): Promise<void> {
  try {
    const platform = createChromiumPlatform({
      product,
      environment: process.env,
      onDebugger: (endpoint) => console.log(DEBUGGER_ANNOUNCEMENT, endpoint),
      exit: () => process.exit(),
    });
    for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => platform.lifecycle.quit());
    await start(platform);
  } catch (error) {
    // A missing browser or a wrong switch: whoever typed the command needs the sentence, not the stack.
    console.error(errorMessage(error));
    process.exit(1);
  }
}
