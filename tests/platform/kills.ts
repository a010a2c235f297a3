// Killing a host at any moment of its start, and seeing that no browser stays and that the next start works.
import { join } from 'node:path';
import { until } from '../../desktop/src/base/testing/until.ts';
import { sleep } from '../../desktop/src/shared/timers.ts';
import type { TestDesktop } from '../harness/desktop.ts';
import { processesWith } from '../harness/processes.ts';

export const SMALL_HOST = join(import.meta.dirname, 'small-host.ts');

/** Every process of a browser carries its folder on its command line. */
export const browserProcesses = ({ userData }: TestDesktop) =>
  processesWith(`--user-data-dir=${userData}`).map(({ pid }) => pid);

/** Each moment counts from when the browser's first process is there. */
export async function killWhileStarting(desktop: TestDesktop, momentsMs: readonly number[]): Promise<void> {
  for (const momentMs of momentsMs) {
    const application = await desktop.launch({ script: SMALL_HOST });
    await until(() => browserProcesses(desktop).length > 0);
    await sleep(momentMs);
    await application.kill();
    await until(() => browserProcesses(desktop).length === 0);
  }
  const survivor = await desktop.launch({ script: SMALL_HOST });
  await survivor.page('main');
  await survivor.quit();
}
