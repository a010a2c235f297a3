/*
 * Drives the whole window in a page, from its start-up to the end of a session. The tests press
 * the workbench's controls, push events as the host would, and replace or hold single answers of
 * the host to fix the order in which things happen. Where a test needs the real answer it asks the
 * host behind those replacements. Waiting for a selector is how most steps are kept in order, so
 * an assertion that reads at once usually follows such a wait.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { PRIVACY_VERSION } from '../../src/shared/host/agreements.ts';
import { signedIn, SIGNED_OUT } from '../state/testing/sample-membership.ts';
import { windowTests } from './testing/window-tests.ts';

const openWindow = windowTests(import.meta);

test('a start-up that fails replaces the loading line, and keeps the cause from the seller', async (t) => {
  const { page, has } = await openWindow(t, {}, { getBootstrap: () => Promise.reject(new Error('vault is damaged')) });
  await has('#shell-root [role=alert]', '暂时无法准备汀帆同传');
  assert.equal(await page.textContent('#header-runtime.error'), '初始化失败');
  // The text of the body includes hidden elements, so the cause may not be anywhere in the page,
  // not even out of view.
  assert.doesNotMatch((await page.textContent('body'))!, /vault|正在准备汀帆同传/);
});

test('a device list that never comes does not keep the shell away', async (t) => {
  // Replaces the device list with a promise that never settles. It is passed as a preparation of
  // the page, so that the start-up already meets it.
  const preparePage = (page: Page) =>
    page.evaluate(() => void (navigator.mediaDevices.enumerateDevices = () => new Promise(() => {})));
  const { page } = await openWindow(t, {}, {}, { preparePage });
  assert.equal(await page.isVisible('.tf-setup'), true);
});

test('on a lower display the page makes room for the subtitles, although its own size stays', async (t) => {
  const { page } = await openWindow(t);
  const railWidth = () =>
    page.evaluate(() => getComputedStyle(document.querySelector('.tf-setup')!).getPropertyValue('--rail-width'));
  const devtools = await page.context().newCDPSession(page);
  // The viewport keeps its size while the screen around it changes, so a different rail can only
  // come from the height of the display.
  const ownSize = { ...page.viewportSize()!, deviceScaleFactor: 1, mobile: false };
  const widths = [await railWidth()];
  for (const screenHeight of [900, 1080]) {
    await devtools.send('Emulation.setDeviceMetricsOverride', { ...ownSize, screenWidth: 1600, screenHeight });
    // Only a real display raises it.
    await page.evaluate(() => (screen as Screen & EventTarget).dispatchEvent(new Event('change')));
    widths.push(await railWidth());
  }
  // The first width is read before any override, the second at a height of 900 and the third at
  // 1080. The last one shows that the page also takes the room back.
  assert.deepEqual(widths, ['400px', '300px', '400px']);
});

test('each failed preflight names its area, and the action leads there', async (t) => {
  // With an own key as the source and no key stored, the check fails at the service.
  const { page, has, press } = await openWindow(t, { apiSource: 'byok' });
  await press('preflight-button');
  await has('#readiness-local-state.failed');
  await press('readiness-action');
  await has('body[data-workspace-view=setup][data-settings-section=service]');

  // The key is still missing, but now there is no device either, and the audio is the area that
  // must be named.
  await page.evaluate(() => void (navigator.mediaDevices.enumerateDevices = async () => []));
  await press('preflight-button');
  await has('#readiness-audio-state.failed');
  await press('readiness-action');
  await has('body[data-settings-section=audio]');
});

test('a window that opened without a network reads the platform’s catalog once the service answers', async (t) => {
  // Only the catalog fails. The membership still answers, so the member is signed in while the
  // platform's offer is unknown.
  const offline = { getHostedCatalog: () => Promise.reject(new Error('offline')) };
  const { host, real, has, changeAccount } = await openWindow(t, { apiSource: 'platform' }, offline);
  const state = await real.ask('getMembershipStatus');
  const announce = (serverReachable: boolean) => changeAccount({ ...state, serverReachable });
  await has('#hosted-status.error');
  await announce(false);
  await has('#readiness-title', '会员服务连接中断');
  // The catalog must answer again before the service is announced as reachable, since that
  // announcement is what triggers the new read.
  host.answer({ getHostedCatalog: () => real.ask('getHostedCatalog') });
  await announce(true);
  await has('#readiness-title', '必要配置已保存');
});

test('no key or password that one member has typed is there for the next', async (t) => {
  const { page, changeAccount } = await openWindow(t);
  // A member cannot see the form of the sign-in.
  const secrets = page.locator('input[type=password]:not(#member-password)');
  const typed = () =>
    secrets.evaluateAll((fields: HTMLInputElement[]) => fields.filter(({ value }) => value).map(({ id }) => id));
  await secrets.evaluateAll((fields: HTMLInputElement[]) => fields.forEach((field) => (field.value = 'typed')));
  // Proves that the fields were found and filled. Without it, a selector that matches nothing
  // would let the last assertion pass.
  assert.notDeepEqual(await typed(), []);
  await changeAccount(signedIn('another'));
  assert.deepEqual(await typed(), []);
});

test('another source takes the verdict of the former one off the card', async (t) => {
  const { page, has, press } = await openWindow(t);
  await press('preflight-button');
  await has('#readiness-summary.ready');
  // `force` skips Playwright's checks of whether the control can be used, so the select need not
  // be in view.
  await page.selectOption('#api-source-select', 'byok', { force: true });
  await has('#readiness-summary.needs-setup');
});

test('a microphone that is gone at the preflight is waited for, and no start takes another one unsaid', async (t) => {
  const { page, real, parts, has, press } = await openWindow(t);
  // The list of devices is read without holding up the start, so its options have to be waited
  // for.
  await has('#microphone-select option[value=default]');
  const preflight = () => parts.evaluate(({ workbench }) => workbench.runLivePreflight().then((it) => it.microphoneId));
  const options = page.locator('#microphone-select option');
  const listed = await options.evaluateAll((all: HTMLOptionElement[]) => all.map(({ value }) => value));
  // Takes the last entry, to have a choice that differs from the default one at the head of the
  // list.
  const chosen = listed.at(-1)!;
  // Hides the given microphones from the next `reads` lists, then shows them again; without a
  // count they stay away. Each call wraps the browser's own method anew, so it replaces the former
  // loss and does not add to it, and an empty list brings everything back.
  const lose = (ids: readonly string[], reads = Infinity) =>
    page.evaluate(
      ([lost, count]) => {
        let left = count;
        const media = navigator.mediaDevices;
        const enumerate = MediaDevices.prototype.enumerateDevices.bind(media);
        media.enumerateDevices = async () => {
          const devices = await enumerate();
          return left-- > 0
            ? devices.filter(({ kind, deviceId }) => kind !== 'audioinput' || !lost.includes(deviceId))
            : devices;
        };
      },
      [ids, reads] as const,
    );
  await page.selectOption('#microphone-select', chosen, { force: true });
  // Missing in two reads and back in the third: the preflight must wait that long and keep the
  // choice.
  await lose([chosen], 2);
  assert.equal(await preflight(), chosen);
  // Leaves the default entry alone, which names no physical microphone, so the preflight must
  // refuse.
  await lose(listed.filter((id) => id !== 'default'));
  await assert.rejects(preflight(), /没找到实体麦克风/);
  await lose([chosen]);
  await press('preflight-button');
  await has('#runtime-message.error', '上次选的麦克风没有接好');
  // The refusal must not touch the stored choice, or the same microphone would not be found again
  // once it is plugged in.
  assert.equal(await parts.evaluate(({ state }) => state.settings.loaded.microphoneId), chosen);
  const changeDevices = () => page.evaluate(() => navigator.mediaDevices.dispatchEvent(new Event('devicechange')));
  // Plugged in again, as the refusal asks.
  await lose([]);
  await changeDevices();
  // The text stays but is no longer an error, as the microphone it asks for is back.
  await has('#runtime-message.normal', '上次选的麦克风没有接好');
  // With the others gone as well, nothing is mended.
  await lose([chosen]);
  await changeDevices();
  await has(`#microphone-select:not(:has([value="${chosen}"]))`);
  // Raises the error again, because the return of the microphone had settled it.
  await parts.evaluate(({ messages }) => messages.showFailure(new Error('上次选的麦克风没有接好')));
  await lose(listed);
  await changeDevices();
  // Matches once the select has no two options side by side, which shows that the empty device
  // list has arrived. Only then does it mean something that the error still stands.
  await has('#microphone-select:not(:has(option + option))');
  await has('#runtime-message.error');
  // Or another one is taken.
  await lose([chosen]);
  await press('device-button');
  await has('#runtime-message', '麦克风已改用“系统默认麦克风”');
  // The system's default is stored as an empty id, not as the id `default`.
  assert.equal((await real.ask('getBootstrap')).settings.microphoneId, '');
  // For the home screen's next start.
  assert.equal(await parts.evaluate(({ state }) => state.settings.missingMicrophoneId), chosen);
  assert.equal(await preflight(), '');
});

test('a second preflight is refused, and a membership reply for the former account is dropped', async (t) => {
  const { host, real, parts, has, press } = await openWindow(t);
  const member = await real.ask('getMembershipStatus');
  const refresh = host.hold('refreshMembership');
  // Leaves the refresh as the one answer that could bring the former member back.
  host.answer({ getMembershipStatus: () => new Promise(() => {}) });
  await press('preflight-button');
  // The second preflight is tried only after the first has reached the host, otherwise it could
  // itself become the first.
  await host.untilCalled('refreshMembership');
  await assert.rejects(
    parts.evaluate(({ workbench }) => workbench.runLivePreflight()),
    /开播检查正在进行/,
  );
  await host.push('onMembershipEvent', { kind: 'logged-out', state: SIGNED_OUT, at: '', detail: {} });
  // The reply arrives after the sign-out and still names the former member. It must end the check
  // without signing anyone in.
  refresh.resolve(member);
  await has('#start-boundary', '开播前检查未通过');
  assert.equal(await parts.evaluate(({ state }) => state.account.signedInAccountId), null);
});

test('neither a check nor a start waits for the chat, and a language changes nothing for one that is ready', async (t) => {
  const { page, host, real, has, press } = await openWindow(t);
  // The chat needs a consent of its own, so it is granted before the chat is switched on.
  await real.ask('setSeparateConsent', {
    consent_type: 'vodivezi_channel',
    granted: true,
    text_version: PRIVACY_VERSION,
  });
  const { settings, publicChatStatus } = await real.ask('getBootstrap');
  const publicChat = { ...settings.publicChat, enabled: true, channel: 'shop.one' };
  await host.push('onSettingsChanged', { ...settings, publicChat });
  const status = { ...publicChatStatus, enabled: true };
  await host.push('onPublicChatEvent', { kind: 'status', at: '', detail: {}, status });
  // A change of language with the chat switched on must leave the window ready to start.
  await page.selectOption('#language-select', 'ja', { force: true });
  await has('#readiness-summary.configured', '可以开始');

  // The probe stays open through the check and the start, so a step that waited for it would never
  // get past the next waits.
  const probe = host.hold('probePublicChat');
  await press('preflight-button');
  await host.untilCalled('probePublicChat');
  await has('#readiness-summary.ready', '不影响开始翻译');
  await press('start-button');
  await has('#header-runtime.running');
  probe.reject(new Error('公屏预检已取消或会员账号已变化，请重新检查'));
  await press('stop-button');
  // The start did not probe the chat a second time, and the late rejection did not cause another
  // try.
  assert.equal(host.calls('probePublicChat').length, 1);
});

test('start, cancel, start, pause and two stops: the controls follow, and a check works afterwards', async (t) => {
  const { page, host, real, parts, has, press } = await openWindow(t);
  // Holds the first start in its check, which gives the test time to cancel it.
  const refresh = host.hold('refreshMembership');
  await press('start-button');
  await has('#stop-button', '取消');
  assert.equal(await page.isDisabled('#output-select'), true);
  await press('stop-button');
  // The answer for the cancelled start comes only now, and the next start must run all the same.
  refresh.resolve(await real.ask('getMembershipStatus'));
  await press('start-button');
  await has('#header-runtime.running');
  assert.equal(await page.isDisabled('#microphone-select'), true);
  assert.equal(await page.locator('[name=output-mode]:enabled').count(), 0);
  assert.equal(await page.isDisabled('#preflight-button'), true);
  // A double click.
  for (const detail of [1, 2]) await page.dispatchEvent('#pause-translation-button', 'click', { detail });
  // The second click of the pair must not undo the pause that the first one made.
  await has('#pause-translation-button[aria-pressed=true]', '继续翻译');

  // Returns a handle to a promise that lives in the page. The stop stays unfinished until the test
  // resolves it. The three records are two sentences, because the last one revises `a`.
  const drain = await parts.evaluateHandle(({ workbench, script }) => {
    workbench.recordTranslationHistory('a', '你好', 'Hi');
    workbench.recordTranslationHistory('b', '', 'Bye');
    workbench.recordTranslationHistory('a', '', 'Hello');
    const held = Promise.withResolvers<void>();
    script.drained = held.promise;
    return held;
  });
  await press('stop-button');
  await page.getByRole('button', { name: '确定' }).click();
  // A second request while the first is still draining. It must join that stop and not begin one
  // of its own.
  await parts.evaluate(({ workbench }) => void workbench.requestStop('window_closed'));
  assert.equal((await host.untilCalled('recordEvent'))[0], 'runtime.renderer_stop_joined');
  await drain.evaluate(({ resolve }) => resolve());
  await has('body[data-workspace-view=ended] #session-end-counts', '翻译 2 句');
  // One entry belongs to the cancelled start and one to the stop; the joined request for
  // `window_closed` has left none.
  assert.deepEqual(await parts.evaluate(({ script }) => script.stops), ['user', 'user']);
  await press('session-end-detail-button');
  // The newest sentence stands first, and a revision keeps its place. `Hello` came without its
  // source, so it keeps the one recorded with `Hi`; `Bye` never had any.
  assert.deepEqual(await page.locator('.session-record div').allTextContents(), [
    'Bye原话：原话暂未关联',
    'Hello原话：你好',
  ]);
  assert.equal(await page.isDisabled('#microphone-select'), false);
  assert.equal(await page.isDisabled('#voice-preview-button'), false);

  const state = await real.ask('getMembershipStatus');
  await host.push('onMembershipEvent', { kind: 'logged-out', state: SIGNED_OUT, at: '', detail: {} });
  await has('body[data-workspace-view=anchor]');
  // The sentences of the session must be gone with the member who made them.
  assert.equal(await page.getByText('Hello').count(), 0);
  await host.push('onMembershipEvent', { kind: 'logged-in', state, at: '', detail: {} });
  await press('preflight-button');
  await has('#readiness-summary.ready');
});

test('the stop question closes when the session ends behind it, and stops nothing', async (t) => {
  const { page, parts, has, press } = await openWindow(t);
  await press('start-button');
  await has('#header-runtime.running');
  await press('stop-button');
  await has('dialog[open]', '确认停止');
  // Ends the session for another reason while the question is open. The single entry below shows
  // that the question did not add a stop by the user.
  await parts.evaluate(({ workbench }) => workbench.requestStop('hosted_connection_stopped'));
  assert.equal(await page.locator('dialog[open]').count(), 0);
  assert.deepEqual(await parts.evaluate(({ script }) => script.stops), ['hosted_connection_stopped']);
});

test('a window that is closed in a sale first finishes the last sentence, also of a stop under way', async (t) => {
  const { page, host, parts, has, press } = await openWindow(t);
  await press('start-button');
  await has('#header-runtime.running');
  const drain = await parts.evaluateHandle(({ workbench, script }) => {
    const held = Promise.withResolvers<void>();
    script.drained = held.promise;
    // Only the application's own window may close itself.
    window.close = () => document.body.setAttribute('data-closed', '');
    // Not awaited, since the stop is held: waiting for it here would keep the handle from ever
    // coming back.
    void workbench.requestStop();
    return held;
  });
  await host.push('onCloseConfirmed', null);
  assert.deepEqual(await parts.evaluate(({ script }) => script.stops), ['user']);
  // The sentence is still being finished, so the window must not have closed yet.
  assert.equal(await page.locator('[data-closed]').count(), 0);
  await drain.evaluate(({ resolve }) => resolve());
  await has('body[data-closed]');
});

test('leaving setup drops edits and secrets, but never what the host has stored meanwhile', async (t) => {
  const { page, host, parts, press } = await openWindow(t);
  // The microphone is changed in the kept settings, while the language and the key are typed into
  // the form alone. This difference decides what survives the cancel.
  const stored = await parts.evaluate(({ state, elements }) => {
    state.settings.patch({ microphoneId: 'chosen' });
    elements.language.value = 'ja';
    elements.qwenApiKey.value = 'secret';
    return state.settings.loaded;
  });
  // The host confirms settings in which the language has not changed, so the edit in the form must
  // stay.
  await host.push('onSettingsChanged', stored);
  assert.equal(await page.inputValue('#language-select'), 'ja');
  await press('settings-cancel-button');
  assert.equal(await page.inputValue('#language-select'), 'en');
  assert.equal(await page.inputValue('#qwen-api-key'), '');
  assert.equal(await parts.evaluate(({ state }) => state.settings.loaded.microphoneId), 'chosen');

  // A language that did change at the host has to reach the form.
  await host.push('onSettingsChanged', { ...stored, targetLanguage: 'fr' });
  assert.equal(await page.inputValue('#language-select'), 'fr');
});

test('under the shell a long sale adds no rows, and the list is whole and in order when it appears', async (t) => {
  const { page, parts, showWorkbench } = await openWindow(t);
  const translations = page.locator('#translation-history-list .sentence-translation');
  await parts.evaluate(({ workbench }) => {
    workbench.showWorkspace('anchor');
    for (let count = 1; count <= 120; count++) workbench.recordTranslationHistory(`${count}`, '', `Item ${count}`);
    // Revises one sentence in the middle, long after newer ones were added. It must change its
    // text without moving.
    workbench.recordTranslationHistory('100', '', 'Revised');
  });
  // Behind the shell the list stops at 50 rows, although 120 sentences are kept.
  assert.equal(await translations.count(), 50);
  await showWorkbench();
  await translations.nth(119).waitFor({ state: 'attached' });
  // The newest comes first: index 0 is Item 120, and index 20 is Item 100, the revised one.
  const wanted = Array.from({ length: 120 }, (_, index) => (index === 20 ? 'Revised' : `Item ${120 - index}`));
  assert.deepEqual(await translations.allTextContents(), wanted);
});

test('new sentences leave the rows in view in place, also behind the detail view and inside it', async (t) => {
  const { parts, showWorkbench } = await openWindow(t);
  await showWorkbench();
  const seen = await parts.evaluate(({ workbench, elements }) => {
    const { translationHistoryList: list, translationDetailList: detail } = elements;
    workbench.showWorkspace('anchor');
    let count = 0;
    // Every row gets a new id, so each call adds a sentence and none revises an earlier one.
    const add = (rows: number) =>
      Array.from({ length: rows }, () => workbench.recordTranslationHistory(`${++count}`, '', 'Hi'));
    // New rows go in above, so the oldest is the last child. Its distance from the top of the box
    // stays the same only if the scrolling makes up for the added height.
    const offsetOfOldest = (box: HTMLElement) =>
      box.lastElementChild!.getBoundingClientRect().bottom - box.getBoundingClientRect().top;
    add(60);
    // Scrolls away from the top, since rows are to be kept in place for someone who is reading
    // further down.
    list.scrollTop = 300;
    const before = offsetOfOldest(list);
    add(45);
    elements.translationHistoryDetail.click();
    detail.scrollTop = 500;
    const detailBefore = offsetOfOldest(detail);
    add(5);
    const detailMoved = offsetOfOldest(detail) - detailBefore;
    elements.translationDetailBack.click();
    return {
      moved: offsetOfOldest(list) - before,
      detailMoved,
      unseen: elements.translationHistoryNewItemsCount.textContent,
    };
  });
  // The count covers the 45 sentences added while the list was scrolled and the 5 added behind the
  // detail view.
  assert.deepEqual(seen, { moved: 0, detailMoved: 0, unseen: '50' });
});

test('a hidden list is drawn only when it appears, with its latest records and its lock', async (t) => {
  const term = (sourceText: string) => ({ sourceText, targetText: 'peach', targetLanguage: 'en' });
  const { page, real, parts, showWorkbench } = await openWindow(
    t,
    {},
    {},
    { prepareHost: ({ ask }) => ask('upsertMemory', term('大桃')) },
  );
  const { snapshot } = await real.ask('upsertMemory', term('油桃'));
  await parts.evaluate(({ panels, state }, latest) => {
    // Marks a session as live without starting one, as the lock on the records depends on that
    // state.
    state.live.goLive({} as never, { epochMs: 1, monotonicMs: 1 });
    panels.applyMemorySnapshot(latest);
  }, snapshot);
  const rows = page.locator('#memory-list .record');
  // The snapshot was applied while the list was hidden, so it must not have drawn any rows yet.
  assert.equal(await rows.count(), 0);

  await showWorkbench();
  await parts.evaluate(({ workbench }) => workbench.showSettingsSection('products'));
  await page.getByText('手动维护专用词与使用设置').click();
  // The second row shows that the list was drawn from the latest snapshot: one term was stored
  // before the window opened, the other afterwards.
  await rows.nth(1).waitFor();
  assert.equal(await rows.locator('button:enabled').count(), 0);
});
