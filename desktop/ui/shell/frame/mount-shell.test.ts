/*
 * Runs the shell in a real page and checks what its frame keeps, drops or delays when a new
 * snapshot, an action or another account arrives. `openFrame` mounts the same probe for several
 * screens, so that the tests depend on the frame and not on a screen's content; two tests call
 * `openShell` directly instead. A test pushes snapshots with `change` or `show`, then reads the
 * page or the calls that reached the control.
 */
import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import { until } from '../../../src/base/testing/until.ts';
import type * as controls from '../../dom/controls.ts';
import type * as dialog from '../../dom/dialog.ts';
import type * as focusKeys from '../../dom/focus-key.ts';
import { LIVE_NOTICES } from '../../messages/live-notices.ts';
import { SHELL_TEXT } from '../../messages/shell-text.ts';
import { changed, IDLE, LIVE, SIGNED_OUT_SHELL } from '../testing/sample-snapshots.ts';
import { shellTests, type ControlAnswers } from '../testing/shell-tests.ts';
import type { ShellViewContext } from './screen.ts';

const openShell = shellTests<typeof controls & typeof dialog & typeof focusKeys>(import.meta, {
  modules: ['../../dom/controls.ts', '../../dom/dialog.ts', '../../dom/focus-key.ts'],
});

/** Every screen is the same tall probe. */
async function openFrame(t: TestContext, answers: ControlAnswers = {}) {
  const shell = await openShell(t, IDLE, { answers });
  // This function runs in the page, so it can use its arguments but no value from this module. The
  // types vanish before that.
  await shell.ui.evaluate(({ shellButton, shellInput, openDialog, withFocusKey }, control) => {
    const probe = ({ facade, run, go }: ShellViewContext) => {
      const element = document.createElement('div');
      // Taller than the window, so that the main region can be scrolled to 500.
      element.style.height = '3000px';
      // The focus keys matter: the frame finds an element of a new screen by its key, and the help
      // button and the routing section aim at two of these.
      element.append(
        withFocusKey(shellInput('文字'), 'text'),
        withFocusKey(shellInput('口令', '', 'password'), 'password'),
        withFocusKey(
          shellButton('接入', () => go('settings', 'routing')),
          'settings-routing',
        ),
        withFocusKey(
          shellButton('对话', () => openDialog('对话', document.createElement('p'))),
          'account-help',
        ),
        shellButton('检测', () => void run('devices', () => facade.recheckDevices())),
      );
      return { element };
    };
    // History and summary get no probe, so tests with this frame must not go there.
    control.mount({ home: probe, settings: probe, account: probe, setup: probe, live: probe });
  }, shell.control);
  return shell;
}

test('a rebuild keeps the focus, the typed text and the scroll offset, but no password', async (t) => {
  const { page, change, focusKey } = await openFrame(t);
  await page.getByPlaceholder('文字').fill('保温杯');
  await page.locator('main').evaluate((main) => main.scrollTo(0, 500));
  // The handle stays with the old input. Without the check that it has left the page, the test
  // would also pass if nothing had been rebuilt.
  const old = await page.getByPlaceholder('文字').elementHandle();
  await change({ language: 'ja' });
  assert.equal(await old!.evaluate((input) => input.isConnected), false);
  assert.equal(await focusKey(), 'text');
  assert.equal(await page.getByPlaceholder('文字').inputValue(), '保温杯');
  assert.equal(await page.locator('main').evaluate((main) => main.scrollTop), 500);

  await page.getByPlaceholder('口令').fill('secret');
  await change({ language: 'ko' });
  // The focus goes over to the new password field, but `MainRegion` carries no text over from a
  // password field.
  assert.equal(await focusKey(), 'password');
  assert.equal(await page.getByPlaceholder('口令').inputValue(), '');
});

test('a rebuild waits for the end of a press, which would not become a click, but for no press without an end', async (t) => {
  const { page, button, change, takeCalls } = await openFrame(t);
  const pressed = await button('检测').elementHandle();
  // `mouse.down` presses wherever the pointer is, so it has to be moved there first.
  await button('检测').hover();
  await page.mouse.down();
  // Arrives in the middle of the press. Replacing the button now would lose the click that the
  // next line completes.
  await change({ language: 'ja' });
  await page.mouse.up();
  assert.deepEqual(await takeCalls(), [['recheckDevices']]);
  // The rebuild was only put off, and follows after the click.
  await until(() => pressed!.evaluate((it) => !it.isConnected));

  const next = await button('检测').elementHandle();
  // No `mouse.up` follows. `MainRegion` gives such a press up after 1000 ms, so the wait has to
  // outlast that.
  await page.mouse.down();
  await change({ language: 'ko' });
  await until(() => next!.evaluate((it) => !it.isConnected));
});

test('a button that is being pressed keeps its meaning when an earlier action ends', async (t) => {
  // Keeps the first action running until the test resolves it, which happens in the middle of the
  // second press.
  const opening = Promise.withResolvers<void>();
  const { page, button, change, takeCallsNow, takeCalls } = await openShell(
    t,
    changed(IDLE, { outputMode: 'subtitles', subtitle: { visible: false } }),
    { answers: { showOverlay: () => opening.promise } },
  );
  await button(SHELL_TEXT.openSubtitle).click();
  // The pointer still rests on the button from the click before.
  await page.mouse.down();
  // With the subtitles visible, the button to enable the voice is due in the rebuilt screen. The
  // press began before that and must still mean `showOverlay`.
  await change({ subtitle: { visible: true } });
  opening.resolve();
  await takeCalls();
  await page.mouse.up();
  assert.deepEqual(await takeCallsNow(), [['showOverlay']]);
  // After the release the put-off rebuild brings the new button.
  await button(SHELL_TEXT.enableVoice).waitFor();
});

test('the next page begins at its top, however far the last one was scrolled', async (t) => {
  const { page, button, change } = await openFrame(t);
  const main = page.locator('main');
  // Scrolls to 500 before each move, so that a result of 0 comes from the move and not from where
  // the page already was.
  const offsetAfter = async (move: () => Promise<unknown>) => {
    await main.evaluate((element) => element.scrollTo(0, 500));
    await move();
    return main.evaluate((element) => element.scrollTop);
  };
  // Another setup step counts as another page even though the route is the same, unlike the change
  // of language in the first test, which kept 500.
  assert.equal(await offsetAfter(() => change({ onboarding: { step: 2 } })), 0);
  assert.equal(await offsetAfter(() => button('设置').click()), 0);
  assert.equal(await offsetAfter(() => change({ account: { id: 'next' } })), 0);
});

test('the skip link, the help button and the routing section move the focus, and never the address', async (t) => {
  const { page, button, focusKey } = await openFrame(t);
  // The first Tab stop is the skip link. Followed as an ordinary fragment link, it would leave its
  // target in the address.
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  assert.equal(await page.locator(':focus').getAttribute('id'), 'tf-main');
  assert.equal(new URL(page.url()).hash, '');
  await button('帮助').click();
  assert.equal(await focusKey(), 'account-help');
  // Opens settings with a section, and the focus lands on that section's key in the new screen.
  await button('接入').click();
  assert.equal(await focusKey(), 'settings-routing');
  assert.equal(await button('设置').getAttribute('aria-pressed'), 'true');
});

test('an action runs once at a time; its failure covers the notice until the next action', async (t) => {
  // Stays pending through the double click, so the second click meets an action that still runs
  // and causes no call.
  const answer = Promise.withResolvers<void>();
  const { button, answers, change, takeCalls, bannerText } = await openFrame(t, {
    recheckDevices: () => answer.promise,
  });
  await change({ notice: '翻译记录未保存' });
  await button('检测').dblclick();
  answer.reject(new Error('ENOENT'));
  assert.deepEqual(await takeCalls(), [['recheckDevices']]);
  // The seller reads the general text, not the raw error code.
  assert.equal(await bannerText(), SHELL_TEXT.failed);
  // Without its own answer the next call succeeds. Starting it clears the failure, and the notice
  // that was there all along shows again.
  delete answers.recheckDevices;
  await button('检测').click();
  assert.equal(await bannerText(), '翻译记录未保存');
});

test('during a session a new warning takes the place of an old failure', async (t) => {
  const { button, show, change, takeCalls, bannerText } = await openFrame(t);
  await show(LIVE);
  await button('检测').click();
  await takeCalls();
  // Repeats the text of the failure on display, so it is not other news.
  await change({ notice: '请先停止本场，再修改设置。' });
  // One help button belongs to the header; the second shows that the failure's banner is still
  // there.
  assert.equal(await button('帮助').count(), 2, 'the failure itself, arriving as a notice, keeps its banner');
  await change({ notice: '声音输出设备不见了' });
  assert.equal(await bannerText(), '声音输出设备不见了');
});

test('a failure stands above a warning that still holds, until there is other news', async (t) => {
  const { page, button, show, change, takeCalls } = await openFrame(t, {
    recheckDevices: () => Promise.reject(new Error('x')),
  });
  const banners = () => page.locator('.tf-notice p').allTextContents();
  const standingWarning = LIVE_NOTICES.membershipOffline.running;
  await show(changed(LIVE, { standingWarning, notice: '收音环境较差' }));
  // The ordinary notice is held back while a standing warning is shown.
  assert.deepEqual(await banners(), [standingWarning]);
  await button('检测').click();
  await takeCalls();
  // The text is the facade's refusal during a session, not the error that the answer above would
  // give.
  const failure = '请先停止本场，再修改设置。';
  assert.deepEqual(await banners(), [failure, standingWarning]);
  // A new notice alone does not push the failure out while the warning stands. Once the warning
  // ends, both go and the latest notice appears.
  await change({ notice: '译音落后约 9 秒' });
  assert.deepEqual(await banners(), [failure, standingWarning]);
  await change({ standingWarning: '' });
  assert.deepEqual(await banners(), ['译音落后约 9 秒']);
});

test('another account closes the dialogs, returns home and hears nothing of a late failure', async (t) => {
  const answer = Promise.withResolvers<void>();
  const { page, button, show, takeCalls, bannerText } = await openFrame(t, { recheckDevices: () => answer.promise });
  await button('设置').click();
  // Left running on purpose across the change of account: its rejection comes only after the new
  // account is shown, and must not reach that seller's banner.
  await button('检测').click();
  await button('对话').click();
  await show(changed(IDLE, { account: { id: 'seller-2' } }));
  answer.reject(new Error('late'));
  await takeCalls();
  assert.equal(await bannerText(), '');
  assert.equal(await page.locator('dialog').count(), 0);
  assert.equal(await button('设置').getAttribute('aria-pressed'), 'false');
  await show(SIGNED_OUT_SHELL);
  assert.equal(await button('翻译记录').count(), 0);
  assert.equal(await button('充值').count(), 0);
  assert.equal(await page.getAttribute('body', 'data-payment-features'), 'hidden');
});

test('the chosen look is kept for the next window, and applies even when it cannot be saved', async (t) => {
  const { page, control } = await openShell(t, IDLE);
  const theme = () => page.getAttribute('html', 'data-tf-theme');
  // Mounts again in the same page. `home` notes the preference it finds, then chooses another. The
  // values can be returned at once only because `mount` builds the home screen before it returns.
  const mountAndChoose = (preference: string) =>
    control.evaluate((it, value) => {
      let before = '';
      let error: string | null = null;
      const home = (context: ShellViewContext) => {
        before = context.theme.getState().preference;
        context.theme.setPreference(value);
        error = context.theme.getState().storageError;
        return { element: document.createElement('div') };
      };
      it.mount({ home });
      return { before, error };
    }, preference);
  await page.emulateMedia({ colorScheme: 'dark' });
  // Nothing has been chosen yet, so the look follows the system. Waiting for dark first makes the
  // later light prove that a choice outweighs it.
  await page.locator('html[data-tf-theme="dark"]').waitFor();
  assert.deepEqual(await mountAndChoose('light'), { before: 'system', error: null });
  assert.equal(await theme(), 'light');
  // From here on each write to the storage throws, while reads still work. The next mount
  // therefore finds the saved 'light', reports the failed save and still turns dark.
  await page.evaluate(() => {
    Storage.prototype.setItem = () => {
      throw new Error('full');
    };
  });
  assert.deepEqual(await mountAndChoose('dark'), { before: 'light', error: 'save' });
  assert.equal(await theme(), 'dark');
});
