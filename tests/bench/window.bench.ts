// The main window in the real application: how long its start-up takes, and what a late history row costs.
import { build } from '../../desktop/scripts/build.ts';
import { STARTED_MARK } from '../../desktop/ui/startup/bootstrap-renderer.ts';
import type * as inPage from '../../desktop/ui/startup/testing/window-in-page.ts';
import { windowMarkup } from '../../desktop/ui/startup/testing/window-markup.ts';
import { buildPageFiles } from '../../desktop/ui/testing/page-files.ts';
import { startDesktop } from '../harness/desktop.ts';
import { launchAccepted } from '../harness/started-application.ts';
import { median, report } from './figures.ts';

type Parts = ReturnType<typeof inPage.startWindow>;

/** Runs in the page. Gives the mean cost of a row for each hundred, with the list scrolled down. */
function timeRows({ workbench, elements }: Parts, withDetail: boolean): number[] {
  workbench.clearSessionViews();
  if (withDetail) elements.translationHistoryDetail.click();
  const list = withDetail ? elements.translationDetailList : elements.translationHistoryList;
  return Array.from({ length: 100 }, (_, hundred) => {
    const begun = performance.now();
    for (let row = 0; row < 100; row++) {
      workbench.recordTranslationHistory(`${hundred}:${row}`, '这款连衣裙是纯棉的', 'This dress is pure cotton.');
      if (hundred === 0) list.scrollTop = 100;
    }
    return (performance.now() - begun) / 100;
  });
}

const modules = ['../../desktop/ui/startup/testing/window-in-page.ts'];
const [desktop, files] = await Promise.all([startDesktop(), buildPageFiles(import.meta.dirname, { modules }), build()]);
try {
  const { main, quit } = await launchAccepted(desktop);
  const begun = await main.evaluate(
    (markup) => ((document.body.innerHTML = markup), performance.now()),
    windowMarkup(),
  );
  await main.evaluate(files.get('/modules.js')!);
  const parts = await main.evaluateHandle<Parts>('testModules.startWindow(testModules)');
  const ended = await main.waitForFunction((mark) => performance.getEntriesByName(mark)[0]?.startTime, STARTED_MARK);
  report('start-up, from the markup to its end (aim: under 250)', (await ended.jsonValue())! - begun, 'ms');
  for (const withDetail of [false, true]) {
    const costs = await parts.evaluate(timeRows, withDetail);
    const where = withDetail ? 'detail view' : 'list';
    report(`a history row among the first 500, ${where}`, median(costs.slice(0, 5)), 'ms');
    report(`a history row among the last 500 of 10,000, ${where} (aim: at most twice)`, median(costs.slice(-5)), 'ms');
  }
  await quit();
} finally {
  await desktop.close();
}
