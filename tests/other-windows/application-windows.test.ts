// The started application through its real windows: the agreement, a subtitle over another program, a reminder.
import assert from 'node:assert/strict';
import { hash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmdirSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { inRepository } from '../../desktop/scripts/repository.ts';
import { until } from '../../desktop/src/base/testing/until.ts';
import type { HostBridge } from '../../desktop/src/shared/bridge/bridge-sides.ts';
import type { OverlayUpdateRequest } from '../../desktop/src/shared/host/overlay.ts';
import { startDesktop } from '../harness/desktop.ts';
import { startOtherProgram } from './other-program.ts';

/**
 * One application serves all the tests, which must run in this order: the main page is reached by
 * accepting the agreement, and the last test quits the application to read its logs. What a page
 * shows is read through its browser page, while bounds, colours, focus and clicks go through the
 * test's screen, where the windows of several programs meet. Calls to the host are made inside the
 * main page, where `morvikHost` is a global.
 */
declare const morvikHost: HostBridge;

const desktop = await startDesktop({ after });
const application = await desktop.launch();
const { screen, userData } = desktop;

/**
 * Each of the three channels must begin with a hex digit from 0 to 3, so it is below 0x40: #1f2a30
 * is dark, #0000ff is not.
 */
const isDark = (colour: string) => /^#([0-3].){3}$/.test(colour);

test('the agreement can be read, refused, and accepted once its receipt can be written', async () => {
  const page = await application.page('agreement');
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
  const focused = () => page.locator(':focus').innerText();
  await page.locator('#accept:enabled').waitFor();

  await press('《隐私政策》');
  // The focus moves into the opened text, and on return to the button that opened it, so a
  // keyboard user keeps the place.
  assert.equal(await focused(), '隐私政策');
  assert.equal(
    await page.locator('pre').textContent(),
    readFileSync(inRepository('desktop/src/legal/privacy.txt'), 'utf8'),
  );
  await press('返回');
  assert.equal(await focused(), '《隐私政策》');
  await press('不同意');
  assert.deepEqual([await focused(), await page.locator('section:visible').count()], ['再次查看', 1]);
  await press('再次查看');
  assert.equal(await focused(), '《用户协议》');

  const receipt = join(userData, 'startup-privacy-consent.json');
  // A folder at the receipt's path makes it impossible to write a file there. Once it is removed,
  // the same button must work without a restart.
  mkdirSync(receipt);
  await press('同意');
  await page.getByText('同意记录未能保存，请重试。').waitFor();
  rmdirSync(receipt);
  await press('同意');
  await (await application.page('main')).locator('#shell-root').getByText('登录账号').first().waitFor();
  assert.ok(existsSync(receipt));
});

test('a subtitle lies over another program, which still gets every click beside the caption', async (t) => {
  const main = await application.page('main');
  const look = { fontSize: 34, position: 'bottom' } as const;
  // The inner function runs in the page and cannot see this file's variables, so the request
  // travels as an argument, with the look added to it.
  const update = (request: Omit<OverlayUpdateRequest, keyof typeof look>) =>
    main.evaluate((sent) => morvikHost.updateOverlay(sent), { ...request, ...look });
  await until(() => screen.window('main'));
  const other = await startOtherProgram(t, desktop, '<html style="background: #0000ff; height: 100%">');
  await update({ active: true, translation: 'Welcome, everyone!' });
  await main.evaluate(() => morvikHost.showOverlay());

  // The window manager may still move a window that has just appeared.
  const { onCaption, aboveCaption } = await until(async () => {
    // Both points depend on the window's bounds, so they are worked out anew on each try. They are
    // returned once the pixel 60 px from the left edge and 40 px above the bottom is dark, which
    // means that the caption is drawn there.
    const { x, y, width, height } = (await until(() => screen.window('overlay'))).bounds;
    const points = { onCaption: { x: x + 60, y: y + height - 40 }, aboveCaption: { x: x + width / 2, y: y + 40 } };
    return isDark(await screen.colourAt(points.onCaption)) && points;
  });
  const showsOtherProgram = (point: typeof onCaption) =>
    until(async () => (await screen.colourAt(point)) === '#0000ff');
  // This point is inside the overlay window, 40 px below its top edge, and still has to show the
  // blue of the program underneath.
  await showsOtherProgram(aboveCaption);

  // Until the browser has seen a button come up again, it takes every click on the screen.
  const overlay = await application.page('overlay');
  // The promise is wrapped in an object because `evaluateHandle` waits for a bare promise, and the
  // click that settles this one comes only afterwards.
  const release = await overlay.evaluateHandle(() => ({
    seen: new Promise<void>((see) => addEventListener('mouseup', () => see())),
  }));
  await screen.click(onCaption);
  await release.evaluate(({ seen }) => seen);
  await screen.click(aboveCaption);
  await until(() => other.clicks.length);
  // The first click landed on the caption and must be missing here; only the one above it got
  // through.
  assert.deepEqual(other.clicks, [aboveCaption]);

  await main.evaluate(() => morvikHost.setOverlayClickThrough(true));
  // The setting may not take effect at once, so the caption is clicked repeatedly until a click
  // reaches the program below.
  await until(() => screen.click(onCaption).then(() => other.clicks.length > 1));
  assert.deepEqual(other.clicks[1], onCaption);

  // The session goes on without a subtitle, so the dark box must give way to the blue behind it.
  await update({ active: false, sessionActive: true });
  await showsOtherProgram(onCaption);
});

test('a risky claim brings up the reminder, which does not take the focus', async () => {
  const main = await application.page('main');
  const sayRiskyClaim = () => main.evaluate(() => morvikHost.speechRiskReminder('这是全网最低价'));
  assert.deepEqual(await sayRiskyClaim(), { shown: true });
  const page = await application.page('reminder');
  assert.equal(await page.locator('p').innerText(), '⚠ 刚才说了「全网最低」：绝对化说法，TikTok 可能判为虚假宣传');

  // On a loaded machine, opening the window can use up the first reminder's time.
  await sayRiskyClaim();
  await until(async () => {
    const window = await screen.window('reminder');
    return window?.bounds.y === 16 && !window.framed && !window.inTaskBar && !window.focused;
  });
});

test("the main page's request to a foreign host is refused, and logged by the host's digest alone", async () => {
  const main = await application.page('main');
  await assert.rejects(
    main.evaluate(() => fetch('https://foreign.test/private-path')),
    /Failed to fetch/,
  );
  // The application has to end first: after that its log files no longer grow and can be read
  // whole.
  assert.equal(await application.quit(), 0);
  const folder = join(userData, 'logs');
  const log = readdirSync(folder)
    .map((name) => readFileSync(join(folder, name), 'utf8'))
    .join('');
  const records = log
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line));
  // The browser may try a refused connection twice, and some versions ask for hosts of their own.
  const targetHostSha256 = hash('sha256', 'foreign.test');
  const blocked = records.find(
    ({ type, detail }) => type === 'renderer.network_request_blocked' && detail.targetHostSha256 === targetHostSha256,
  );
  // Strict equality also proves that the record holds nothing besides the digest.
  assert.deepEqual(blocked?.detail, { targetHostSha256 });
  assert.doesNotMatch(log, /foreign\.test|private-path/);
});
