// The main window in the real application: how long its start-up takes, and what a late history row or comment costs.
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { until } from '../../desktop/src/base/testing/until.ts';
import { STARTED_MARK } from '../../desktop/src/shared/host/started-mark.ts';
import { sleep } from '../../desktop/src/shared/timers.ts';
import { buildPageFiles } from '../../desktop/ui/testing/page-files.ts';
import type * as sampleEvents from '../../desktop/ui/workbench/chat/testing/sample-events.ts';
import type { LaunchOptions } from '../harness/application.ts';
import { startDesktop, type TestDesktop } from '../harness/desktop.ts';
import { launchAccepted } from '../harness/started-application.ts';
import { median, report } from './figures.ts';
import type { WindowParts } from './started-window.ts';

declare const testModules: typeof sampleEvents;

const ROWS = 10_000;
const COMMENTS = 20_000;
const TIMED_ROWS = 200;
const LATER_STARTS = 5;
const UNWATCHED_MS = 1500;

async function startUpMs(main: Page): Promise<number> {
  // Polls until the mark exists, since a missing one yields undefined. The start time counts in
  // milliseconds from the start of the page's load and stays in its timeline, so asking late gives
  // the same figure.
  const ended = await main.waitForFunction((mark) => performance.getEntriesByName(mark)[0]?.startTime, STARTED_MARK);
  return (await ended.jsonValue())!;
}

/** The debugger joins afterwards, because a page that it watches starts more slowly. */
async function coldStartUpMs(desktop: TestDesktop, options?: LaunchOptions): Promise<number> {
  const application = await desktop.launch(options);
  // Looks for the window on the screen and not through the debugger, which would slow the very
  // start that is measured.
  await until(async () => (await desktop.screen.window('main'))?.bounds.width === 1280);
  // Gives the start-up time to end undisturbed. The mark waits in the page until the debugger
  // reads it.
  await sleep(UNWATCHED_MS);
  const ms = await startUpMs(await application.page('main'));
  await application.quit();
  return ms;
}

/** In turns, so that a busy moment of the machine meets both alike. */
async function reportLaterStarts(desktop: TestDesktop): Promise<void> {
  const times = { ours: [] as number[], bare: [] as number[] };
  for (let round = 0; round < LATER_STARTS; round++) {
    times.ours.push(await coldStartUpMs(desktop));
    times.bare.push(await coldStartUpMs(desktop, { script: join(import.meta.dirname, 'bare-host.ts') }));
  }
  report(
    "from the window's opening to the end of its start-up, later starts (aim: under 250)",
    median(times.ours),
    'ms',
  );
  report('  an empty page in the same window, to its first script', median(times.bare), 'ms');
}

/** Reads the time that the page's thread has worked, which other programs on the machine hardly change. */
async function threadClock(main: Page): Promise<() => Promise<number>> {
  const inspector = await main.context().newCDPSession(main);
  // The metrics are available only after this. The session belongs to the given page, and its
  // clock can be read again and again.
  await inspector.send('Performance.enable');
  return async () => {
    const { metrics } = await inspector.send('Performance.getMetrics');
    // The browser counts in seconds. The figure keeps growing, so timeRow subtracts an earlier
    // reading from a later one.
    return metrics.find(({ name }) => name === 'ThreadTime')!.value * 1000;
  };
}

/** Runs in the page. A list that is displayed lays itself out for every row, as it does when rows come seconds apart. */
function addRows(
  { workbench, elements }: WindowParts,
  { count, displayed }: { count: number; displayed: boolean },
): void {
  // A hidden list needs no layout, which makes filling it with thousands of rows quick.
  elements.legacyWorkbench.hidden = !displayed;
  for (let row = 0; row < count; row++)
    workbench.recordTranslationHistory(crypto.randomUUID(), '这款连衣裙是纯棉的', 'This dress is pure cotton.');
  elements.legacyWorkbench.hidden = false;
  // Must follow the unhiding, because a hidden element can't be scrolled. Only a list still at its
  // top is moved; one that is already scrolled keeps its place.
  for (const list of [elements.translationHistoryList, elements.translationDetailList]) list.scrollTop ||= 100;
}

/** Runs in the page. The seller has chosen the oldest card and reads it, at the foot of the list. */
function addComments(
  { panels, elements }: WindowParts,
  { count, displayed }: { count: number; displayed: boolean },
): void {
  const { publicChatFeed: feed, legacyWorkbench } = elements;
  // The oldest card is the last child, so new comments arrive above it and would push it down if
  // the feed did not make up for them.
  const card = feed.lastElementChild as HTMLElement;
  card.click();
  card.focus();
  feed.scrollTop = feed.scrollHeight;
  // Measured before anything is hidden or added, as the reference for the check at the end.
  const { top } = card.getBoundingClientRect();
  legacyWorkbench.hidden = !displayed;
  for (let comment = 0; comment < count; comment++) {
    // The last twelve characters of a UUID are random, so each comment has its own id and its own
    // text.
    const id = crypto.randomUUID().slice(-12);
    for (const event of testModules.asked(id, `Is ${id} in stock?`, `${id} 有货吗？`))
      panels.applyPublicChatEvent(event);
  }
  legacyWorkbench.hidden = false;
  // One pixel of play allows for rounding. Hiding the workbench takes the focus from the card, so
  // the result counts only for a displayed list.
  const kept = document.activeElement === card && Math.abs(card.getBoundingClientRect().top - top) <= 1;
  if (displayed && !kept) throw new Error('The card being read has moved or lost the focus');
}

/** The page's own script keeps its parts to itself, so the page is loaded with one that hands them out. */
async function reportLists(main: Page, script: string): Promise<void> {
  // The route has to be in place before the reload, or the page would fetch its own script again.
  await main.route('**/index.js', (route) => route.fulfill({ body: script, contentType: 'text/javascript' }));
  await main.reload();
  // The handle keeps the parts alive in the page. Later calls pass it back, so functions like
  // addRows get the real objects and not copies.
  const parts = await main.evaluateHandle<WindowParts>('testModules.startWindow(testModules)');
  await main.waitForSelector('#tf-main');
  await parts.evaluate(({ shell }) => shell.shellControl.enterSupportMode());
  const threadMs = await threadClock(main);

  async function timeRow(add = addRows): Promise<number> {
    // Lets a frame be drawn first, so that work left from the filling is not charged to the timed
    // rows.
    await main.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn))));
    const before = await threadMs();
    await parts.evaluate(add, { count: TIMED_ROWS, displayed: true });
    // If the clock goes from 340 to 440 ms, the 200 rows cost 100 / 200 = 0.5 ms each.
    return ((await threadMs()) - before) / TIMED_ROWS;
  }

  await parts.evaluate(({ workbench }) => workbench.showWorkspace('anchor'));
  // The order matters: the first round measures the plain list, and the click in the second one
  // opens the detail view.
  for (const where of ['list', 'detail view']) {
    await parts.evaluate(({ workbench }) => workbench.clearSessionViews());
    if (where === 'detail view') await main.click('#translation-history-detail-button');
    await parts.evaluate(addRows, { count: 20, displayed: true });
    report(`an early history row, scrolled down, in the ${where}`, await timeRow(), 'ms');
    // 20 early rows, 200 timed ones and these 9600 make 9820. The next 200 timed rows therefore
    // include the 10,000th, as their 180th.
    await parts.evaluate(addRows, { count: ROWS - 2 * TIMED_ROWS, displayed: false });
    report(`the 10,000th row in the ${where} (aim: at most twice)`, await timeRow(), 'ms');
  }

  await parts.evaluate(({ workbench, panels }) => {
    workbench.clearSessionViews();
    workbench.setRuntimeState('running', '真实同传中');
    // addComments selects the oldest card, so the feed needs some comments before its first call.
    for (let id = 0; id < 20; id++) panels.applyPublicChatEvent(testModules.comment(`${id}`, `question ${id}`));
  });
  await parts.evaluate(addComments, { count: 20, displayed: false });
  report('an early comment with its translation, scrolled down', await timeRow(addComments), 'ms');
  // With the 20 questions, 20 early comments and 200 timed ones, these 19,600 make 19,840. The
  // 20,000th is then the 160th of the timed ones.
  await parts.evaluate(addComments, { count: COMMENTS - 2 * TIMED_ROWS, displayed: false });
  report('the 20,000th comment (aim: at most twice, and under 5)', await timeRow(addComments), 'ms');
}

const modules = [
  '../../desktop/ui/startup/testing/window-in-page.ts',
  '../../desktop/ui/workbench/chat/testing/sample-events.ts',
];
const [desktop, files] = await Promise.all([startDesktop(), buildPageFiles(import.meta.dirname, { modules })]);
try {
  const { main, quit } = await launchAccepted(desktop);
  report(
    "from the window's opening to the end of its start-up, first start (aim: under 250)",
    await startUpMs(main),
    'ms',
  );
  const reloads: number[] = [];
  for (let round = 0; round < 3; round++) {
    // A reload starts a new timeline, so the mark that is read next belongs to this load and not
    // to the one before.
    await main.reload();
    reloads.push(await startUpMs(main));
  }
  report('the same after a reload', median(reloads), 'ms');
  const threadMs = await threadClock(main);
  await main.reload();
  await startUpMs(main);
  report("the work of the page's thread in one reload", await threadMs(), 'ms');
  await reportLists(main, files.get('/modules.js')!);
  // The first application ends before the later starts, each of which launches its own.
  await quit();
  await reportLaterStarts(desktop);
} finally {
  // Runs after a failed measurement too, so that no desktop is left behind.
  await desktop.close();
}
