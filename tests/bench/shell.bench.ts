// The shell in the real application: what its poll costs, how still an idle screen is, and how soon a caption shows.
import { setTimeout as sleep } from 'node:timers/promises';
import { POLL_INTERVAL_MS } from '../../desktop/ui/shell/mount-shell-control.ts';
import { startReadySeller } from '../harness/ready-seller.ts';
import { median, percentile, report } from './figures.ts';

const IDLE_POLLS = 25;
const SENTENCES = 3;

declare const pollCosts: number[];

/** Runs before the page's script, and times every call of the timer that has the poll's interval. */
function timePolls(intervalMs: number): void {
  const costs: number[] = [];
  const repeat = window.setInterval.bind(window);
  const timed = (run: () => void) => () => {
    const begun = performance.now();
    run();
    costs.push(performance.now() - begun);
  };
  const setInterval = (run: () => void, ms: number) => repeat(ms === intervalMs ? timed(run) : run, ms);
  Object.assign(window, { pollCosts: costs, setInterval });
}

/** Runs in the page. */
function countChanges() {
  const seen = { changes: 0 };
  const everything = { subtree: true, childList: true, attributes: true, characterData: true };
  new MutationObserver((records) => (seen.changes += records.length)).observe(document, everything);
  pollCosts.length = 0;
  return seen;
}

/** Runs in the page. For each new text of the session's line: the time until the live screen's captions next change. */
function timeCaptions(): number[] {
  const delays: number[] = [];
  const texts = { subtree: true, childList: true, characterData: true };
  const line = document.getElementById('translation-text')!;
  const captions = document.querySelector('.tf-captions')!;
  let writtenAt = 0;
  new MutationObserver(() => {
    writtenAt = captions.textContent.includes(line.textContent) ? 0 : performance.now();
  }).observe(line, texts);
  new MutationObserver(() => {
    if (writtenAt && captions.textContent.includes(line.textContent)) delays.push(performance.now() - writtenAt);
    writtenAt = 0;
  }).observe(captions, texts);
  pollCosts.length = 0;
  return delays;
}

await using started = new AsyncDisposableStack();
const seller = await startReadySeller({ after: (cleanUp) => started.defer(cleanUp) });
const { main } = seller;

const reportPolls = async (what: string) => report(what, median(await main.evaluate(() => pollCosts)), 'ms');

await main.addInitScript(timePolls, POLL_INTERVAL_MS);
await seller.prepare('platform');
await main.getByRole('button', { name: '先进入本机翻译' }).click();
await main.locator('[data-focus-key=primary-action]:enabled').waitFor();
await sleep(5 * POLL_INTERVAL_MS);
const idle = await main.evaluateHandle(countChanges);
await main.waitForFunction((polls) => pollCosts.length >= polls, IDLE_POLLS, { polling: 1000 });
await reportPolls('one poll of the snapshot at home, median (aim: under 1)');
report(`changes of the document in ${IDLE_POLLS} idle polls (aim: 0)`, (await idle.jsonValue()).changes, '');

await seller.start();
await main.locator('.tf-captions').waitFor();
const timed = await main.evaluateHandle(timeCaptions);
for (let sentence = 0; sentence < SENTENCES; sentence++) await seller.say(sentence);
const delays = await timed.jsonValue();
await reportPolls('one poll during a session, with the drawing of the live screen');
report(`a new caption until it is on the live screen, median of ${delays.length}`, median(delays), 'ms');
report(`the slowest of them (aim: within one poll of ${POLL_INTERVAL_MS})`, percentile(delays, 1), 'ms');
await seller.quit();
