// The Chromium platform: the bridge, and twenty seconds of a live session's load.
import type { BridgeChannel } from '../../desktop/src/shared/bridge/bridge-channel.ts';
import { startDesktop, type TestDesktop } from '../harness/desktop.ts';
import { runLiveLoad } from '../platform/live-load.ts';
import { OPEN_BRIDGE_SOURCE } from '../platform/stage.ts';
import { median, percentile, report } from './figures.ts';

/**
 * This exists in the page and not in the bench's own process, so it may be used just inside the
 * callback given to evaluate.
 */
declare const host: BridgeChannel;

const LIVE_SECONDS = 20;

async function measureBridge(desktop: TestDesktop): Promise<void> {
  const { page, platform } = await desktop.openTestPage({ script: OPEN_BRIDGE_SOURCE, bridge: OPEN_BRIDGE_SOURCE });
  // The handler hands the value straight back, so what the page times is the bridge and next to no
  // work of the host.
  platform.messaging.handle('echo', (_from, value) => value);
  // Playwright sends this callback to the page as source text. Nothing from the bench's scope goes
  // with it, which is why its helpers are declared inside.
  const { small, large, atOnce } = await page.evaluate(async () => {
    // The runs follow one another, so a sample never includes waiting for the run before it.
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
  // A sample is the time in ms for 1000 requests, hence 1000 / (ms / 1000). A median of 50 ms
  // gives 20,000 requests/s.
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

// Both measures get a desktop of their own, so the first leaves no load for the second. The
// desktop is closed after a failure too, and the error then ends the bench.
for (const measure of [measureBridge, measureLiveLoad]) {
  const desktop = await startDesktop();
  await measure(desktop).finally(desktop.close);
}
