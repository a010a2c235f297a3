// How long the application takes from the command to its main window, and what the host holds when it is idle.
import { readFileSync } from 'node:fs';
import { build } from '../../desktop/scripts/build.ts';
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

async function measureStart() {
  const begun = performance.now();
  const application = launchApplication({}, desktop.environment);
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

try {
  acceptAgreement(desktop.userData);
  report('command to main window, first start', (await measureStart()).startMs, 'ms');
  const starts = [];
  while (starts.length < LATER_STARTS) starts.push(await measureStart());
  report('command to main window, later starts (median)', median(starts.map(({ startMs }) => startMs)), 'ms');
  report('host memory when idle (resident, without the browser)', median(starts.map(({ idleMib }) => idleMib)), 'MiB');
} finally {
  await desktop.close();
}
