// The account screen.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import { SMALLEST_WINDOW } from '../../../testing/page-tests.ts';
import { changed, IDLE, NEW_VERSION } from '../../testing/sample-snapshots.ts';
import { changesDuring, shellTests } from '../../testing/shell-tests.ts';
import { createTapCounter, expiryText } from './account-view.ts';

/**
 * Gives this file's tests one opener. Each test opens its own shell with its own starting snapshot
 * and its own answers for the calls to the host, so no test depends on what another one left
 * behind.
 */
const openShell = shellTests(import.meta);
/**
 * A function and not a ready promise: a promise that is rejected here, before a test handles it,
 * would count as an unhandled rejection.
 */
const refuse = () => Promise.reject(new Error('refused'));

// One counter serves a whole row, since filter calls the same returned function for each tap. In
// the first row the gap from 3 to 3003 is exactly 3000 ms, which still counts. In the second it is
// 3001 ms, so the count restarts at 1 and 3008 is the fifth tap. The third shows that the count
// runs on after a completed run, and completes again at the tenth tap.
for (const [taps, completing] of [
  [[0, 1, 2, 3, 3003], [3003]],
  [[0, 1, 2, 3, 3004, 3005, 3006, 3007, 3008], [3008]],
  [
    [0, 1, 2, 3, 4, 5, 6, 7, 8, 9],
    [4, 9],
  ],
] as const)
  test(`taps at ${taps.join()} ms complete at ${completing.join()}`, () =>
    assert.deepEqual([...taps].filter(createTapCounter()), completing));

// Permanent membership wins without a look at the date. The date has no offset, so it is parsed as
// local time and the expected text needs no time zone. Both "soon" and null end as NaN, the one as
// unreadable text and the other as an empty string.
for (const [membershipPermanent, membershipEndsAt, text] of [
  [true, null, '永久有效（测试资格）'],
  [false, '2027-01-02T00:30:00', '2027/1/2 00:30:00'],
  [false, 'soon', '待核对'],
  [false, null, '待核对'],
] as const)
  test(`a membership that ends ${membershipEndsAt} reads ${text}`, () =>
    assert.equal(expiryText({ ...IDLE.account, membershipPermanent, membershipEndsAt }), text));

test('the report and the update check tell their outcome, and can be tried again', async (t) => {
  const { page, answers, button, show, change, takeCalls, inspect } = await openShell(
    t,
    changed(IDLE, { virtualAudio: { installed: false } }),
    {
      answers: { sendReport: refuse, checkForUpdates: refuse },
    },
  );
  // Gives the texts in page order: the line of the report comes first, that of the update check
  // second. Taking the calls here also keeps them out of the assertions that follow.
  const tryBoth = async () => {
    await button(SHELL_TEXT.sendReport).press('Enter');
    await button('检查更新').press('Enter');
    await takeCalls();
    return page.locator('main .tf-message').allTextContents();
  };
  await button('我的').click();
  assert.deepEqual(await tryBoth(), [SHELL_TEXT.failed, '暂时无法检查，请稍后再试']);
  await button('导出问题报告').click();
  await page.getByRole('dialog').getByText('导出问题报告').click();
  assert.deepEqual(await takeCalls(), [['exportReport']]);
  await button('关闭').click();
  await button('联系客服').last().click();
  answers.sendReport = () => '问题报告已提交，可在“联系客服”中查看处理进度。';
  // The sample keeps both of its version numbers, and only the status differs. The text must
  // therefore name the current 0.1.0 and not the newer 0.2.0.
  answers.checkForUpdates = () => ({ ...NEW_VERSION, status: 'latest' });
  assert.deepEqual(await tryBoth(), [answers.sendReport(), '已是最新版本（0.1.0）']);
  await inspect('account');

  await page.setViewportSize(SMALLEST_WINDOW);
  await show(IDLE);
  // The label is 94 characters long, to try the layout of the name in the smallest window.
  await change({ account: { label: `${'long.name'.repeat(9)}@shop.example`, status: 'EXPIRED' } });
  answers.checkForUpdates = () => NEW_VERSION;
  assert.equal((await tryBoth())[1], '有新版本 0.2.0');
  await button('去下载').click();
  assert.deepEqual(await takeCalls(), [['openUpdateDownload']]);
  // The microphone level is not shown on this screen, so a new level must leave the page
  // untouched.
  assert.deepEqual(await changesDuring(page, () => change({ microphoneLevel: 0 })), []);
  await inspect('account-small');
});

test('a report says that it was sent, also when a failed start ends and a device comes back meanwhile', async (t) => {
  const sending = Promise.withResolvers<string>();
  const failedStart = changed(IDLE, { phase: 'error', checks: { audio: { status: 'attention' } } });
  const { page, button, change, show, takeCalls } = await openShell(t, failedStart, {
    answers: { sendReport: () => sending.promise },
  });
  // A locator searches anew at each use, so it also finds the line in a card that was built again.
  // The first match is meant, because the version row has a message line of its own further down.
  const outcome = page.locator('.tf-help-card .tf-message').first();
  await button('我的').click();
  await button(SHELL_TEXT.sendReport).click();
  await show(IDLE);
  assert.equal(await outcome.textContent(), SHELL_TEXT.working);
  sending.resolve('问题报告已提交');
  await takeCalls();
  // The new name is asserted below as proof that this change reached the page. Without that, the
  // surviving message could simply come from a screen that was not updated.
  await change({ microphones: [], account: { label: 'new', status: 'EXPIRED' } });
  assert.equal(await outcome.textContent(), '问题报告已提交');
  assert.equal(await page.textContent('.tf-account-name'), 'new');
});

test('five taps enter support mode only where it is allowed', async (t) => {
  const { button, change, takeCalls, bannerText } = await openShell(t, IDLE, {
    // With the clock standing still all gaps between taps are 0 ms, so a slow machine cannot break
    // the run of five.
    prepare: (page) => page.clock.setFixedTime(0),
  });
  await button('我的').click();
  await button('版本 0.1.0').click({ clickCount: 5 });
  assert.deepEqual(await takeCalls(), []);
  assert.notEqual(await bannerText(), '');
  await change({ supportAllowed: true });
  await button('版本 0.1.0').click({ clickCount: 5 });
  assert.deepEqual(await takeCalls(), [['enterSupportMode']]);
});

test('signing out asks first, and is not offered during a session', async (t) => {
  const { page, button, change, takeCalls } = await openShell(t, changed(IDLE, { locked: true }));
  await button('我的').click();
  assert.equal(await button('退出登录').isDisabled(), true);
  await change({ locked: false });
  await button('退出登录').click();
  assert.deepEqual(await takeCalls(), []);
  await page.getByRole('dialog').getByText('退出登录').click();
  assert.deepEqual(await takeCalls(), [['logout']]);
  assert.equal(await page.textContent('h1'), '同传翻译');
});
