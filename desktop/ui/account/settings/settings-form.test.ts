/*
 * Drives the settings page in a browser and checks that its form, the saved record and the host
 * stay in agreement. Most steps go through `page` as a seller would take them, while
 * `rig.evaluate` runs code inside the page against its panels and state. `real` sets up and reads
 * what is actually stored, and `host` counts, holds, answers or pushes the messages between the
 * two. Holding a reply is how the tests place an edit, an account change or a reset in the middle
 * of a request. Each test opens its own settings page, so none builds on the record of another.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { PUBLIC_CHAT_ANSWER_IDS } from '../../../src/shared/public-chat/public-chat-settings.ts';
import { recordOf } from '../../../src/shared/values.ts';
import { SIGNED_OUT, signedIn } from '../../state/testing/sample-membership.ts';
import { addConnection, settingsPageTests, useOwnKeys } from '../testing/settings-page.ts';

const openSettings = settingsPageTests();

test('the form gives back the record that filled it, key for key and in the same order', async (t) => {
  const { rig, real } = await openSettings(t);
  const { settings } = await real.ask('getBootstrap');
  // The record goes through a real save first, so that the comparison starts from the form in
  // which the host returns it.
  const record = await real.ask('saveSettings', {
    ...settings,
    apiSource: 'byok',
    provider: 'qwen',
    providerConfigs: { qwen: { workspaceId: 'ws-1', region: 'singapore' } },
    targetLanguage: 'ja',
    outputMode: 'subtitles',
    speechRate: 1.15,
    sourceVolume: 0.37,
    presenterStyle: 'custom',
    customStyle: '轻快',
    memoryScope: { shop: '店', product: '货', presenter: '人', activity: '场' },
    publicChat: { channel: 'shop_1', answers: recordOf(PUBLIC_CHAT_ANSWER_IDS, (id) => `答 ${id}`) },
  });
  const collected = await rig.evaluate(({ panels, state }, given) => {
    const before = state.settings.loaded;
    panels.applySettings(given);
    // With the old values underneath, only what the fields hold can come back.
    const { memoryScope, publicChat, providerConfigs } = before;
    // applySettings has also stored the record, and readForm reads over that. Without this
    // exchange a field that is filled but never read back would still pass: speechRate has to
    // return as 1.15 although the record now says 1.
    state.settings.replace({ ...given, memoryScope, publicChat, providerConfigs, speechRate: 1, targetLanguage: 'en' });
    return JSON.stringify(panels.collectSettings());
  }, record);
  // Compared as text, because a deep comparison of objects would not notice a different order of
  // the keys.
  assert.equal(collected, JSON.stringify(record));
});

test('an unsaved edit survives every change of the record but that of its own field', async (t) => {
  const { page, host, rig, real, save, type } = await openSettings(t, useOwnKeys);
  const { settings } = await real.ask('getBootstrap');
  // The values are joined in the order of the document, not of the selector, which is why the
  // workspace comes first in the expected text.
  const edited = () =>
    page
      .locator('#language-select, #public-chat-channel, #qwen-workspace-id')
      .evaluateAll((fields: HTMLInputElement[]) => fields.map(({ value }) => value).join(' '));
  await page.selectOption('#language-select', 'ja');
  await type('public-chat-channel', 'shop_1');
  await type('qwen-workspace-id', 'ws-1');
  const outputs = await page.locator('#output-select option').count();
  const [output] = await page.selectOption('#output-select', { index: outputs - 1 });
  // Neither push touches an edited field. The second also takes back the first one's
  // overlayClickThrough, so the form is refilled twice around the same edits.
  await host.push('onSettingsChanged', { ...settings, overlayClickThrough: true, speechRate: 1.15 });
  await host.push('onSettingsChanged', { ...settings, speechRate: 1.15 });
  await rig.evaluate(({ panels }) => panels.saveSettingsPatch({ subtitleFontSize: 40 }));
  assert.equal(await edited(), 'ws-1 ja shop_1');
  assert.equal(await page.inputValue('#rate-select'), '1.15');
  // Rebuilds the device lists, which must not lose the output that was chosen but not saved.
  await rig.evaluate(({ panels }) => panels.refreshAudioDevices(false));
  assert.notEqual(output, '');
  assert.equal(await page.inputValue('#output-select'), output);

  // This patch names the edited language itself, so 'ja' gives way to 'en' while the two other
  // edits stay.
  await rig.evaluate(({ panels }) => panels.saveSettingsPatch({ targetLanguage: 'en' }));
  assert.equal(await edited(), 'ws-1 en shop_1');

  const held = host.hold('saveSettings');
  const saving = save();
  // The third call, after the two patches above. It was sent with 'en', and the reply is still
  // held.
  const [sent] = await host.untilCalled('saveSettings', 3);
  await page.selectOption('#language-select', 'de');
  // The stored channel differs from the one sent, as when a host normalises it. The push arrives
  // ahead of the reply, which is the order that beginSave is built for.
  const stored = { ...sent, publicChat: { ...sent.publicChat, channel: '@shop_1' } };
  await host.push('onSettingsChanged', stored);
  held.resolve(stored);
  await saving;
  assert.equal(await edited(), 'ws-1 de @shop_1');
});

test('a language without speech is marked for the shell, and switches the output to subtitles', async (t) => {
  const { page, save } = await openSettings(t);
  assert.equal(await page.textContent('#language-select [value=en]'), '英语（EN）');
  assert.equal(await page.textContent('#language-select [value=uk]'), '乌克兰语（UK · 仅字幕）');
  await page.selectOption('#language-select', 'uk');
  // The mode was not touched by hand. Choosing the language alone has moved it.
  assert.equal(await page.isChecked('[name=output-mode][value=subtitles]'), true);
  assert.equal((await save()).targetLanguage, 'uk');
});

test('the saved provider follows the translation connection, but not on the platform source', async (t) => {
  const { page, save, rig } = await openSettings(t, (real) => addConnection(real, 'qwen', { workspaceId: 'ws-1' }));
  const onPlatform = await rig.evaluate(({ state }) => state.settings.loaded.provider);
  // On the platform source readForm returns before it asks for the provider of the own keys, so
  // the connection that was added has no effect on the record.
  assert.equal((await save()).provider, onPlatform);
  await page.selectOption('#api-source-select', 'byok');
  // Lets the switch of the source finish, so that the next choice is not overwritten by its save.
  await rig.evaluate(({ panels }) => panels.settingsMutationChain());
  await page.selectOption('#provider-select', 'volcengine');
  // The select shows volcengine, but an ordinary save keeps naming the provider of the connection
  // that translates.
  assert.equal((await save(false)).provider, 'qwen');
});

test('the provider that was chosen translates after the save, but not after a test of its key', async (t) => {
  const { page, rig, real } = await openSettings(t, async (real) => {
    await addConnection(real, 'qwen', { workspaceId: 'ws-1' });
    await useOwnKeys(real, { provider: 'qwen' });
  });
  const save = () => rig.evaluate(({ panels }) => panels.saveSettingsAndProvider());
  // Reads the provider from the connection that the host resolves for translation, not from the
  // settings, which could name another one.
  async function translating(): Promise<string | undefined> {
    const { connections, resolved } = await real.ask('getApiConnections');
    return connections.find(({ id }) => id === resolved.translationConnectionId)?.provider;
  }
  await page.selectOption('#provider-select', 'volcengine');
  // There is no volcengine connection yet and no key has been typed, so the save has nothing to
  // switch to.
  await assert.rejects(save(), /豆包还没有填写/);

  await page.selectOption('#service-setup-provider', 'volcengine');
  await page.fill('#volcengine-api-key', 'stand-in-key');
  // Makes the probe fail with a refused key. Translation must still run through qwen afterwards.
  real.standIns.volcengineAst.faults.push({ kind: 'refuse', status: 401 });
  await page.click('#probe-button');
  await page.locator('#runtime-message.error', { hasText: '密钥被翻译服务拒绝' }).waitFor();
  assert.equal(await translating(), 'qwen');

  // A language that only Qwen speaks.
  await page.selectOption('#language-select', 'ko');
  await save();
  assert.equal(await translating(), 'volcengine');
  // The language is kept and the mode gives way: 'ko' with voice becomes 'ko' with subtitles, and
  // the message below tells the seller so.
  assert.partialDeepStrictEqual((await real.ask('getBootstrap')).settings, {
    provider: 'volcengine',
    targetLanguage: 'ko',
    outputMode: 'subtitles',
  });
  assert.match((await page.textContent('#runtime-message'))!, /^当前翻译服务不能说韩语/);
});

test('signed out, the settings can be saved and the provider chosen; an account change fails a running save', async (t) => {
  const { page, host, save, rig, real } = await openSettings(t);
  const held = host.hold('saveSettings');
  const refused = assert.rejects(save(), /账号已切换，请重新保存当前设置。/);
  const [sent] = await host.untilCalled('saveSettings');
  // The account changes while the save is still waiting for its reply. The panels are reset only
  // if keepMembership reports a truthy result.
  await rig.evaluate(
    ({ state, panels }, snapshot) => state.keepMembership(snapshot) && panels.resetServicePanels(),
    SIGNED_OUT,
  );
  // The late reply carries 'de'. The select must stay at 'en', which shows that nothing of it
  // reached the form.
  held.resolve({ ...sent, targetLanguage: 'de' });
  await refused;
  assert.equal(await page.inputValue('#language-select'), 'en');

  // From here on the calls are passed to the real host again.
  host.answer({ saveSettings: (settings) => real.ask('saveSettings', settings) });
  await save();
  assert.equal(await page.textContent('#runtime-message'), '平台线路已保存；开始前会确认本场计费。');
  assert.equal(await page.isEnabled('#provider-select'), true);
  assert.equal(await page.isEnabled('#qwen-api-key'), false);
});

test('nothing is saved without the consent to the public chat', async (t) => {
  const { page, host, save, rig } = await openSettings(t);
  await rig.evaluate(({ notes }) => (notes.chatConsent = false));
  // Setting the property fires no change event, so the page's own handling of a click on the box
  // is bypassed and the save itself has to refuse.
  await page.locator('#public-chat-enabled').evaluate((box: HTMLInputElement) => (box.checked = true));
  await assert.rejects(save(), /公屏尚未获得单独同意。不用公屏翻译时，请在“设置”/);
  assert.deepEqual(host.calls('saveSettings'), []);
});

test('a custom address is asked about once, and a refusal saves nothing', async (t) => {
  const { host, real, save, type } = await openSettings(t, useOwnKeys);
  await type('qwen-ws-url', 'wss://gateway.example/realtime');
  await assert.rejects(save(), /已取消保存：自定义接口尚未授权/);
  assert.deepEqual(host.calls('saveSettings'), []);
  // The dialog now gets the answer with index 1, which grants the consent.
  real.platform.dialogs.answer = () => 1;
  await save();
  assert.equal((await save()).providerConfigs.qwen.advancedRealtimeWsConfirmed, true);
  // Three saves, two questions: one refused, one granted, and none for the third save because the
  // consent is stored with the settings.
  assert.equal(host.calls('requestAdvancedEndpointConsent').length, 2);
});

test('chained changes run in order; one that a session refused refuses the next start, and only that', async (t) => {
  const { rig } = await openSettings(t);
  const outcome = await rig.evaluate(async ({ panels, state }) => {
    // All five are queued in one go. The failure of the second does not stop the third, and the
    // fourth begins a start, after which the fifth finds the session locked.
    const results = await Promise.allSettled([
      panels.saveSettingsPatch({ targetLanguage: 'ja', apiSource: 'byok' }),
      panels.runSettingsMutation(() => Promise.reject(new Error('failed'))),
      panels.saveSettingsPatch({ speechRate: 1.5 }),
      panels.runSettingsMutation(async () => state.live.beginStart()),
      panels.saveSettingsPatch({ targetLanguage: 'de' }),
    ]);
    const start = () => panels.settingsMutationChain().catch((error: Error) => error.message);
    // The first call reports the refused 'de' and clears it, so the second one resolves. The
    // earlier 'failed' is not reported, since the chain remembers the latest change alone.
    const starts = [await start(), await start()];
    return { states: results.map(({ status }) => status), starts, settings: state.settings.loaded };
  });
  assert.deepEqual(outcome.states, ['fulfilled', 'rejected', 'fulfilled', 'fulfilled', 'rejected']);
  assert.deepEqual(outcome.starts, ['请先停止本场，再修改设置。', undefined]);
  // The source is still the platform although the first patch asked for 'byok': saveSettingsPatch
  // puts the loaded source over the one in the patch.
  assert.partialDeepStrictEqual(outcome.settings, { targetLanguage: 'ja', speechRate: 1.5, apiSource: 'platform' });
});

test('a start also waits for what is chosen while it waits for an earlier change', async (t) => {
  const { rig } = await openSettings(t);
  const begunWith = await rig.evaluate(async ({ panels, state }) => {
    void panels.saveSettingsPatch({ targetLanguage: 'ja' });
    const start = panels.settingsMutationChain();
    // Queued after the start has begun to wait for 'ja'. settingsMutationChain then sees that the
    // latest change is another one and waits again, so the start gets 'fr'.
    void panels.saveSettingsPatch({ targetLanguage: 'fr' });
    await start;
    return state.settings.loaded.targetLanguage;
  });
  assert.equal(begunWith, 'fr');
});

test("a change that failed for the former account is not held against the next one's start", async (t) => {
  const { rig } = await openSettings(t);
  await assert.rejects(rig.evaluate(({ panels }) => panels.runSettingsMutation(() => Promise.reject(new Error('no')))));
  // The failed change was recorded with the former account's context. Once that context is no
  // longer the current one, the chain swallows the error.
  await rig.evaluate(({ state }, next) => state.keepMembership(next), signedIn('b'));
  await assert.doesNotReject(rig.evaluate(({ panels }) => panels.settingsMutationChain()));
});

test('the live language is saved at once, and taken back after a refusal or during a start', async (t) => {
  const { page, host, rig, choose } = await openSettings(t);
  const shown = () => Promise.all([page.inputValue('#live-language-select'), page.inputValue('#language-select')]);
  await choose('live-language-select', 'ja');
  await page.waitForFunction(({ state }) => state.settings.loaded.targetLanguage === 'ja', rig);

  // Refuses the next save, so both selects have to go back from 'de' to 'ja'.
  host.hold('saveSettings').reject(new Error('请稍后重试'));
  await choose('live-language-select', 'de');
  await page.waitForSelector('#runtime-message.error');
  assert.deepEqual(await shown(), ['ja', 'ja']);

  await rig.evaluate(({ state }) => state.live.beginStart());
  await choose('live-language-select', 'fr');
  assert.deepEqual(await shown(), ['ja', 'ja']);
  // One call for 'ja' and one for the refused 'de'. The choice of 'fr' during the start was turned
  // down before any request.
  assert.equal(host.calls('saveSettings').length, 2);
});

test('a source that could not be saved is taken back', async (t) => {
  const { page, host } = await openSettings(t);
  host.answer({ saveSettings: () => Promise.reject(new Error('请稍后重试')) });
  await page.selectOption('#api-source-select', 'byok');
  await page.waitForSelector('#runtime-message.error');
  // The switch is over when the select can be used again. Reading the value earlier could catch it
  // before it is taken back.
  await page.waitForSelector('#api-source-select:enabled');
  assert.equal(await page.inputValue('#api-source-select'), 'platform');
  assert.equal(await page.isVisible('#hosted-service-panel'), true);
});

test('a separate voice is previewed through its service, stops at a second press, and is saved into its connection', async (t) => {
  const { page, host, rig, real, save } = await openSettings(t, async (real) => {
    await addConnection(real, 'volcengine', { ttsVoice: 'own_voice' });
    await useOwnKeys(real, { provider: 'volcengine' });
  });
  await page.click('#voice-preview-button');
  const [type, detail] = await host.untilCalled('recordEvent');
  assert.equal(type, 'settings.voice_preview_completed');
  assert.partialDeepStrictEqual(detail, { outcome: 'passed', actualProviderCall: true, playbackScheduled: true });
  assert.equal(real.standIns.seedTts.connections.length, 1);

  // The second call comes while the first is still running and stops it.
  await rig.evaluate(({ panels }) => Promise.all([panels.runVoicePreview(), panels.runVoicePreview()]));
  assert.equal(await page.textContent('#voice-preview-status'), '试听已停止。');
  // The count is still that of the first preview, so a stopped one records no event.
  assert.equal(host.calls('recordEvent').length, 1);

  const [chosen] = await page.selectOption('#voice-preset-select', { label: '豆包默认声音' });
  await rig.evaluate(({ panels }) => panels.runVoicePreview());
  // The speaker is in the second request of a connection. A connection that never got that far,
  // such as one stopped early, adds nothing to the list.
  const speakers = real.standIns.seedTts.connections.flatMap(({ requests }) => requests[1]?.payload ?? []);
  assert.partialDeepStrictEqual(speakers, [
    { req_params: { speaker: 'own_voice' } },
    { req_params: { speaker: chosen } },
  ]);
  await save(false);
  // The voice is looked for in the connection's own config, which is where a separate voice is
  // kept.
  assert.partialDeepStrictEqual((await real.ask('getApiConnections')).connections[0]!.config, { ttsVoice: chosen });
});

test('a sample that cannot be played is a failed preview', async (t) => {
  const { page, host, rig } = await openSettings(t);
  // Eight zero bytes are not a sound file that the browser can decode.
  host.answer({ nativeVoiceSample: () => new Uint8Array(8) });
  await rig.evaluate(({ panels }) => panels.runVoicePreview());
  assert.match((await page.textContent('#voice-preview-status'))!, /试听没有完成/);
  assert.partialDeepStrictEqual((await host.untilCalled('recordEvent'))[1], { outcome: 'failed' });
});

test('a separate voice whose output never answers is a failed preview', async (t) => {
  const { page, rig } = await openSettings(t, async (real) => {
    await addConnection(real, 'volcengine');
    await useOwnKeys(real, { provider: 'volcengine', outputDeviceId: 'cable' });
  });
  // Installed before the preview begins, so that the timers it sets belong to the controlled
  // clock.
  await page.clock.install();
  const preview = rig.evaluate(({ panels }) => {
    // The choice of the output device never settles, neither with success nor with an error, so
    // nothing but a time limit can end the preview.
    Reflect.set(AudioContext.prototype, 'setSinkId', () => new Promise(() => {}));
    return panels.runVoicePreview();
  });
  // Passes fifteen seconds without really waiting. The preview is not awaited before this, as it
  // could not finish.
  await page.clock.runFor(15_000);
  assert.match(await preview, /试听没有完成/);
});

test('a presenter profile brings its settings back and is removed, each after a question', async (t) => {
  const { page, real, pressAndAnswer } = await openSettings(t);
  await page.selectOption('#language-select', 'ja');
  await page.fill('#presenter-profile-name', '日语场');
  await page.click('#presenter-profile-save');
  // The button becomes usable once the saved profile is the selected one, so this also waits for
  // the end of the save.
  await page.waitForSelector('#presenter-profile-apply:enabled');
  await page.selectOption('#language-select', 'de');
  await pressAndAnswer('presenter-profile-apply', '确定');
  await page.waitForSelector('#runtime-message:has-text("已切换到主播方案")');
  assert.equal(await page.inputValue('#language-select'), 'ja');

  // A cancelled question returns before any request. The profile is therefore still there for the
  // second press to remove.
  await pressAndAnswer('presenter-profile-remove', '取消');
  await pressAndAnswer('presenter-profile-remove', '确定');
  await page.waitForSelector('#runtime-message:has-text("已删除")');
  assert.deepEqual((await real.ask('getPresenterProfiles')).profiles, []);
  assert.equal(await page.isEnabled('#presenter-profile-apply'), false);
});

test("the context memory's key leaves its field, and an answer for a former account is dropped", async (t) => {
  const { page, host, rig, type } = await openSettings(t);
  const status = { state: 'idle' } as never;
  const configuration = { enabled: true, configured: true, endpoint: '', model: '', status };
  const held = host.hold('saveContextMemoryConnection');
  await rig.evaluate(({ panels }) => panels.resetContextMemoryPanel());
  await type('context-memory-api-key', ' sk-1 ');
  // Dispatched directly, because a normal click would first wait for the button to be visible.
  await page.dispatchEvent('#context-memory-save', 'click');
  const [request] = await host.untilCalled('saveContextMemoryConnection');
  // The spaces around the typed key are cut off before it is sent.
  assert.equal(request.apiKey, 'sk-1');
  assert.match(request.endpoint, /^https:\/\/dashscope\.aliyuncs\.com\//);
  assert.equal(await page.inputValue('#context-memory-api-key'), '');

  // The reset comes while the save is open, so its reply now belongs to the former state of the
  // panel.
  await rig.evaluate(({ panels }) => panels.resetContextMemoryPanel());
  held.resolve({ canceled: false, configuration });
  host.answer({ getContextMemoryConfiguration: () => ({ ...configuration, enabled: false }) });
  await rig.evaluate(({ panels }) => panels.loadContextMemoryConfiguration());
  // The late reply said enabled and the fresh configuration says disabled. An unchecked box shows
  // that the fresh one counts.
  assert.equal(await page.isChecked('#context-memory-enabled'), false);
  assert.equal(await page.isEnabled('#context-memory-test'), true);
});

test("the context memory puts the host's bare code for a wrong address into words", async (t) => {
  const { page } = await openSettings(t);
  // The region select of this page is still empty, and so is the address that it gives.
  await page.dispatchEvent('#context-memory-save', 'click');
  // Attached is enough here, as the message may be in the document without being visible.
  await page.waitForSelector('#context-memory-message:has-text("服务区域或模型无效")', { state: 'attached' });
});
