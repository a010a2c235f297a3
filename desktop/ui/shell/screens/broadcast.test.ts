// Home, live and summary as the seller uses them.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { until } from '../../../src/base/testing/until.ts';
import { QWEN_LANGUAGES } from '../../../src/shared/providers/provider-languages.ts';
import { SHELL_TEXT } from '../../messages/shell-text.ts';
import { SMALLEST_WINDOW } from '../../testing/page-tests.ts';
import { shellLanguageChoices } from '../snapshot/languages.ts';
import { changed, IDLE, LIVE, STARTING, SUMMARY, UNREADY } from '../testing/sample-snapshots.ts';
import { changesDuring, shellTests } from '../testing/shell-tests.ts';

const openShell = shellTests(import.meta);
const refuse = () => Promise.reject(new Error('refused'));

// The two open promises let the test decide when the host has answered, so that presses and new
// snapshots can arrive while a call is still pending.
test('a broadcast: one start for two presses, a hold, a stop that a second press hurries, and a summary that settles', async (t) => {
  const started = Promise.withResolvers<void>();
  const stopped = Promise.withResolvers<void>();
  const { page, button, show, change, takeCalls, takeCallsNow, focusKey } = await openShell(t, IDLE, {
    answers: { start: () => started.promise, stop: () => stopped.promise },
  });
  await button('开始翻译').press('Enter');
  // Sent to whatever has the focus and not to a named button, as with a real second press. The
  // single start in the assertion further down shows that it was ignored.
  await page.keyboard.press('Enter');
  await show(STARTING);
  // The button changes its words from one phase to the next but keeps its focus key, so the
  // keyboard user stays on the main action.
  assert.equal(await focusKey(), 'primary-action');
  started.resolve();
  await show(LIVE);
  await button('暂停翻译').click();
  assert.deepEqual(await takeCalls(), [['start'], ['setInputHeld', true]]);

  await button('结束翻译').dblclick();
  const captions = () => page.locator('.tf-caption-translation').allTextContents();
  const lastSentences = await captions();
  // The snapshot loses its captions while the session drains. The screen must go on showing the
  // last sentences, which the seller may still be reading.
  await change({ phase: 'stopping', session: { draining: true }, captions: [] });
  assert.deepEqual(await captions(), lastSentences);
  await button('正在完成剩余翻译…，点击立即结束').press('Enter');
  // There are three presses and two stops: the double click counts once, and the Enter on the
  // changed button is the deliberate second one. It has to get through although the first stop is
  // still unanswered.
  assert.deepEqual(await takeCallsNow(), [['stop'], ['stop']]);
  stopped.resolve();

  // While the bill is being settled the seller cannot leave the summary. The button that asks
  // again sends another stop, and only the settled snapshot frees the way back.
  await show(changed(SUMMARY, { session: { settlement: 'RECONCILING' } }));
  assert.deepEqual(await page.locator('dd:visible').allTextContents(), ['约 1 小时 48 分钟', '862 句', '1 次', '2 次']);
  assert.equal(await button('返回直播台').isDisabled(), true);
  await button('重新确认').click();
  assert.deepEqual(await takeCalls(), [['stop']]);
  await show(SUMMARY);
  await button('返回直播台').click();
  // A summary that was left does not return when the same snapshot arrives again. Only a new
  // session, here the starting snapshot, makes the next summary appear.
  await show(SUMMARY);
  assert.equal(await page.textContent('h1'), '同传翻译');
  await show(STARTING);
  await show(SUMMARY);
  assert.equal(await page.textContent('h1'), '这场辛苦了');
});

test('neither the second click of a double click nor a held key cancels a start, cuts the last sentences off or ends a pause', async (t) => {
  const { page, show, takeCalls } = await openShell(t, IDLE);
  // Each row has the screen before the press, the control, the screen after it, and the one call
  // that is expected. After the first press the same spot means something else: to cancel the
  // start, to end the pause or to cut the rest short.
  const cases = [
    [IDLE, 'primary-action', STARTING, ['start']],
    [LIVE, 'input-hold', changed(LIVE, { inputHeld: true }), ['setInputHeld', true]],
    [LIVE, 'primary-action', changed(LIVE, { phase: 'stopping', session: { draining: true } }), ['stop']],
  ] as const;
  for (const [before, control, after, call] of cases) {
    await show(before);
    // Measured before the press, because the later clicks must hit where the button was and not
    // where the new screen has put it.
    const { x, y, width, height } = (await page.locator(`[data-focus-key="${control}"]`).boundingBox())!;
    const spot = [x + width / 2, y + height / 2] as const;
    await page.mouse.click(...spot);
    await show(after);
    // The second half of a double click is sent by itself, so that the new screen can arrive
    // between the two halves.
    await page.mouse.down({ clickCount: 2 });
    await page.mouse.up({ clickCount: 2 });
    // An unsteady hand misses the spot, and a finger by still more: the browser then counts single clicks.
    for (const wayPx of [12, -12]) await page.mouse.click(spot[0] + wayPx, spot[1] + 5);
    // Of the four clicks only the first may count: the second half of the double click and the two
    // that went astray add nothing.
    assert.deepEqual(await takeCalls(), [call]);

    await show(before);
    await page.locator(`[data-focus-key="${control}"]`).focus();
    await page.keyboard.down('Enter');
    await show(after);
    // A second down without an up between them is what a held key sends: the browser marks it as a
    // repeat. It reaches the new screen, where a fresh Enter would have another meaning.
    await page.keyboard.down('Enter');
    await page.keyboard.up('Enter');
    assert.deepEqual(await takeCalls(), [call]);
  }
});

test('a click on the words that ask for one does what the button does, and a click on its other words nothing', async (t) => {
  const { page, show, takeCalls } = await openShell(t, IDLE);
  await page.getByText('开始翻译').click();
  assert.deepEqual(await takeCalls(), []);
  await show(STARTING);
  await page.getByText('连接中…').click();
  // Measured while the words exist, since the next snapshot takes them away. The second half of
  // the double click then lands on the idle screen, and must not start a new session there.
  const words = (await page.getByText('点击取消').boundingBox())!;
  const spot = [words.x + words.width / 2, words.y + words.height / 2] as const;
  await page.mouse.click(...spot);
  await show(IDLE);
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
  assert.deepEqual(await takeCalls(), [['stop']]);
  const draining = changed(LIVE, { phase: 'stopping', session: { draining: true } });
  await show(draining);
  // Here both halves hit the words, with no new snapshot between them, and still only one stop
  // goes out.
  await page.getByText('点击立即结束').dblclick();
  assert.deepEqual(await takeCalls(), [['stop']]);

  // They appear so close to the button that a finger which taps it twice may stray to them.
  const { x, y } = (await page.getByText('点击立即结束').boundingBox())!;
  await show(LIVE);
  const button = (await page.getByRole('button', { name: '结束翻译' }).boundingBox())!;
  // The two taps are at the same height: one lies 5 px inside the right edge of the button, the
  // other 5 px inside the left edge of the words. They are thus 10 px further apart than those
  // edges, and still have to count as one press.
  await page.mouse.click(button.x + button.width - 5, y + 20);
  await show(draining);
  await page.mouse.click(x + 5, y + 20);
  assert.deepEqual(await takeCalls(), [['stop']]);
});

test('a second press on pause while the page stands still does not end it, and a press on what it then says does', async (t) => {
  const { button, control } = await openShell(t, LIVE);
  // The answer is given inside the page, without a way through the test process, so it can follow
  // within the same standstill.
  await control.evaluate((it) => {
    it.inPage.setInputHeld = async (inputHeld) => it.show({ ...it.snapshot, inputHeld });
  });
  const answers = await button('暂停翻译').evaluate(async (it) => {
    // An event gets its time stamp when it is made and not when it is dispatched. That lets the
    // test hand over a press later than it happened, as a busy page does.
    const press = () => new MouseEvent('click', { bubbles: true, detail: 1 });
    const answer = async () => {
      await new Promise((done) => setTimeout(done, 20));
      return it.textContent;
    };
    // Both presses are made before the wait, so both are older than any answer. The second one is
    // dispatched last, after the pause is already on screen, and must still be known as a press on
    // the old words.
    const [first, second] = [press(), press()];
    await answer();
    it.dispatchEvent(first);
    // It has heard the first press, and stands still again before it can draw its answer.
    for (const endMs = performance.now() + 5; performance.now() < endMs;) await Promise.resolve();
    // This press is made only now, so it is younger than the first. The loop before it let
    // promises continue but gave the page no chance to draw, so the seller still saw the old words
    // when pressing. It must not end the pause either.
    it.dispatchEvent(press());
    const toThird = await answer();
    it.dispatchEvent(second);
    return [toThird, await answer()];
  });
  assert.deepEqual(answers, ['继续翻译', '继续翻译']);
  // A press that is made after the new words have appeared does end the pause, so the guard does
  // not swallow deliberate presses.
  await button('继续翻译').click();
  await button('暂停翻译').waitFor();
});

test('the space bar repeats no click that changes the sale', async (t) => {
  // Never settles, so the start stays pending through all the screens of this test.
  const started = new Promise<void>(() => {});
  const { page, button, show, takeCallsNow } = await openShell(t, IDLE, { answers: { start: () => started } });
  const subtitles = page.locator('.tf-toggle', { hasText: '字幕窗' });
  await subtitles.getByText('字幕窗').click();
  // As after an earlier press by keyboard. While the start runs, the button is disabled.
  await button('开始翻译').focus();
  await button('开始翻译').click();
  // If the button had kept the focus, the space bar would cancel the start on the first of these
  // screens and end the translation on the second.
  for (const next of [STARTING, LIVE]) {
    await show(next);
    await page.keyboard.press('Space');
  }
  await subtitles.getByText('字幕窗').click();
  await page.keyboard.press('Space');
  await button('暂停翻译').click();
  await page.keyboard.press('Space');
  // Four clicks give four calls, and the four presses of the space bar between and after them give
  // none.
  assert.deepEqual(await takeCallsNow(), [['hideOverlay'], ['start'], ['hideOverlay'], ['setInputHeld', true]]);
});

test('the words beside the switch close the subtitle window also while text is selected', async (t) => {
  const { page, takeCalls } = await openShell(t, LIVE);
  // A double click selects the word under it, which leaves the selection that this test is about.
  await page.getByText('同传翻译中').dblclick();
  await page.locator('.tf-toggle').getByText('字幕窗').click();
  assert.deepEqual(await takeCalls(), [['hideOverlay']]);
});

test('a press on start that waits for a word leads to the microphone, and once it was heard, back to the button', async (t) => {
  // So low a window may leave the microphone below its edge. The check of the position further
  // down shows that the press has brought it into view.
  const size = { width: 640, height: 420 };
  // The clock is replaced before the page starts, so that the ten seconds of silence can be
  // skipped instead of waited for.
  const { page, answers, button, change, takeCalls, inspect } = await openShell(
    t,
    changed(IDLE, { checks: UNREADY.noMicrophone, microphoneLevel: 0 }),
    { size, prepare: (blank) => blank.clock.install() },
  );
  // The press finds the microphone, which builds the screen anew.
  answers.recheckDevices = () => change({ checks: UNREADY.unheard });
  await button('开始翻译').click();
  await takeCalls();
  const marked = page.locator('[data-highlighted]', { hasText: '请对着麦克风说句话' });
  const { y, height } = (await marked.boundingBox())!;
  assert.ok(y + height <= size.height);
  // Another change that builds the screen anew: the highlight has to survive it, and must not be
  // there twice.
  await change({ language: 'ja' });
  assert.equal(await marked.count(), 1);
  // A muted microphone stays silent whatever is said.
  await page.clock.fastForward(10_000);
  await page.locator('[data-highlighted]', { hasText: '没听到，请检查静音键和音量' }).waitFor();
  assert.deepEqual(await page.locator('[data-highlighted]').getByRole('button').allTextContents(), ['换麦克风']);
  // Sound now arrives, but the check still says that no speech was heard. That calls for a third
  // hint, different from the one for complete silence.
  await change({ microphoneLevel: 0.4 });
  await page.locator('[data-highlighted]', { hasText: '没听清，请大声说句话，或调高音量' }).waitFor();
  await inspect('home-faint');
  // Being heard does not start the session by itself. The hint asks for a second press, so the
  // seller decides when the audience begins to listen.
  await change({ checks: { microphone: { status: 'ready', blocking: false } } });
  await page.locator('[data-highlighted]', { hasText: '听到了，请再点“开始翻译”' }).waitFor();
  answers.start = () => change({ phase: 'starting', locked: true });
  await button('开始翻译').click();
  await takeCalls();
  assert.equal(await page.locator('[data-highlighted]').count(), 0);
  // The hint has done its work with the start. Coming back to idle must not bring it up again.
  await change({ phase: 'idle', locked: false });
  assert.equal(await page.getByText('听到了').count(), 0);
});

test('a press on start that takes another microphone asks for a second one, also when that is heard at once', async (t) => {
  const { page, answers, button, change, takeCalls } = await openShell(
    t,
    changed(IDLE, { missingMicrophone: 'array' }),
  );
  // The sample microphone is already heard, so the hint for the second press appears at once. The
  // first press must still only change the device: the calls at the end show the start after the
  // second one.
  answers.setMicrophone = () => change({ microphone: 'array', missingMicrophone: null });
  await button('开始翻译').click();
  await page.locator('[data-highlighted]', { hasText: '听到了，请再点“开始翻译”' }).waitFor();
  answers.start = () => change({ phase: 'live', locked: true });
  await button('开始翻译').click();
  assert.deepEqual(await takeCalls(), [['setMicrophone', 'array', true], ['start']]);
});

test('the start button is never ready for a press that would do nothing, also on a screen that was built anew', async (t) => {
  const undone = Promise.withResolvers<void>();
  const { button, change, focusKey, takeCalls } = await openShell(t, IDLE, {
    answers: { start: () => undone.promise },
  });
  await button('开始翻译').press('Enter');
  // The session has failed, and is still being undone.
  await change({ phase: 'starting' });
  // The phase alone would allow a new start, but the first call has not returned. A button that
  // looked ready here would swallow the press, so it is shown as busy and disabled.
  await change({ phase: 'error' });
  const start = button('开始翻译');
  assert.deepEqual([await start.isDisabled(), await start.getAttribute('aria-busy')], [true, 'true']);
  // The new language builds a new button, which has to learn that the old call is still pending.
  await change({ language: 'ja' });
  undone.resolve();
  // Waits for the button to become enabled within a second of the answer, with no further snapshot
  // to help it.
  await button('开始翻译').and(start.page().locator(':enabled')).waitFor({ timeout: 1000 });
  assert.equal(await focusKey(), 'primary-action', 'the keyboard goes on from the button');
  await start.click();
  assert.deepEqual(await takeCalls(), [['start'], ['start']]);
});

test('a picker by keyboard: search, fail, choose, Escape; the focus returns to the rebuilt opener', async (t) => {
  const { page, answers, change, takeCalls, focusKey, bannerText, inspect } = await openShell(t, IDLE, {
    answers: { setVoice: refuse },
  });
  // The height is compared before and after the search: the dialog must not shrink around the few
  // rows that are left.
  const height = async () => (await page.locator('dialog').boundingBox())!.height;
  await page.locator('[data-focus-key="voice-selector"]').press('Enter');
  await inspect('picker');
  const fullHeight = await height();
  // The leading space and the capitals are on purpose; neither may keep the search from finding
  // Ethan.
  await page.keyboard.type(' ETHAN');
  assert.equal(await height(), fullHeight);
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  assert.deepEqual(await takeCalls(), [['setVoice', 'Ethan']]);
  assert.equal(await bannerText(), SHELL_TEXT.failed);

  answers.setVoice = (voice) => change({ voice });
  // The focus is still on the chosen row after the failure, so a plain Enter tries again. This
  // time the change succeeds and the picker closes.
  await page.keyboard.press('Enter');
  await page.locator('dialog').waitFor({ state: 'detached' });
  assert.equal(await focusKey(), 'voice-selector');
  assert.equal(await page.textContent(':focus'), '声音 · Ethan · 男声 · 阳光');
  assert.equal(await bannerText(), '', 'the success takes the failure away');

  // The rebuilt opener has the focus, so one Tab leads on to the output picker beside it. Without
  // a search field its first row takes the focus, which the check of the text shows.
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  assert.match((await page.textContent(':focus'))!, /^跟随系统/, 'a short list has no search field');
  answers.setOutput = refuse;
  await page.keyboard.press('Enter');
  await takeCalls();
  assert.equal(await bannerText(), SHELL_TEXT.failed);
  await page.keyboard.press('Escape');
  await page.locator('dialog').waitFor({ state: 'detached' });
  assert.equal(await focusKey(), 'output-selector');
  assert.equal(await bannerText(), '', 'the closed dialog takes its failure along');
});

test('a language is found by the name that sellers have for it', async (t) => {
  // Only languages that can be spoken are offered, since the audience is to hear the translation.
  const languages = shellLanguageChoices(QWEN_LANGUAGES.filter(({ audioOutput }) => audioOutput));
  const { page, button, takeCalls } = await openShell(t, changed(IDLE, { languages }));
  await button('翻译方向 · 中文 → 英语').click();
  // The key holds the languages that must be found, the value the names that sellers type for
  // them; spaces separate several of either. The one name for Latin America has to find both
  // Spanish and Portuguese, in that order.
  const cases = {
    '西班牙语 葡萄牙语': '拉美',
    阿拉伯语: '沙特阿拉伯',
    泰语: '泰文 泰国 泰国话',
    日语: '日本 日本语 日文',
    印度尼西亚语: '印尼 印尼语',
    马来语: '马来西亚 马来西亚语',
    西班牙语: '西语 墨西哥',
    俄语: '俄罗斯 俄罗斯语 俄国',
    英语: '美国',
  };
  for (const [found, names] of Object.entries(cases)) {
    const rows = found.split(' ').map((language) => `中文 → ${language}`);
    for (const name of names.split(' ')) {
      await page.getByLabel('搜索选择翻译方向').fill(name);
      assert.deepEqual(await page.locator('dialog .tf-picker-row').allTextContents(), rows, name);
    }
  }
  await page.getByLabel('搜索选择翻译方向').fill('粤语');
  assert.equal(await page.locator('dialog .tf-picker-row').count(), 0);
  // Enter takes the one that is left, and never guesses.
  for (const name of ['粤语', '拉美', '泰国']) {
    await page.getByLabel('搜索选择翻译方向').fill(name);
    await page.keyboard.press('Enter');
  }
  // The three searches leave no row, two rows and one row. Enter therefore chooses only in the
  // last case, which gives the single call for Thai.
  assert.deepEqual(await takeCalls(), [['setLanguage', 'th']]);
});

test('a device that is plugged in while the outputs are listed appears among them, and the focus stays', async (t) => {
  const { page, change } = await openShell(t, changed(IDLE, { output: { ...IDLE.output, choices: [] } }));
  const rows = page.locator('dialog .tf-picker-row');
  await page.locator('[data-focus-key="output-selector"]').press('Enter');
  assert.equal(await rows.count(), 0);
  // The first device is put at the end of the longer list below. The focus must then follow the
  // device itself, and not the place in the list at which it was.
  const [first, ...others] = IDLE.output.choices;
  await change({ output: { ...IDLE.output, choices: [first!] } });
  await rows.getByRole('button').focus();
  await change({ output: { ...IDLE.output, choices: [...others, first!] } });
  assert.equal(await rows.count(), IDLE.output.choices.length);
  assert.equal(await page.textContent(':focus'), first!.label);
});

test('a switch whose change failed shows the saved value again', async (t) => {
  const { page, show, takeCalls } = await openShell(t, IDLE, { answers: { hideOverlay: refuse } });
  for (const snapshot of [IDLE, LIVE]) {
    await show(snapshot);
    // The click turns the switch off at once. As the host refuses, it must be on again afterwards,
    // before a session as well as during one.
    await page.getByRole('checkbox').click();
    assert.deepEqual(await takeCalls(), [['hideOverlay']]);
    assert.equal(await page.getByRole('checkbox').isChecked(), true);
  }
});

test('the seller is invited to speak only while that would be translated', async (t) => {
  const { page, change } = await openShell(t, changed(LIVE, { captions: [] }));
  const invitation = page.getByText(SHELL_TEXT.waitingCaption);
  assert.equal(await invitation.isVisible(), true);
  // Changes add up, so the second step ends the hold again. What hides the invitation there is the
  // lost microphone alone.
  for (const difference of [{ inputHeld: true }, { inputHeld: false, fault: 'microphoneLost' }] as const) {
    await change(difference);
    assert.equal(await invitation.isVisible(), false, JSON.stringify(difference));
  }
});

test('a screen reader tells what is new in mid-sale, and not every sentence and second of a delay', async (t) => {
  const { page, change } = await openShell(t, LIVE);
  // The handle points to the array that lives in the page. The observer goes on filling it during
  // the changes below, and its content is read only at the end.
  const told = await page.evaluateHandle(() => {
    const texts: string[] = [];
    new MutationObserver((changes) => {
      // Several changes in one region can arrive in one batch; the set makes it count as one
      // message. Regions that are switched off for screen readers are passed over.
      const regions = new Set(changes.map(({ target }) => (target as Element).closest('[role="status"]')));
      for (const region of regions)
        if (region?.textContent && region.ariaLive !== 'off') texts.push(region.textContent);
    }).observe(document.body, { subtree: true, childList: true });
    return texts;
  });
  // Short delays up to 3 seconds are not told. The rise to 7 seconds is, the next one to 8 is not,
  // and the fall to 800 ms ends it silently. The upload below behaves alike: 17 seconds are told,
  // 18 are not.
  for (const audienceQueuedMs of [3000, 2000, 800, 7000, 8000, 800]) await change({ audienceQueuedMs });
  for (const unsentMs of [17_000, 18_000, 0]) await change({ connection: { unsentMs } });
  await change({ connection: { reconnecting: true, attempt: 1 } });
  assert.deepEqual(await told.jsonValue(), [
    '观众慢 7 秒 · 说慢一点',
    SHELL_TEXT.slowUpload(17),
    '正在恢复连接（第1次），观众暂时听不到新的译音…',
  ]);
});

test('a new second touches only the clock, and comments wait for a seller who has scrolled up', async (t) => {
  const comments = (from: number) =>
    Array.from({ length: 50 }, (_, index) => ({ ...LIVE.comments[0]!, id: `c${from + index}` }));
  const { page, button, change } = await openShell(t, changed(LIVE, { comments: comments(0) }));
  // The list of changes must hold this one entry: neither the 50 comments nor anything else may be
  // drawn again each second.
  assert.deepEqual(await changesDuring(page, () => change({ session: { elapsedSeconds: 2539 } })), [
    'childList tf-live-clock',
  ]);

  const list = page.getByRole('log');
  // The distance in pixels between the visible part and the end of the list; 0 means that the
  // newest comment is in view.
  const toEnd = () => list.evaluate((it) => Math.round(it.scrollHeight - it.scrollTop - it.clientHeight));
  const topOfRead = async () => (await page.locator('[data-comment-id="c44"]').boundingBox())!.y;
  // A scroll of 39 px still counts as being at the end, so the next comment takes the list down
  // again.
  await list.evaluate((it) => it.scrollBy(0, -39));
  await change({ comments: comments(1) });
  assert.equal(await toEnd(), 0);
  // Slowly, as on a touchpad: meanwhile the screen changes several times a second.
  for (let step = 1; step <= 10; step++) {
    // Each step is smaller than the 39 px from above. A rule that looked only at the single step
    // would pull the seller back to the end with every snapshot; the ten steps together have to
    // leave the list 200 px up.
    await list.evaluate((it) => {
      it.scrollBy(0, -20);
      return new Promise(requestAnimationFrame);
    });
    await change({ session: { elapsedSeconds: 2539 + step } });
  }
  assert.equal(await toEnd(), 200);
  const before = await topOfRead();
  // At 60, the crowd has pushed the comment out of the snapshot, and then it writes more than the list can hold.
  for (const from of [4, 40, 60, ...Array.from({ length: 60 }, (_, index) => 62 + 2 * index)]) {
    await change({ comments: comments(from) });
    // The position on the screen is what counts, not the scroll offset, which may change as rows
    // come and go above. One pixel is left for rounding.
    assert.ok(Math.abs((await topOfRead()) - before) <= 1, 'the comment that is being read has moved');
  }
  await button('回到最新').click();
  await change({ session: { elapsedSeconds: 2550 } });
  // The last snapshot of the loop began at 62 + 2 × 59 = 180 and held 50 comments, so the newest
  // is c229. It was held back while the seller read, and is there after the button.
  assert.equal(await page.locator('.tf-comment').last().getAttribute('data-comment-id'), 'c229');
  assert.equal(await toEnd(), 0);
  assert.equal(await button('回到最新').count(), 0);
  // As when the window becomes lower.
  await list.evaluate((it) => it.style.setProperty('margin-bottom', '100px'));
  // The list reacts to its new size a little later, so the test asks repeatedly instead of once.
  await until(async () => (await toEnd()) === 0);

  await change({
    comments: [{ id: 'x', author: 'Lan', source: 'size?', translation: '', translationError: '额度已用完。请充值' }],
  });
  // Only the first sentence of the error is shown, without its full stop and the advice that
  // follows it. No empty line stands in for the missing translation.
  assert.deepEqual(await page.locator('.tf-comment :is(p, small)').allTextContents(), [
    'size?',
    '翻译失败：额度已用完',
  ]);
});

test('of a flood of comments each draw adds the newest two, until all are there', async (t) => {
  const flood = (from: number) =>
    Array.from({ length: 20 }, (_, index) => ({ ...LIVE.comments[0]!, id: `c${from + index}` }));
  const { page, change } = await openShell(t, changed(LIVE, { comments: flood(0) }));
  const shown = () => page.locator('.tf-comment').evaluateAll((rows) => rows.map((row) => row.dataset.commentId));
  assert.equal((await shown()).length, 20);
  // All 20 comments are exchanged at once. The old ones go immediately, while of the new ones only
  // the last two are drawn.
  await change({ comments: flood(20) });
  assert.deepEqual(await shown(), ['c38', 'c39']);
  // Nine more draws add two each: 2 + 9 × 2 = 20. The changes only move the clock, so the waiting
  // comments need no new comment to appear. They also have to end up in their proper order.
  for (let elapsedSeconds = 1; elapsedSeconds < 10; elapsedSeconds++) await change({ session: { elapsedSeconds } });
  assert.deepEqual(
    await shown(),
    flood(20).map(({ id }) => id),
  );
});

test('during a session the seller reads a prepared answer and corrects the last sentence', async (t) => {
  const entries = ['多久发货', '包不包邮', '尺码怎么选'].map((question) => ({
    question,
    answer: `${question}：下单后 48 小时内发货。`,
  }));
  const { page, button, answers, takeCalls, inspect } = await openShell(t, LIVE, {
    size: SMALLEST_WINDOW,
    answers: { listFaq: () => entries, correctCurrent: refuse },
  });
  await button('常见问答').click();
  await button('包不包邮').click();
  assert.equal(await page.textContent('.tf-faq-answer'), entries[1]!.answer);
  await inspect('faq-board');
  await button('关闭').click();

  await button(SHELL_TEXT.correction).click();
  const target = page.getByLabel(SHELL_TEXT.termTarget);
  // Blanks alone count as nothing entered: the dialog asks for the text and sends no call.
  await target.fill('  ');
  await target.press('Enter');
  assert.equal(await page.textContent('dialog [role="alert"]'), SHELL_TEXT.required);
  await target.fill(' Only 79 yuan today. ');
  await target.press('Enter');
  // The original was filled in by the dialog, and the correction is sent without the blanks around
  // it. The single correction shows that the blank attempt before it never reached the host.
  assert.deepEqual(await takeCalls(), [
    ['listFaq'],
    ['correctCurrent', '原价129元，今天只要79元。', 'Only 79 yuan today.', true],
  ]);
  assert.equal(await page.textContent('dialog [role="alert"]'), SHELL_TEXT.failed);
  await inspect('correction-failed');
  // Without its own answer the call no longer fails. Saving works from the same open dialog, so
  // the typed text was not lost with the failure.
  delete answers.correctCurrent;
  await button('保存').click();
  await page.locator('dialog').waitFor({ state: 'detached' });
});

test('a misheard word that is corrected in Chinese goes to no viewer', async (t) => {
  const { page, button, takeCalls } = await openShell(t, LIVE);
  await button(SHELL_TEXT.correction).click();
  const [source, target] = [page.getByLabel(SHELL_TEXT.termSource), page.getByLabel(SHELL_TEXT.termTarget)];
  await source.fill('急光面霜');
  // The seller has put the right Chinese word where its translation belongs. Sending it would give
  // viewers Chinese in place of English, so the dialog refuses and makes no call.
  await target.fill('极光面霜');
  await target.press('Enter');
  assert.deepEqual(await takeCalls(), []);
  assert.equal(await page.textContent('dialog [role="alert"]'), SHELL_TEXT.termInChinese('英语'));
  // A brand that is not to be translated.
  for (const text of [source, target]) await text.fill('极光');
  await target.press('Enter');
  assert.deepEqual(await takeCalls(), [['correctCurrent', '极光', '极光', true]]);
});

test('the correction offers the sentence whose translation was read, not the one that the seller says by then', async (t) => {
  const [, read, spoken] = LIVE.captions;
  const unlinked = { id: 'unlinked', source: '原话暂未关联', translation: 'Hello' };
  // Seen from the newest, the first sentence has only a placeholder for its translation, and the
  // next one has no original linked to it. The dialog has to go back past both to the one that can
  // really be corrected.
  const captions = [read!, unlinked, { ...spoken!, translation: '正在翻译…' }];
  const { page, button } = await openShell(t, { ...LIVE, captions });
  await button(SHELL_TEXT.correction).click();
  assert.equal(await page.getByLabel(SHELL_TEXT.termSource).inputValue(), read!.source);
});

test('each long prepared answer is read from its beginning, also after another one was read to its end', async (t) => {
  // 25 lines make the answer longer than its box, so that there is something to scroll.
  const entries = ['怎么退货', '怎么换货'].map((question) => ({ question, answer: '吊牌完好可以退换。\n'.repeat(25) }));
  const { page, button } = await openShell(t, LIVE, { answers: { listFaq: () => entries } });
  await button('常见问答').click();
  await button('怎么退货').click();
  const answer = page.locator('.tf-faq-answer');
  const scrolledBy = () => answer.evaluate((element) => element.scrollTop);
  await answer.evaluate((element) => element.scrollTo(0, element.scrollHeight));
  // Proves that the first answer was scrolled at all; without it the 0 at the end would mean
  // nothing.
  assert.ok((await scrolledBy()) > 0);
  await button('怎么换货').click();
  assert.equal(await scrolledBy(), 0);
});

test('an alert waits below the notice for its button, and an unreachable service can be checked again', async (t) => {
  const answer = Promise.withResolvers<void>();
  const { page, button, change, takeCalls } = await openShell(
    t,
    changed(IDLE, { checks: UNREADY.offline, notice: '请先登录账号。', alert: 'unclean-run' }),
    { answers: { recheckDevices: () => answer.promise } },
  );
  // The order is checked as well: what keeps the seller from starting comes before the news of the
  // last run.
  assert.match(await page.innerText('.tf-notice'), /^请先登录账号。\s+上一次程序没有正常结束/);
  await button('知道了').click();
  const recheck = button('重新检测');
  await recheck.click();
  assert.equal(await recheck.isDisabled(), true);
  // The new language builds the screen anew while the check is pending, and the new button must be
  // blocked like the old one.
  await change({ language: 'ja' });
  assert.equal(await recheck.isDisabled(), true, 'the service has still not answered');
  answer.resolve();
  // The click waits for the button to be enabled, so it also proves that the answer alone frees it
  // within a second.
  await recheck.click({ timeout: 1000 });
  assert.deepEqual(await takeCalls(), [['confirmAlert', 'unclean-run'], ['recheckDevices'], ['recheckDevices']]);
});
