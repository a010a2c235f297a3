// How long the application takes from the command to its main window, and what the host holds when it is idle:
// from the sources, as under `npm start`, and as the packaged build.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from '../../desktop/scripts/build.ts';
import { buildSingleExecutable } from '../../desktop/scripts/packaging/single-executable.ts';
import { until } from '../../desktop/src/base/testing/until.ts';
import { acceptAgreement } from '../../desktop/src/host/testing/started-host.ts';
import { sleep } from '../../desktop/src/shared/timers.ts';
import { launchApplication } from '../harness/application.ts';
import { startDesktop } from '../harness/desktop.ts';
import { median, report } from './figures.ts';

const LATER_STARTS = 5;
const SETTLING_MS = 2000;

const [desktop] = await Promise.all([startDesktop(), build()]);
const residentMib = (pid: number) =>
  Number(/VmRSS:\s*(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))![1]) / 1024;

async function measureStart(executable: string | undefined) {
  const begun = performance.now();
  const application = launchApplication({ executable }, desktop.environment);
  try {
    // The browser shows a new window for a moment before its page is there; that one does not count.
    await application.page('main');
    await until(() => desktop.screen.window('main'));
    const startMs = performance.now() - begun;
    await sleep(SETTLING_MS);
    return { startMs, idleMib: residentMib(application.pid) };
  } finally {
    await application.quit();
  }
}

async function reportStarts(kind: string, executable?: string): Promise<void> {
  report(`${kind}: command to main window, first start`, (await measureStart(executable)).startMs, 'ms');
  const starts = [];
  while (starts.length < LATER_STARTS) starts.push(await measureStart(executable));
  report(`${kind}: command to main window, later starts (median)`, median(starts.map(({ startMs }) => startMs)), 'ms');
  report(
    `${kind}: host memory when idle (resident, without the browser)`,
    median(starts.map(({ idleMib }) => idleMib)),
    'MiB',
  );
}

try {
  acceptAgreement(desktop.userData);
  await reportStarts('sources');
  const begun = performance.now();
  const executable = await buildSingleExecutable(join(desktop.folder, 'packaged'));
  report('packaged: build', performance.now() - begun, 'ms');
  await reportStarts('packaged', executable);
} finally {
  await desktop.close();
}
