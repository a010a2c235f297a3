// The yardstick: Chromium with `bare-page.ts` in one window, and no host.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { bundle } from '../../../desktop/scripts/build.ts';
import { startHelper, stopHelper } from '../../../desktop/scripts/helper-process.ts';
import { until } from '../../../desktop/src/base/testing/until.ts';
import { browserSwitches, findBrowser } from '../../../desktop/src/platform/chromium/browser/browser-program.ts';
import type { TestDesktop } from '../../harness/desktop.ts';
import { connectToPage } from './devtools.ts';

/** The page's exports are its global `barePage`. Its sound goes to the speakers. */
export async function openBarePage(started: AsyncDisposableStack, { folder, environment }: TestDesktop) {
  const file = join(folder, 'bare.html');
  writeFileSync(file, '<!doctype html><meta charset="utf-8"><script src="bare.js"></script><body>');
  const entryPoints = [join(import.meta.dirname, 'bare-page.ts')];
  await bundle({ entryPoints, outfile: join(folder, 'bare.js'), globalName: 'barePage' });
  // The application's own switches, so that this browser does no more work in the background than ours.
  const switches = [
    ...browserSwitches(join(folder, 'bare-profile'), 0).filter((one) => !/^--(remote|proxy|window)-/.test(one)),
    ...['--remote-debugging-port=0', '--use-fake-ui-for-media-stream'],
    // Beside the application's windows, which must stay in sight.
    ...[`--app=file://${file}`, '--window-size=300,300', '--window-position=0,0'],
  ];
  const browser = started.adopt(startHelper(findBrowser(environment), switches, environment), async (helper) => {
    await stopHelper(helper);
  });
  const endpoint = await until(() => /DevTools listening on (\S+)\n/.exec(browser.errorOutput())?.[1]);
  const page = await connectToPage(endpoint, 'file:');
  await until(() => page.evaluate(() => 'barePage' in window && document.readyState === 'complete').catch(() => false));
  return { page, pid: browser.child.pid! };
}
