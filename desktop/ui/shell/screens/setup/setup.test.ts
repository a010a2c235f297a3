// A new seller's way from sign-in to home.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import { SMALLEST_WINDOW } from '../../../testing/page-tests.ts';
import { changed, IDLE, SIGNED_OUT_SHELL, UNREADY } from '../../testing/sample-snapshots.ts';
import { changesDuring, shellTests } from '../../testing/shell-tests.ts';
import { recognizeMode } from './sign-in-modes.ts';

const openShell = shellTests(import.meta);
/**
 * A signed-in seller in the middle of the set-up. Without the virtual audio device, the sound step
 * also offers to go on with subtitles alone.
 */
const atStep = (step: number) =>
  changed(IDLE, {
    onboarding: { step, completed: false },
    checks: UNREADY.unrouted,
    virtualAudio: { installed: false },
  });
/** The last step, as a restart leaves it. */
const WITHOUT_SUBTITLES = changed(atStep(7), { subtitle: { visible: false } });

// Each row holds the typed text, the current mode and the expected one. The spaces around the
// first address are trimmed. "mei@shop" lacks a dot after the @, 12800000001 has a 2 where the
// pattern wants 3 to 9, and the last number has twelve digits, so these three leave the mode as it
// was.
for (const [text, current, recognized] of [
  [' mei@shop.cn ', 'phone', 'email'],
  ['mei@shop', 'phone', 'phone'],
  ['13800000001', 'email', 'phone'],
  ['12800000001', 'email', 'email'],
  ['138000000012', 'email', 'email'],
] as const)
  test(`"${text}" typed as ${current} is ${recognized}`, () => assert.equal(recognizeMode(text, current), recognized));

test('four steps by keyboard; the sign-in that takes its own form away still moves on', async (t) => {
  const { page, answers, button, show, change, takeCalls, focusKey } = await openShell(t, SIGNED_OUT_SHELL);
  // The answer to the login itself shows the signed-in shell, so the form is gone before signIn
  // goes on. The call of setOnboarding with 1 must follow all the same.
  answers.login = () => show(atStep(0));
  // These answers write the call back into the snapshot. Without them the calls would be recorded,
  // but the next step would never be drawn.
  answers.setOnboarding = (step, completed = false) => change({ onboarding: { step, completed } });
  answers.setLanguage = (language) => change({ language });
  await page.getByLabel('手机号', { exact: true }).fill('13800000001');
  // Tab leads from the identifier straight to the password, and the line break at the end of the
  // typed text submits the form.
  await page.keyboard.press('Tab');
  await page.keyboard.type('secret\n');
  assert.deepEqual(await takeCalls(), [
    ['login', '13800000001', 'secret'],
    ['setOnboarding', 1],
  ]);

  await button('中文 → 日语').press('Enter');
  assert.deepEqual(await takeCalls(), [['setLanguage', 'ja']]);
  // The choice changed the snapshot, yet the focus is still on the button that was pressed.
  assert.equal(await focusKey(), 'language-ja');
  await button('继续').press('Enter');
  assert.deepEqual(await takeCalls(), [['setOnboarding', 2]]);
  // This key goes to the page and not to a named button. Step 3 is asked for only if the focus has
  // moved to the next button of the sound step by itself.
  await page.keyboard.press('Enter');
  assert.deepEqual(await takeCalls(), [['setOnboarding', 3]]);
  // Nobody can hear a voice in the streaming software before the first sale, but its test tone.
  await button('检查声音接入').press('Enter');
  await button('我已听到译音').press('Enter');
  // The route is confirmed before the set-up is marked as completed, and the completed set-up
  // gives way to the home screen, whose heading is read next.
  assert.deepEqual(await takeCalls(), [['runRouteTest'], ['confirmRoute'], ['setOnboarding', 3, true]]);
  assert.equal(await page.textContent('h1'), '同传翻译');
});

// The saved step 7 is beyond the last one and is drawn as step 3. The subtitle window starts
// closed, and the line that says so has to go once showOverlay has changed the snapshot.
test('who comes back to the last step after a restart can open the subtitle window that it speaks of', async (t) => {
  const { page, answers, button, change } = await openShell(t, WITHOUT_SUBTITLES);
  answers.showOverlay = () => change({ subtitle: { visible: true } });
  await button('OBS').click();
  await button('打开字幕窗').click();
  await page.getByText('字幕窗现在关着').waitFor({ state: 'detached' });
});

test('a language that has no button of its own is named beside "更多语言"', async (t) => {
  const { page, change, inspect } = await openShell(t, atStep(1), { size: SMALLEST_WINDOW });
  const named = () => page.locator('.tf-language-more p').allTextContents();
  assert.deepEqual(await named(), []);
  // Arabic comes after the first eight languages of the sample, so no button can show it as
  // pressed, and the tag has to name it.
  await change({ language: 'ar' });
  assert.deepEqual(await named(), ['中文 → 阿拉伯语']);
  await inspect('setup-picked-language');
});

test('the identifier follows what is typed, and each mode remembers its own', async (t) => {
  const { page, button } = await openShell(t, SIGNED_OUT_SHELL);
  const identifier = page.locator('[autocomplete=username]');
  // "1380" is no whole identifier of either mode, so it stays in the phone mode and is kept there
  // when the mode is switched by hand.
  await identifier.fill('1380');
  await button('邮箱登录').click();
  // Typing without a click on the field works because the choice of a mode puts the focus into the
  // input.
  await page.keyboard.type('mei');
  await button('手机号登录').click();
  assert.equal(await identifier.inputValue(), '1380');
  await identifier.clear();
  await page.keyboard.type('mei@shop.com');
  assert.equal(await page.getByLabel('邮箱', { exact: true }).inputValue(), 'mei@shop.com');
  await identifier.clear();
  await page.keyboard.type('13800000001@qq.com');
  assert.equal(await page.getByLabel('邮箱', { exact: true }).inputValue(), '13800000001@qq.com');
});

// Each text belongs to the other mode than the chosen one, and its spaces, full-width @ or Chinese
// full stops keep it from being recognized while it is in the field. Only submit makes it plain,
// then recognizes the mode and checks the field.
for (const [mode, copied, plain] of [
  ['邮箱登录', '138 0000 0001', '13800000001'],
  ['手机号登录', 'mei＠shop.cn', 'mei@shop.cn'],
  ['手机号登录', 'mei。li@shop。cn', 'mei.li@shop.cn'],
] as const)
  test(`"${copied}" signs in, although the field is at "${mode}"`, async (t) => {
    const { page, button, takeCalls } = await openShell(t, SIGNED_OUT_SHELL);
    await button(mode).click();
    await page.locator('[autocomplete=username]').fill(copied);
    await page.getByLabel('密码').fill('secret');
    await page.keyboard.press('Enter');
    // Only the first call counts here, since a sign-in that succeeds may be followed by
    // setOnboarding.
    assert.deepEqual((await takeCalls())[0], ['login', plain, 'secret']);
  });

test('an address that an input method composes as one word stays whole', async (t) => {
  const { page } = await openShell(t, SIGNED_OUT_SHELL);
  await page.locator('[autocomplete=username]').focus();
  // The composition of an input method can't be typed with the ordinary keyboard calls, so it is
  // sent through the DevTools protocol, which Playwright offers for Chromium only.
  const keyboard = await page.context().newCDPSession(page);
  for (const text of ['mei@shop.c', 'mei@shop.co'])
    await keyboard.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
  await keyboard.send('Input.insertText', { text: 'mei@shop.com' });
  assert.equal(await page.getByLabel('邮箱', { exact: true }).inputValue(), 'mei@shop.com');
});

test('a wrong number is not sent; a refused sign-in is told, and leaves no password behind', async (t) => {
  // The login stays unanswered until the test rejects it, so the form can be looked at while the
  // sign-in is under way.
  const answer = Promise.withResolvers<void>();
  const { page, button, change, takeCalls, bannerText } = await openShell(t, SIGNED_OUT_SHELL, {
    answers: { login: () => answer.promise },
  });
  const [identifier, password] = [page.locator('[autocomplete=username]'), page.getByLabel('密码')];
  await identifier.fill('12800000001');
  await password.fill('secret');
  // A change of the snapshot that has nothing to do with the sign-in, between typing and sending.
  // The password typed before it must still arrive in the login call below.
  await change({ microphone: 'array' });
  await button('登录').click();
  assert.deepEqual(await takeCalls(), []);
  const advice = () => page.locator('form [role=alert]').allTextContents();
  // The second line is empty because the password is not checked once the identifier has failed.
  assert.deepEqual(await advice(), ['请输入 11 位手机号', '']);

  await identifier.fill('13800000001');
  // Editing the field takes its advice away at once, without another try to send.
  assert.deepEqual(await advice(), ['', '']);
  await password.press('Enter');
  // The login has not been answered yet: signIn empties the field before it waits, not after the
  // answer.
  assert.equal(await password.inputValue(), '');
  // While the call is open, the inputs, the mode buttons, the login and the links are all
  // disabled, so nothing can be sent twice.
  assert.equal(await page.locator('form :is(input, button):enabled').count(), 0);
  answer.reject(new Error('refused'));
  assert.deepEqual(await takeCalls(), [['login', '13800000001', 'secret']]);
  assert.equal(await bannerText(), SHELL_TEXT.failed);
  // After the refusal the focus is back in the password field, although the field was disabled
  // meanwhile.
  assert.equal(await page.locator('[type=password]:focus').count(), 1);
});

test('the sign-in goes on where a registration or a password reset has ended', async (t) => {
  const { page, answers, button, inspect } = await openShell(t, SIGNED_OUT_SHELL, { size: SMALLEST_WINDOW });
  const identifier = page.locator('[autocomplete=username]');
  const outcome = page.locator('form').getByRole('status');
  // The hint names an address while the form is in the phone mode, so follow has to switch the
  // mode as well as fill in the identifier, and then puts the focus on the password.
  answers.openPasswordReset = () => ({
    identifier: 'mei@shop.cn',
    text: '密码已重置，请用新密码登录。',
    tone: 'success',
  });
  await button('忘记密码').press('Enter');
  await outcome.getByText('密码已重置').waitFor();
  assert.equal(await identifier.inputValue(), 'mei@shop.cn');
  assert.equal(await page.locator('[type=password]:focus').count(), 1);
  await inspect('setup-after-reset');

  // A registration that ends without a hint changes nothing: the text of the password reset is
  // still there.
  answers.openRegistration = () => null;
  await button('注册账号').press('Enter');
  assert.equal(await outcome.innerText(), '密码已重置，请用新密码登录。');
  const text =
    '注册成功，但还没有登录。暂时无法连接会员服务，账号密码尚未验证。请点击“登录”重试；仍失败时导出问题报告联系客服。';
  // Now the identifier is a phone number, which turns the form back from the email mode.
  answers.openRegistration = () => ({ identifier: '13800000001', text, tone: 'warning' });
  await button('注册账号').press('Enter');
  await outcome.getByText('注册成功').waitFor();
  assert.equal(await identifier.inputValue(), '13800000001');
  await inspect('setup-after-registration');
});

test('a seller who cannot sign in saves the problem report from the help', async (t) => {
  const { page, answers, button, takeCalls, inspect } = await openShell(t, SIGNED_OUT_SHELL, { size: SMALLEST_WINDOW });
  const outcome = page.getByRole('dialog').getByRole('status');
  await button('帮助').click();
  // The export fails first with an error code. The dialog must tell it in words, not show the
  // code.
  answers.exportReport = () => Promise.reject(new Error('EACCES'));
  await button('导出问题报告').click();
  await takeCalls();
  assert.match((await outcome.textContent())!, /^本机文件无法写入/);
  // The same dialog is used again, and the success takes the place of the error.
  answers.exportReport = () => ({ canceled: false, filePath: 'D:\\报告.json' });
  await button('导出问题报告').click();
  await takeCalls();
  assert.match((await outcome.textContent())!, /^问题报告已导出：D:\\报告.json。/);
  await inspect('setup-help');
});

test('a microphone that was plugged in late is looked for again by the button that the text names', async (t) => {
  const withoutMicrophone = changed(atStep(2), { checks: UNREADY.noMicrophone });
  const { button, change, takeCalls, inspect } = await openShell(t, withoutMicrophone);
  await inspect('setup-no-microphone');
  await button('重新检测').click();
  // This button asks for the devices without an argument, whereas "开始准备" passes true.
  assert.deepEqual(await takeCalls(), [['recheckDevices']]);
  await change({ checks: UNREADY.unheard });
  // Once the microphone is there and only unheard, its card shows the level meter in place of the
  // button.
  assert.equal(await button('重新检测').count(), 0);
});

test('a new seller whose microphone is muted or too quiet reads why the set-up goes no further', async (t) => {
  const unheard = changed(atStep(2), { checks: UNREADY.unheard, microphoneLevel: 0, microphoneListening: false });
  // The clock is replaced before the shell loads, so that the ten seconds of waiting can be
  // skipped below.
  const { page, change, inspect } = await openShell(t, unheard, { prepare: (blank) => blank.clock.install() });
  const note = (text: string) => page.getByRole('status').filter({ hasText: text }).waitFor();
  // The microphone is closed, so speaking would be in vain, and the text asks for the button
  // first.
  await note('请点“开始准备”，再说句话');
  await change({ microphoneListening: true });
  await note('请对着麦克风说句话');
  await page.clock.fastForward(10_000);
  // Ten seconds with the level at 0 count as silence. A level of 0.4 below shows that something
  // arrives, and the advice changes from the mute key to speaking louder.
  await note('没听到，请检查静音键和音量');
  await change({ microphoneLevel: 0.4 });
  await note('没听清，请大声说句话，或调高音量');
  await inspect('setup-faint');
});

test('a new seller who speaks into another microphone than the chosen one changes it on the spot', async (t) => {
  const unheard = changed(atStep(2), { checks: UNREADY.unheard, microphone: 'array', microphoneLevel: 0 });
  const { page, answers, button, change, takeCalls, inspect } = await openShell(t, unheard, {
    size: SMALLEST_WINDOW,
    prepare: (blank) => blank.clock.install(),
  });
  const offered = () => button('换麦克风').count();
  // The change is not offered at once, only after the request to speak has stood for ten seconds
  // in vain.
  assert.equal(await offered(), 0);
  await page.clock.fastForward(10_000);
  await inspect('setup-unheard');
  answers.setMicrophone = (microphone) => change({ microphone });
  await button('换麦克风').click();
  await page.getByRole('dialog').getByText('USB Audio Device').click();
  assert.deepEqual(await takeCalls(), [['setMicrophone', 'usb']]);
  // With another microphone the wait starts anew, so the offer is withdrawn.
  assert.equal(await offered(), 0);

  // Only the chosen microphone is left. After another ten seconds the advice comes again, but
  // without the offer, as there is nothing to change to.
  await change({ microphones: unheard.microphones.filter(({ id }) => id === 'usb') });
  await page.clock.fastForward(10_000);
  await page.getByText('没听到，请检查静音键和音量').waitFor();
  assert.equal(await offered(), 0);
});

test('while a device keeps the preparation waiting, its button stays busy on a screen that was built anew', async (t) => {
  const answer = Promise.withResolvers<void>();
  const { button, change } = await openShell(t, atStep(2), { answers: { recheckDevices: () => answer.promise } });
  await button('开始准备').click();
  // The changed checks draw the step anew while the call is still open. The new button knows of it
  // only through isRunning('prepare').
  await change({ checks: UNREADY.unheard });
  assert.equal(await button('开始准备').isDisabled(), true);
  answer.resolve();
  // The click waits until the button is enabled, so it passes only if the button is freed within a
  // second of the answer.
  await button('开始准备').click({ timeout: 1000 });
});

test('preparing goes on after a failed call, but not for another account', async (t) => {
  const { answers, button, change, takeCalls, bannerText } = await openShell(t, atStep(2));
  answers.recheckDevices = () => Promise.reject(new Error('refused'));
  await button('开始准备').click();
  // The first call is refused, and the other two are made all the same.
  assert.deepEqual(await takeCalls(), [['recheckDevices', true], ['enableVoiceOutput'], ['showOverlay']]);
  assert.equal(await bannerText(), SHELL_TEXT.failed);

  // The account changes while the first call runs. The two calls left belong to the former seller
  // and must not be made.
  answers.recheckDevices = () => change({ account: { id: 'seller-2' } });
  await button('开始准备').click();
  assert.deepEqual(await takeCalls(), [['recheckDevices', true]]);

  // The service is out of reach, which blocks the way on. With the virtual audio device installed,
  // the way around it by subtitles is not offered either.
  await change({ checks: UNREADY.offline, virtualAudio: { installed: true } });
  assert.equal(await button('继续').isDisabled(), true);
  assert.equal(await button('先用字幕').count(), 0);
});

test('who goes on with subtitles alone while the microphone is still being prepared gets no voice', async (t) => {
  const { answers, button, change, takeCalls } = await openShell(t, atStep(2));
  const opened = Promise.withResolvers<void>();
  // The microphone is held back until the choice of subtitles is in the snapshot, so prepareSound
  // reads the new state when it comes to the voice output.
  answers.recheckDevices = () => opened.promise;
  answers.continueWithSubtitles = () =>
    change({ outputMode: 'subtitles', onboarding: { step: 3, completed: true } }).then(opened.resolve);
  await button('开始准备').click();
  await button('先用字幕').click();
  // enableVoiceOutput is missing on purpose: the set-up is completed with subtitles alone, and a
  // late voice would undo that choice. The subtitle window is still opened.
  assert.deepEqual(await takeCalls(), [['recheckDevices', true], ['continueWithSubtitles'], ['showOverlay']]);
});

for (const [suffix, size] of [
  ['', undefined],
  ['-small', SMALLEST_WINDOW],
] as const)
  test(`every step fits and passes axe-core${suffix}`, async (t) => {
    const { page, show, inspect } = await openShell(t, SIGNED_OUT_SHELL, { size });
    // In the small window the sound step is drawn with other checks, so that it also has to fit
    // with a closed subtitle window and the service out of reach.
    const sound = size ? changed(atStep(2), { checks: { ...UNREADY.overlayClosed, ...UNREADY.offline } }) : atStep(2);
    for (const [step, snapshot] of [SIGNED_OUT_SHELL, atStep(1), sound, WITHOUT_SUBTITLES].entries()) {
      await show(snapshot);
      // Showing the same snapshot a second time must not touch the page.
      assert.deepEqual(await changesDuring(page, () => show(snapshot)), []);
      // The discs count from 1, so step 0 shows "1". The last snapshot holds a saved step 7 and
      // has to show "4".
      assert.equal(await page.locator('[aria-current=step] span').textContent(), String(step + 1));
      await inspect(`setup-${step}${suffix}`);
      // The last button of the page stands for the lower end of the step: its bottom edge, y plus
      // height, must lie inside the window.
      const { y, height } = (await page.locator('main button').last().boundingBox())!;
      assert.ok(y + height <= page.viewportSize()!.height, `the last button of step ${step} is out of view`);
    }
  });

test('in the first window on full HD, nobody has to scroll for the way past the last step', async (t) => {
  const { page, button } = await openShell(
    t,
    changed(atStep(3), { output: { label: '扬声器 (Realtek(R) Audio)', playsOnSystemDefault: true } }),
    { size: { width: 1264, height: 801 }, display: { width: 1920, height: 1080 } },
  );
  // The bottom edge of the skip button is measured against the window height of 801.
  const { y, height } = (await button(SHELL_TEXT.localSkip).boundingBox())!;
  assert.ok(y + height < 801, `${y + height}`);
  // A difference of 0 means that the content is no taller than its visible area, so there is
  // nothing to scroll.
  assert.equal(await page.locator('main').evaluate((main) => main.scrollHeight - main.clientHeight), 0);
});
