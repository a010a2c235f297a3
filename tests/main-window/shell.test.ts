// The shell in the real application, on ways that `tests/evening` does not take, such as a sign-in or a refused stop.
import assert from 'node:assert/strict';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, afterEach } from 'node:test';
import { inRepository } from '../../desktop/scripts/repository.ts';
import { until } from '../../desktop/src/base/testing/until.ts';
import { savePictures } from '../../desktop/ui/testing/page-tests.ts';
import { DEMO_ACCOUNT } from '../../stand-ins/membership/state.ts';
import { saleScript } from '../../stand-ins/speech/script.ts';
import { startTestStandIns } from '../../stand-ins/testing/test-stand-ins.ts';
import { startDesktop } from '../harness/desktop.ts';
import { launchAccepted } from '../harness/started-application.ts';
import { stepsIn } from '../harness/steps.ts';

const desktop = await startDesktop({ after });
const audio = await desktop.startAudio();
const standIns = await startTestStandIns();
after(standIns.close);
const { main, ask, page, pressDialogButton, takeProblems } = await launchAccepted(desktop, {
  standIns,
  args: ['--support'],
});
afterEach(() => assert.deepEqual(takeProblems(), []));

const button = (name: string | RegExp) => main.getByRole('button', { name, exact: true });
const press = (name: string | RegExp) => button(name).click();
/**
 * Takes the first match, because a text may stand in several places of the shell and Playwright
 * rejects a wait on more than one element.
 */
const shows = (text: string | RegExp) => main.locator('#shell-root').getByText(text).first().waitFor();
const speak = () => audio.speak(inRepository('tests/fixtures/speech/welcome.wav'));
const settingsFile = join(desktop.userData, 'settings.json');
/**
 * Gives false while the file does not exist yet, so until can go on asking instead of failing on
 * the read.
 */
const savedLanguage = () => existsSync(settingsFile) && JSON.parse(readFileSync(settingsFile, 'utf8')).targetLanguage;
const picture = (name: string) => savePictures(main, `application-${name}`);
/**
 * Each step goes on from the page, the sign-in and the sessions that the steps before it left, so
 * their order matters.
 */
const step = stepsIn(main);

/**
 * Returns once the button to end the session is shown. Two steps use it, and the transcript step
 * counts on its own session being the second.
 */
async function startPlatformSession(): Promise<void> {
  await press('开始翻译');
  await pressDialogButton('开始同传');
  await button('结束翻译').waitFor();
}

step('a new seller signs in, agrees, and reaches home in four steps', async () => {
  await shows('欢迎使用汀帆同传');
  await picture('sign-in');
  await main.getByRole('textbox', { name: '手机号' }).fill(DEMO_ACCOUNT.phone);
  await main.locator('#shell-root [type=password]').fill(DEMO_ACCOUNT.password);
  await press('登录');
  await button('同意').waitFor();
  await picture('agreements');
  await press('同意');

  await press('中文 → 德语');
  // Waits for the settings file and not for the page, so the choice is known to be on disk.
  await until(() => savedLanguage() === 'de');
  await picture('language');
  await press('继续');
  await press('开始准备');
  await shows('请对着麦克风说句话');
  // The sound page needs real input on the microphone before the seller can go on, so the
  // recording is played after the prompt has appeared.
  await speak();
  await picture('sound');
  await press('继续');
  await button('我已听到译音').waitFor();
  await picture('routing');
  await press('我已听到译音');
  await button('开始翻译').waitFor();
  await picture('home');
});

step('the harness notices an error, a rejection and a policy violation, also in another window', async () => {
  const overlay = await page('overlay');
  // Three kinds of problem on purpose: a reported error, an unhandled rejection, and a picture
  // from a data address that the page's policy blocks.
  await overlay.evaluate(() => {
    reportError(new Error('planted error'));
    void Promise.reject(new Error('planted rejection'));
    new Image().src = 'data:,planted-picture';
  });
  const noticed: string[] = [];
  // The problems arrive one by one, and taking them empties the harness's list, so they are
  // gathered over several rounds. push returns the new length, which ends the wait at three.
  // Because they have been taken, the check after the step finds nothing left.
  await until(() => noticed.push(...takeProblems()) >= 3);
  for (const expected of [/planted error/, /planted rejection/, /Content Security Policy/])
    assert.match(noticed.join(), expected);
});

step('five taps show the same language in the workbench, and the banner leads back', async () => {
  await press('我的');
  await button(/^版本 /).click({ clickCount: 5 });
  await button('退出支持模式').waitFor();
  // The language was chosen in the shell, so this shows that the workbench reads the same setting.
  assert.equal(await main.inputValue('#language-select'), 'de');
  await picture('support-mode');
  await press('退出支持模式');
  await press('汀帆同传');
});

step('a subtitle window that was closed from the task bar counts as closed', async () => {
  // Closes the window from outside the application. The shell has to notice this by itself and
  // offer to open it again.
  await desktop.screen.close('overlay');
  await button('打开').waitFor();
});

step('a stop that the service refuses at first keeps its summary, and the retry settles it', async () => {
  await startPlatformSession();
  // Keeps the real table of faults, which is put back below once the refusals should end.
  const { next, platformSessions } = standIns.membership.state;
  // The stand-in deletes a fault once it has struck. This one is back at once, until it is really deleted.
  const route = 'POST platform-sessions/:id/stop';
  const refusal = { code: 'SERVICE_UNAVAILABLE', status: 503 };
  // The refusal sits on the prototype of an empty object. Deleting the fault removes only own
  // properties, so the lookup finds the inherited one again and every retry of the stop is
  // refused.
  Object.assign(standIns.membership.state, { next: Object.create({ [route]: refusal }) });
  await press('结束翻译');
  await button('重新确认').waitFor();
  // The seller must not leave the summary while the session is still unsettled.
  assert.equal(await button('返回直播台').isDisabled(), true);
  await picture('settling');
  Object.assign(standIns.membership.state, { next });
  await press('重新确认');
  await press('返回直播台');
  // Looks at the service's side: the session is closed there, not just in the window.
  assert.equal(platformSessions.at(-1)?.active, false);
});

step('a long transcript is read page by page', async () => {
  await startPlatformSession();
  const { logPath } = await ask('getBootstrap');
  // match gives null when no line fits, so the empty array keeps the index below from failing.
  const starts = () => readFileSync(logPath, 'utf8').match(/^.*"runtime\.started".*$/gm) ?? [];
  // Index 1 is the second start in the log. The first belongs to the step with the refused stop.
  // until repeats the read because the line may not be written yet.
  const { sessionId } = JSON.parse(await until(() => starts()[1]));
  // Speaking them would take a quarter of an hour, so they enter where the session's own sentences do.
  for (const kind of ['source', 'translation'] as const) {
    // 150 entries of each kind make 300 paragraphs. The script's first 30 sentences are used five
    // times over, and the last entry lies at 149 × 6000 = 894000 ms, just under fifteen minutes.
    const entries = Array.from({ length: 150 }, (_, index) => {
      const text = saleScript().sentences[index % 30]![kind];
      return { id: `${kind}-${index}`, kind, text, final: true, atMs: index * 6000 };
    });
    await ask('appendTranslationHistory', { sessionId, entries });
  }
  await press('结束翻译');
  await press('查看翻译记录');
  await press(/150 段译文/);
  // Pages hold 128 paragraphs: 128, then 256, and the last load brings the remaining 44 to reach
  // 300.
  for (const shown of [128, 256]) {
    await shows(`已显示 ${shown} / 300 段文字。`);
    await press('加载后续记录');
  }
  await shows('本场文字已全部显示。');
  assert.equal(await main.locator('.tf-record-columns p').count(), 300);
  await picture('long-transcript');
});

step('without the shell, the tour leads over the workbench, and its card stays inside the window', async () => {
  // Runs in the new document before the page's own scripts. The state changes more than once while
  // loading, so the root may already be gone at a later call, hence the optional access.
  await main.addInitScript(() =>
    document.addEventListener('readystatechange', () => {
      document.getElementById('shell-root')?.remove();
      document.getElementById('legacy-workbench')!.hidden = false;
    }),
  );
  await main.reload();
  for (let number = 1; number <= 8; number++) {
    await main.getByText(`${number} / 8 · 新手指引`).waitFor();
    await main.getByText('可以直接操作高亮区域').waitFor();
    const margin = await main.locator('.onboarding-card').evaluate((card) => {
      const box = card.getBoundingClientRect();
      // The smallest of the four distances to the window's edges. It is negative as soon as one
      // side of the card sticks out.
      return Math.min(box.left, box.top, innerWidth - box.right, innerHeight - box.bottom);
    });
    assert.ok(margin >= 12, `At step ${number} the card is ${margin} px from the edge`);
    await picture(`tour-${number}`);
    // At this step the highlighted control is used for real. Saving moves the workspace to the
    // anchor view, and the tour goes on only after that change.
    if (number === 7) {
      await main.click('#save-button');
      await main.locator('body[data-workspace-view=anchor]').waitFor();
    }
    await main.click('#onboarding-next');
  }
  assert.equal(await main.isVisible('.onboarding-card'), false);
});
