// The Chromium platform: from the command to the window, the bridge, and twenty seconds of a live session's load.
import { join } from 'node:path';
import { startHelper, stopHelper } from '../../desktop/scripts/helper-process.ts';
import { inRepository } from '../../desktop/scripts/repository.ts';
import { until } from '../../desktop/src/base/testing/until.ts';
import { findBrowser } from '../../desktop/src/platform/chromium/browser/browser-program.ts';
import type { BridgeChannel } from '../../desktop/src/shared/bridge/bridge-channel.ts';
import { startDesktop, type TestDesktop } from '../harness/desktop.ts';
import { launchAccepted } from '../harness/started-application.ts';
import { runLiveLoad } from '../platform/live-load.ts';
import { OPEN_BRIDGE_SOURCE } from '../platform/stage.ts';
import { median, percentile, report } from './figures.ts';

declare const host: BridgeChannel;

const STARTS = 5;
const LIVE_SECONDS = 20;

/** Until a window of the main window's width is on the screen. */
async function timeToWindow({ screen, environment }: TestDesktop, program: string, args: string[]): Promise<number> {
  const startedAt = performance.now();
  const command = startHelper(program, args, { ...environment, TINGFAN_DEBUG_BROWSER: '' });
  await until(async () => (await screen.windows()).some(({ bounds }) => bounds.width === 1280));
  const elapsed = performance.now() - startedAt;
  // To the whole group, as Ctrl+C would: npm passes no signal on to its script.
  process.kill(-command.child.pid!, 'SIGINT');
  await stopHelper(command, 'SIGINT');
  await until(async () => (await screen.windows()).length === 0 && command.child.stdout.readableEnded);
  return elapsed;
}

async function measureStart(desktop: TestDesktop): Promise<void> {
  await (await launchAccepted(desktop)).quit();
  const browserAlone = [
    `--user-data-dir=${join(desktop.folder, 'alone')}`,
    `--app=file://${inRepository('desktop/build/pages/index.html')}`,
    ...['--window-size=1280,840', '--no-first-run', '--no-sandbox'],
  ];
  const startAlone = () => timeToWindow(desktop, findBrowser(desktop.environment), browserAlone);
  await startAlone();
  const times = { alone: [] as number[], npmStart: [] as number[] };
  for (let round = 0; round < STARTS; round++) {
    times.alone.push(await startAlone());
    times.npmStart.push(await timeToWindow(desktop, 'npm', ['start', '--prefix', inRepository()]));
  }
  report('Chromium alone, command to window', median(times.alone), 'ms');
  report('npm start, command to the loaded main window', median(times.npmStart), 'ms');
  report('  later than Chromium alone by', median(times.npmStart) - median(times.alone), 'ms');
}

async function measureBridge(desktop: TestDesktop): Promise<void> {
  const { page, platform } = await desktop.openTestPage({ script: OPEN_BRIDGE_SOURCE, bridge: OPEN_BRIDGE_SOURCE });
  platform.messaging.handle('echo', (_from, value) => value);
  const { small, large, atOnce } = await page.evaluate(async () => {
    async function time(count: number, work: () => Promise<unknown>): Promise<number[]> {
      const times = [];
      while (times.length < count) {
        const startedAt = performance.now();
        await work();
        times.push(performance.now() - startedAt);
      }
      return times;
    }
    const echoText = () => host.request('echo', 'x'.repeat(200));
    return {
      small: await time(2000, echoText),
      large: await time(5, () => host.request('echo', new Uint8Array(5 * 1024 * 1024))),
      atOnce: await time(5, () => Promise.all(Array.from({ length: 1000 }, echoText))),
    };
  });
  report('bridge, 200 bytes there and back, median', median(small), 'ms');
  report('bridge, 200 bytes there and back, p99', percentile(small, 0.99), 'ms');
  report('bridge, 1000 requests at once', 1_000_000 / median(atOnce), 'requests/s');
  report('bridge, 5 MiB of bytes there and back', median(large), 'ms');
}

async function measureLiveLoad(desktop: TestDesktop): Promise<void> {
  const load = await runLiveLoad(desktop, LIVE_SECONDS);
  report(`${LIVE_SECONDS} s of microphone, socket, playback and overlay: tone heard`, load.heardMs / 1000, 's');
  report('  largest gap in what came out of the cable', load.largestGapMs, 'ms');
  report('  largest gap between microphone callbacks', Math.max(...load.callbackGapsMs), 'ms');
  report('  bridge round trip, median', median(load.bridgeTimesMs), 'ms');
  report('  bridge round trip, largest', Math.max(...load.bridgeTimesMs), 'ms');
  report('  overlay updates drawn', load.subtitlesDrawn, '');
}

for (const measure of [measureBridge, measureLiveLoad, measureStart]) {
  const desktop = await startDesktop();
  await measure(desktop).finally(desktop.close);
}
