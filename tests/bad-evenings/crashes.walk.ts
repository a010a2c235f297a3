// A process dies in mid-sale: the host, the main page, or the subtitles' page.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { until } from '../../desktop/src/base/testing/until.ts';
import { SALE, savedOnDisk } from '../live/sale.ts';
import { beginEvening, picture, shellOf } from './evening.ts';

/**
 * This resolves before the page is dead, so callers wait for the dialog that follows. The DevTools
 * session exists only in Chromium.
 */
async function crash(page: Page): Promise<void> {
  const session = await page.context().newCDPSession(page);
  // The page does not live to answer.
  session.send('Page.crash').catch(() => {});
}

test('the host is killed: the next start tells so, has the transcript, and settles the session once', async (t) => {
  const { seller, shell, launchAgain } = await beginEvening(t, 'platform');
  const { platformSessions, requests } = seller.standIns.membership.state;
  await shell.start();
  await shell.sell(0);
  await shell.sell(1);
  // A killed process gets no chance to flush, so without this wait the second sentence could be
  // missing for no fault of the next start.
  await savedOnDisk(seller, SALE[1]!.translation);
  await seller.kill();

  const next = (await launchAgain()).shell;
  await next.sees('上一次程序没有正常结束', 'killed-host');
  await next.press('知道了');
  await next.noLongerSees('上一次程序没有正常结束');
  await next.openTranscript();
  await next.sees(SALE[0]!.translation);
  await next.sees(SALE[1]!.translation, 'killed-host-transcript');
  await next.press('汀帆同传');
  // A second sale shows that the abandoned session does not block a new one, and that starting and
  // stopping again does not settle it twice.
  await next.start();
  await next.stop();
  assert.deepEqual(
    platformSessions.map(({ active }) => active),
    [false, false],
  );
  // Two sessions have ended by now, but only one request to retire is allowed.
  assert.equal(requests.filter((route) => route.endsWith('/retire')).length, 1);
});

test('the main page crashes: the billing ends at once, and one click brings the window back', async (t) => {
  const { seller, shell } = await beginEvening(t, 'platform');
  await shell.start();
  await shell.sell(0);
  await savedOnDisk(seller, SALE[0]!.translation);
  await crash(seller.main);
  await picture(await seller.dialog(), 'crashed-page');
  // This is awaited before the dialog is answered, so the billing must end without any help from
  // the seller.
  await until(() => !seller.standIns.membership.state.platformSessions[0]!.active);
  assert.match(await seller.pressDialogButton('重新打开'), /主界面意外关闭/);

  // The lookup may still give the crashed page. Then `find` yields undefined, and `until` asks
  // again until there is another one.
  const main = await until(async () => [await seller.page('main')].find((page) => page !== seller.main));
  // The old shell drives the dead page, so a new one is built around the new page.
  const next = shellOf({ ...seller, main }, seller, 'platform');
  await next.openTranscript();
  await next.sees(SALE[0]!.translation);
  await next.press('汀帆同传');
  await next.start();
  await next.sell(1);
  await next.stop();
});

for (const road of ['platform', 'qwen'] as const)
  test(`the main page is loaded again in a ${road} sale: the sale ends, and the next one starts at once`, async (t) => {
    const { seller, shell } = await beginEvening(t, road);
    const { leases, platformSessions } = seller.standIns.membership.state;
    // It counts leases and platform sessions together, so one check serves both roads. The lists
    // are read afresh at each call.
    const openTasks = () => [...leases, ...platformSessions].filter(({ active }) => active).length;
    await shell.start();
    await shell.sell(0);
    await seller.main.reload();
    // Nobody has pressed stop, so the reload alone must bring the count to 0 before the next start
    // adds to it.
    await until(() => openTasks() === 0);
    // A reload keeps the same page object, so the shell still works, unlike after a crash.
    await shell.start();
    await shell.sell(1);
    await shell.stop();
    assert.equal(openTasks(), 0);
  });

test('the subtitles’ page crashes: the sale goes on, and the subtitles come back', async (t) => {
  const { seller, shell } = await beginEvening(t, 'qwen');
  await shell.start();
  await shell.sell(0);
  const crashed = await seller.page('overlay');
  await crash(crashed);
  await picture(await seller.dialog(), 'crashed-overlay');
  assert.match(await seller.pressDialogButton('重新打开'), /字幕窗意外关闭/);
  const overlay = await until(async () => [await seller.page('overlay')].find((page) => page !== crashed));
  const lastWord = SALE[1]!.translation.split(' ').at(-1)!;
  // The wait begins together with the sentence, because a subtitle may be gone again by the time
  // `sell` returns.
  await Promise.all([shell.sell(1), overlay.getByText(lastWord).waitFor()]);
  // A missing window gives undefined, which is not false, so this also fails if the window is
  // gone.
  assert.equal((await seller.desktop.screen.window('overlay'))?.minimized, false);
});
