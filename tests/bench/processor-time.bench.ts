// The processor time of the host and all of its browser's processes, idle and in a sale, beside a bare Chromium page.
import assert from 'node:assert/strict';
import { setTimeout as sleep } from 'node:timers/promises';
import { report, reportLimited, reportLoad } from './figures.ts';
import { openBarePage } from './live/bare-browser.ts';
import type * as BarePage from './live/bare-page.ts';
import { whileSelling } from './live/busy-sale.ts';
import { prepareSale } from './live/measured-sale.ts';
import { processorTimesMs, totalOf } from './live/processor-time.ts';

declare const barePage: typeof BarePage;

/** A browser that has just started still compiles, collects and writes its profile. */
const SETTLING_MS = 10_000;
/** A page that has gone quiet compacts its heap once, about half a minute after it loaded. */
const TIDYING_MS = 25_000;
const IDLE_MS = 15_000;
const LIVE_MS = 25_000;
/**
 * In per cent of a core. A quiet machine showed 1.2 and 23.6, and runs of a sale differ by a tenth. On a busy one the same
 * work costs up to three times as much.
 */
const LIMITS = { idle: 2, live: 28 };

await using started = new AsyncDisposableStack();
const sale = await prepareSale(started, 'qwen', { timeScale: 1 });
const bare = await openBarePage(started, sale.seller.desktop);

/** In per cent of a core, by the kind of process. */
async function shareOf(pid: number, duringMs: number): Promise<Map<string, number>> {
  const before = processorTimesMs(pid);
  await sleep(duringMs);
  const after = processorTimesMs(pid).entries();
  return new Map(after.map(([kind, usedMs]) => [kind, (100 * (usedMs - (before.get(kind) ?? 0))) / duringMs]));
}

async function compare(what: string, duringMs: number, limit: number): Promise<void> {
  await sleep(SETTLING_MS);
  const [ours, theirs] = await Promise.all([shareOf(sale.seller.pid, duringMs), shareOf(bare.pid, duringMs)]);
  for (const [whose, shares, first] of [
    [what, ours, 'host'],
    ['the bare page', theirs, 'browser'],
  ] as const) {
    report(whose, totalOf(shares), '% of a core');
    for (const [kind, share] of shares) if (share >= 0.1) report(`    ${kind === 'first' ? first : kind}`, share, '');
  }
  reportLimited('  ours is more by', totalOf(ours) - totalOf(theirs), '% of a core', limit);
}

await sleep(TIDYING_MS);
await compare('idle on the home screen', IDLE_MS, LIMITS.idle);

await Promise.all([sale.goLive(), bare.page.evaluate(() => barePage.holdMicrophoneAndPlay())]);
await sale.withoutPlaywright();
await whileSelling(sale, 1, () => compare('a live session, with a comment each second', LIVE_MS, LIMITS.live));
const page = await sale.connect('main');
const sentences = await page.evaluate(() => document.getElementById('translation-history-count')!.textContent);
assert.ok(Number.parseInt(sentences) >= 5, 'the session did not translate');
reportLoad();
