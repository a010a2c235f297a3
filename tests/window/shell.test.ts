// A new seller's first day in the real application, by mouse: from the sign-in to a deleted transcript.
import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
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
const { main, ask, pressDialogButton, chooseFile } = await launchAccepted(desktop, { standIns, args: ['--support'] });
const pageErrors: Error[] = [];
main.on('pageerror', (error) => pageErrors.push(error));
// splice(0) returns the errors and empties the list, so an error fails the step in which it arose
// and isn't counted again in the next.
afterEach(() => assert.deepEqual(pageErrors.splice(0), []));

/**
 * For a string, exact keeps 删除 from also matching 删除本场记录, which would make the click ambiguous. A
 * regular expression isn't affected by it.
 */
const button = (name: string | RegExp) => main.getByRole('button', { name, exact: true });
const press = (name: string | RegExp) => button(name).click();
/**
 * Looks inside the shell alone, so the same words in the workbench don't count. Without first(), a
 * text that appears twice would fail as ambiguous.
 */
const shows = (text: string | RegExp) => main.locator('#shell-root').getByText(text).first().waitFor();
const speak = () => audio.speak(inRepository('tests/fixtures/speech/welcome.wav'));
const settingsFile = join(desktop.userData, 'settings.json');
/**
 * Gives false as long as the file doesn't exist, so until can go on asking instead of failing on a
 * read.
 */
const savedLanguage = () => existsSync(settingsFile) && JSON.parse(readFileSync(settingsFile, 'utf8')).targetLanguage;
const picture = (name: string) => savePictures(main, `application-${name}`);
const step = stepsIn(main);

async function startPlatformSession(): Promise<void> {
  await press('开始翻译');
  await pressDialogButton('开始同传');
  // The button to end is the sign that the session runs. Callers rely on it when they look at the
  // newest connection or speak.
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
  // The click returns before the choice is saved, so this waits for the file itself and not for
  // the page.
  await until(() => savedLanguage() === 'de');
  await picture('language');
  await press('继续');
  await press('开始准备');
  await shows('请说句话确认音量条');
  await speak();
  await picture('sound');
  await press('继续');
  await button('我已听到译音').waitFor();
  await picture('routing');
  await press('我已听到译音');
  await button('开始翻译').waitFor();
  await picture('home');
});

step('five taps show the same language in the workbench, and the banner leads back', async () => {
  await press('我的');
  await button(/^版本 /).click({ clickCount: 5 });
  await button('退出支持模式').waitFor();
  assert.equal(await main.inputValue('#language-select'), 'de');
  await picture('support-mode');
  await press('退出支持模式');
  await press('汀帆同传');
});

step('a subtitle window that was closed from the task bar counts as closed', async () => {
  // Closes the window from outside the page, so the application has to notice it without a click
  // on any button of its own.
  await desktop.screen.close('overlay');
  await button('打开').waitFor();
});

step('a term that was added in the settings reaches the provider with the next session', async () => {
  await press('设置');
  await press('专用词');
  await press('添加专用词');
  await main.getByLabel('原文词或原话').fill('青松');
  await main.getByLabel('已确认的译法').fill('Grünkiefer');
  await press('保存');
  await shows('Grünkiefer');
  await picture('terms');
  await press('汀帆同传');
  await startPlatformSession();
  // The newest connection is that of the session just started, and the terms must already be in
  // its first request.
  assert.match(JSON.stringify(standIns.qwen.connections.at(-1)?.requests[0]), /"青松":"Grünkiefer"/);
});

step('a broadcast: three captions, a hold, a dropped connection, and a summary with its numbers', async () => {
  // Speaking and waiting run side by side, since a caption may come while the sound still plays.
  // The loop waits for each caption before the next sentence, which keeps the script's order.
  for (const { translation } of saleScript().sentences.slice(0, 3)) await Promise.all([speak(), shows(translation)]);
  await picture('live');
  await press('暂停翻译');
  await main.locator('.tf-live[data-activity=held]').waitFor();
  await press('继续翻译');
  // The fault is queued before the connection is struck, so it is in place when the application
  // connects again: the first new attempt fails as well, and recovery needs another.
  standIns.qwen.faults.push({ kind: 'drop-opening' });
  standIns.qwen.connections.at(-1)!.strike({ kind: 'close', code: 1011 });
  await shows('已恢复，翻译继续');

  await press('结束翻译');
  await shows('这场辛苦了');
  await picture('summary');
  const [record] = await ask('listTranslationHistory');
  const figures = await main.locator('.tf-summary-figures dd:visible').allTextContents();
  // The first figure is skipped. The number of sentences is taken from the stored record, so the
  // summary and the history must agree.
  assert.deepEqual(figures.slice(1), [`${record!.translationCount} 句`, '1 次', '0 次']);
  await press('返回直播台');
});

step('a stop that the service refuses at first keeps its summary, and the retry settles it', async () => {
  await startPlatformSession();
  const { next, platformSessions } = standIns.membership.state;
  // The stand-in deletes a fault once it has struck. This one is back at once, until it is really deleted.
  const route = 'POST platform-sessions/:id/stop';
  const refusal = { code: 'SERVICE_UNAVAILABLE', status: 503 };
  // The refusal sits on the prototype of next. A delete removes an object's own properties only,
  // so the route still finds the refusal at every further attempt, until the object saved above is
  // put back.
  Object.assign(standIns.membership.state, { next: Object.create({ [route]: refusal }) });
  await press('结束翻译');
  await button('重试停止并刷新结算').waitFor();
  assert.equal(await button('返回直播台').isDisabled(), true);
  await picture('settling');
  Object.assign(standIns.membership.state, { next });
  await press('重试停止并刷新结算');
  await press('返回直播台');
  assert.equal(platformSessions.at(-1)?.active, false);
});

step('the transcript is read, exported and deleted', async () => {
  // Two sessions are stored by now, and the broadcast is taken from the end of the list. Nothing
  // was spoken in the other one, so the third sentence looked for below belongs to this record.
  const { id } = (await ask('listTranslationHistory')).at(-1)!;
  const files = () => readdirSync(join(desktop.userData, 'translation-history'), { recursive: true }).join();
  const { translation } = saleScript().sentences[2]!;
  assert.match(files(), new RegExp(id));
  await press('翻译记录');
  await main.locator(`[data-focus-key="record-${id}"]`).click();
  await shows(translation);
  await picture('transcript');

  const exported = join(desktop.folder, 'transcript.txt');
  await press('导出文字');
  await chooseFile(exported);
  await shows('已导出。');
  assert.ok(readFileSync(exported, 'utf8').includes(translation));
  await press('删除本场记录');
  await press('删除');
  // One of two sessions is left. Waiting for this count first makes sure the deletion is through
  // before the folder is searched for the id.
  await shows('共 1 场');
  assert.doesNotMatch(files(), new RegExp(id));
});

step('a long transcript is read page by page', async () => {
  await press('汀帆同传');
  await startPlatformSession();
  const { logPath } = await ask('getBootstrap');
  const starts = () => readFileSync(logPath, 'utf8').match(/^.*"runtime\.started".*$/gm) ?? [];
  // Index 2 is the third session of this run, after the broadcast and the one whose stop was
  // refused. Until its line is in the log the value is undefined, and until keeps asking.
  const { sessionId } = JSON.parse(await until(() => starts()[2]));
  // Speaking them would take a quarter of an hour, so they enter where the session's own sentences do.
  for (const kind of ['source', 'translation'] as const) {
    // The 30 sentences are repeated five times. Both kinds together give 300 entries, and the last
    // one lies at 149 × 6000 = 894000 ms.
    const entries = Array.from({ length: 150 }, (_, index) => {
      const text = saleScript().sentences[index % 30]![kind];
      return { id: `${kind}-${index}`, kind, text, final: true, atMs: index * 6000 };
    });
    await ask('appendTranslationHistory', { sessionId, entries });
  }
  await press('结束翻译');
  await press('查看翻译记录');
  await press(/150 段译文/);
  // Pages hold 128 entries: 128, then 256, then the remaining 44 make 300. The button is therefore
  // pressed twice.
  for (const shown of [128, 256]) {
    await shows(`已显示 ${shown} / 300 段文字。`);
    await press('加载后续记录');
  }
  await shows('本场文字已全部显示。');
  assert.equal(await main.locator('.tf-record-columns p').count(), 300);
  await picture('long-transcript');
});

step('without the shell, the tour leads over the workbench, and its card stays inside the window', async () => {
  // An init script takes effect from the next load, hence the reload below. The event fires more
  // than once per load, and the shell is already gone the second time, which is why its removal is
  // optional.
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
      // The smallest of the four distances to the window's edges. It turns negative as soon as one
      // side of the card sticks out.
      return Math.min(box.left, box.top, innerWidth - box.right, innerHeight - box.bottom);
    });
    assert.ok(margin >= 12, `At step ${number} the card is ${margin} px from the edge`);
    await picture(`tour-${number}`);
    // At this step the highlighted button is really used, and the tour goes on only after the view
    // has changed.
    if (number === 7) {
      await main.click('#save-button');
      await main.locator('body[data-workspace-view=anchor]').waitFor();
    }
    await main.click('#onboarding-next');
  }
  assert.equal(await main.isVisible('.onboarding-card'), false);
});
