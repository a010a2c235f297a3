/*
 * Drives the shell control in a mounted window and compares what its methods leave in the
 * snapshot, in the stored settings and among the calls to the host. `host.answer` replaces an
 * answer until the next one is set, so a test ends a failure by passing the request on to `real`.
 * `host.hold` keeps a request open, which lets two calls overlap in a known order.
 * `parts.evaluate` reaches into the page's own state, for situations that the control would refuse
 * or cannot bring about.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DEMO_LOGIN } from '../../../src/membership/testing/member.ts';
import { addConnection, useOwnKeys } from '../../account/testing/settings-page.ts';
import { userMessage } from '../../messages/user-message.ts';
import { stopTexts } from '../../session/control/stop-texts.ts';
import { SIGNED_OUT, signedIn } from '../../state/testing/sample-membership.ts';
import { mountedShellTests } from '../testing/mounted-shell.ts';

const openWindow = mountedShellTests();
/**
 * A function, so that the rejection arises only when the host is asked. A promise made here would
 * be rejected at once, with nobody waiting for it.
 */
const diskFull = () => Promise.reject(new Error('disk full'));

test('choices are saved one after the other, and none undoes another', async (t) => {
  const { host, parts, snapshot, storedSettings, has } = await openWindow(t);
  // Until the devices are listed, `output.choices` may lack the one that `setOutput` is to be
  // given.
  await has('#output-select option[value=default]');
  const { voices, output } = await snapshot();
  const chosen = { voice: voices.at(-1)!.id, output: output.choices.at(-1)!.id };
  // The five calls start in the same turn, and none waits for another. If each saved a copy of the
  // settings from the time of its call, the last save would put back the old values of the other
  // four.
  await parts.evaluate(
    ({ shell: { shellControl: control } }, ids) =>
      Promise.all([
        control.setVoice(ids.voice),
        control.setOutput(ids.output),
        control.setSubtitleStyle({ fontSize: 40, clickThrough: true }),
        control.setLanguage('zh'),
        control.setLiveCommercePhrases(false),
      ]),
    chosen,
  );
  assert.partialDeepStrictEqual(await storedSettings(), {
    nativeVoice: chosen.voice,
    outputDeviceId: chosen.output,
    subtitleFontSize: 40,
    overlayClickThrough: true,
    targetLanguage: 'zh',
    sourceLanguage: 'en',
    liveCommercePhrases: false,
  });
  assert.partialDeepStrictEqual(host.calls('updateOverlay').at(-1), [{ active: false, fontSize: 40 }]);
});

test('what is not on offer is refused, and nothing is saved', async (t) => {
  const { host, call } = await openWindow(t);
  // These are functions, so that one attempt starts only after the one before has been refused.
  // `legacy:qwen` is refused because the settings are on the platform: there
  // `selectTranslationService` takes no id but `platform`, and does not get as far as the choices.
  const refusals: [() => Promise<unknown>, RegExp][] = [
    [() => call('setLanguage', 'xx'), /请选择可用的有声翻译方向/],
    [() => call('setVoice', 'nobody'), /请选择可用声音/],
    [() => call('setOutput', ''), /输出设备已变化/],
    [() => call('setMicrophone', 'unplugged'), /麦克风已变化/],
    [() => call('setService', 'legacy:qwen'), /平台当前提供千问/],
    [() => call('setServiceSource', 'proxy' as never), /请选择可用的服务来源/],
    [() => call('setPublicChat', true, 'shop'), /公屏翻译即将开放/],
    [() => call('correctCurrent', '纯棉', 'cotton', true), /本场请先停止，再添加专用词/],
  ];
  for (const [attempt, refusal] of refusals) await assert.rejects(attempt, refusal);
  // The refusals have to come before the first save, since a choice that was stored and then
  // refused would still count at the next start.
  assert.deepEqual(host.calls('saveSettings'), []);
});

test('the seller is told which microphone has taken the place of one that is unplugged, also after another change', async (t) => {
  const { parts, call, has, snapshot } = await openWindow(t);
  await has('#microphone-select option[value=default]');
  // `setMicrophone` would refuse an id that is not in the list, so the state is given it directly.
  await parts.evaluate(({ state }) => state.settings.patch({ microphoneId: 'unplugged' }));
  // Saves the whole form, whose list lacks the unplugged one.
  await call('setServiceSource', 'platform');
  // The check compares the id from its beginning with the one that is set at its end. They differ,
  // and no listed microphone has the old id, so it is not taken for a virtual one and is noted as
  // missing.
  await call('recheckDevices');
  const { microphone, missingMicrophone, microphones, notice } = await snapshot();
  const { label } = microphones.find(({ id }) => id === microphone)!;
  assert.ok(notice.startsWith(`麦克风已改用“${label}”`), notice);
  // Each later start takes it back if it is plugged in by then, unless the seller has chosen.
  assert.equal(missingMicrophone, 'unplugged');
  // Choosing the microphone that is already in use is still a choice: it clears the missing one
  // and withdraws the notice that named the replacement.
  await call('setMicrophone', microphone);
  const chosen = await snapshot();
  assert.deepEqual([chosen.missingMicrophone, chosen.notice], [null, '']);
  // Nobody has chosen it just now: it may be an old one that was plugged in as a spare.
  await call('setMicrophone', microphone, true);
  assert.ok((await snapshot()).notice.startsWith(`麦克风已换回“${label}”`));
});

test('a microphone that another has replaced is remembered after a restart, until the seller chooses', async (t) => {
  // A restart is a second window that receives the `localStorage` of the first, so the missing
  // microphone has to be kept there to be known again.
  async function restart({ page }: Awaited<ReturnType<typeof openWindow>>) {
    const kept = Object.fromEntries(await page.evaluate(() => Object.entries(localStorage)));
    return openWindow(t, {
      preparePage: (next) => next.evaluate((all) => void Object.assign(localStorage, all), kept),
    });
  }
  const evening = await openWindow(t);
  await evening.has('#microphone-select option[value=default]');
  await evening.parts.evaluate(({ state }) => state.settings.patch({ microphoneId: 'unplugged' }));
  await evening.call('recheckDevices');
  const nextDay = await restart(evening);
  assert.equal((await nextDay.snapshot()).missingMicrophone, 'unplugged');
  await nextDay.has('#microphone-select option[value=default]');
  await nextDay.call('setMicrophone', (await nextDay.snapshot()).microphones.at(-1)!.id);
  // The second restart shows that the choice has also cleared the stored note, and not just the
  // one in the memory of that window.
  assert.equal((await (await restart(nextDay)).snapshot()).missingMicrophone, null);
});

test('who chooses the system’s default gets the microphone that it is now: a loose plug would make it another', async (t) => {
  const { call, has, snapshot } = await openWindow(t);
  await has('#microphone-select option[value=default]');
  // `default` does not name one device, so `setMicrophone` goes on to `selectPhysicalMicrophone`,
  // which puts a real device's id into the settings.
  await call('setMicrophone', 'default');
  const { microphone, microphones } = await snapshot();
  assert.equal(microphones.find(({ id }) => id === microphone)?.label, 'Fake Audio Input 1');
});

test('a microphone that comes back while another takes its place is not forgotten, nor is it by a start with that one', async (t) => {
  const { page, call, has, snapshot } = await openWindow(t);
  await has('#microphone-select option[value=default]');
  const chosen = (await snapshot()).microphones.at(-1)!.id;
  await call('setMicrophone', chosen);
  await page.evaluate((id) => {
    const { mediaDevices } = navigator;
    const enumerate = mediaDevices.enumerateDevices.bind(mediaDevices);
    // The filter hides the chosen microphone twice. At its first reading `reads` becomes 1 and
    // `!1` drops it, at the second it becomes 2 and `!2` drops it, and from the third on `reads >=
    // 2` lets it through. Other devices pass by their id and do not count.
    let reads = 0;
    // The list, and then the choice.
    mediaDevices.enumerateDevices = async () =>
      (await enumerate()).filter(({ deviceId }) => deviceId !== id || reads >= 2 || !++reads);
  }, chosen);
  await call('recheckDevices');
  assert.notEqual((await snapshot()).microphone, chosen);
  // Being listed again does not take the note away: at the end of a check only a virtual
  // microphone that is still there is left out of it.
  assert.equal((await snapshot()).missingMicrophone, chosen);
  // This start runs with the replacement, which nobody has chosen, so it must not count as the
  // seller's choice either.
  await call('start');
  assert.equal((await snapshot()).missingMicrophone, chosen);
});

test('a microphone that the seller chooses while a check still opens the former one stays', async (t) => {
  const { page, call, has, snapshot } = await openWindow(t);
  await has('#microphone-select option[value=default]');
  const [former, chosen] = (await snapshot()).microphones.slice(-2).map(({ id }) => id);
  await call('setMicrophone', former!);
  // A wireless headset takes some seconds.
  const opened = await page.evaluateHandle(() => {
    const { mediaDevices } = navigator;
    const open = mediaDevices.getUserMedia.bind(mediaDevices);
    const { promise, resolve } = Promise.withResolvers<void>();
    mediaDevices.getUserMedia = (constraints) => promise.then(() => open(constraints));
    // The function stays in the page and the test gets a handle to it, since a function cannot be
    // carried across.
    return resolve;
  });
  // Neither call is awaited yet. The check marks the count of choices and then hangs at the
  // opening, while `setMicrophone` advances the count. When the check ends, its mark is no longer
  // current, so the changed id is not reported as a replacement.
  const check = call('recheckDevices', true);
  const choice = call('setMicrophone', chosen!);
  // The select must show the new choice before the opening is let through, or the check could end
  // first and the two would not overlap.
  await page.waitForFunction(
    (id) => document.querySelector<HTMLSelectElement>('#microphone-select')?.value === id,
    chosen,
  );
  await opened.evaluate((resolve) => resolve());
  await Promise.all([check, choice]);
  // The next start would take a missing one back.
  assert.partialDeepStrictEqual(await snapshot(), { microphone: chosen, missingMicrophone: null, notice: '' });
});

test('a microphone that fails after the seller has chosen another one is not complained of', async (t) => {
  const { page, call, has, snapshot } = await openWindow(t);
  await has('#microphone-select option[value=default]');
  const [hanging, chosen] = (await snapshot()).microphones.slice(-2).map(({ id }) => id);
  const fail = await page.evaluateHandle((id) => {
    const { mediaDevices } = navigator;
    const open = mediaDevices.getUserMedia.bind(mediaDevices);
    const { promise, reject } = Promise.withResolvers<MediaStream>();
    // Only a request that names the hanging microphone waits; the others open as usual, so the
    // second choice can succeed meanwhile.
    mediaDevices.getUserMedia = (constraints) =>
      JSON.stringify(constraints).includes(id) ? promise : open(constraints);
    return () => reject(new DOMException('Could not start audio source', 'NotReadableError'));
  }, hanging!);
  const first = call('setMicrophone', hanging!);
  await page.waitForFunction(
    (id) => document.querySelector<HTMLSelectElement>('#microphone-select')?.value === id,
    hanging,
  );
  const check = call('recheckDevices', true);
  await call('setMicrophone', chosen!);
  await fail.evaluate((reject) => reject());
  // Both calls have to end without an error: the failure concerns a microphone that is no longer
  // the chosen one.
  await Promise.all([first, check]);
  assert.equal((await snapshot()).microphone, chosen);
  // The held promise is already rejected, so the same microphone fails at once. Now that it is the
  // current choice, the seller does get the error, which shows that the silence before came from
  // the later choice.
  await assert.rejects(call('setMicrophone', hanging!), /Could not start/);
});

test('a microphone that was replaced while the service was away is told of once the service is back', async (t) => {
  const { host, parts, real, call, has, snapshot } = await openWindow(t);
  await has('#microphone-select option[value=default]');
  await parts.evaluate(({ state }) => state.settings.patch({ microphoneId: 'unplugged' }));
  host.answer({ refreshMembership: () => Promise.reject(new Error('service away')) });
  // The microphone is replaced first and the service fails afterwards. The error leaves
  // `recheckDevices` before its last line, so `replacement` is kept for the next check.
  await assert.rejects(call('recheckDevices'));
  host.answer({ refreshMembership: () => real.ask('refreshMembership') });
  // This check replaces nothing and shows the kept notice. It ends without a failure and forgets
  // it, so the third check has nothing left to tell.
  await call('recheckDevices');
  assert.match((await snapshot()).notice, /^麦克风已改用/);
  await call('recheckDevices');
  assert.equal((await snapshot()).notice, '');
});

test('a check of the devices alone waits for no service, but asks again for voices that could not be loaded', async (t) => {
  const { host, parts, page, real, call, has, snapshot } = await openWindow(t);
  await has('#microphone-select option[value=default]');
  // The membership request never ends: if the check of the devices waited for the service, the
  // test would hang here.
  host.answer({
    refreshMembership: () => new Promise(() => {}),
    getHostedCatalog: () => Promise.reject(new Error('service away')),
  });
  // The failed request leaves the page without a catalog, which is the condition under which a
  // check of the devices asks for it again.
  await parts.evaluate(({ account }) => account.refreshHostedCatalog());
  const catalog = Promise.withResolvers<void>();
  host.answer({ getHostedCatalog: () => catalog.promise.then(() => real.ask('getHostedCatalog')) });
  // The check returns while the catalog is still held back, because it starts that request without
  // waiting. The voices therefore still read as missing, and appear only after
  // `catalog.resolve()`.
  await call('recheckDevices', true);
  assert.match((await snapshot()).voices[0]!.label, /暂无可用声音/);
  catalog.resolve();
  await page.waitForFunction(({ state }) => state.service.hostedCatalog, parts);
  assert.doesNotMatch((await snapshot()).voices[0]!.label, /暂无可用声音/);
});

test('a service whose settings could not be saved blocks the start until it is chosen again', async (t) => {
  let qwen = '';
  const { host, real, call, snapshot, storedSettings } = await openWindow(t, {
    async prepareHost(started) {
      await useOwnKeys(started);
      await addConnection(started, 'volcengine');
      qwen = await addConnection(started, 'qwen', { workspaceId: 'ws-demo' });
    },
  });
  host.answer({ saveSettings: diskFull });
  // The connection is selected and marked as unsaved before the settings are written, so this
  // failure leaves the mark in place.
  await assert.rejects(call('setService', qwen), /disk full/);
  // `start` first waits for the chain of settings changes and meets the failed one there, before
  // it looks at the mark.
  await assert.rejects(call('start'), /disk full/);
  host.answer({ saveSettings: (settings) => real.ask('saveSettings', settings) });
  // A later change that succeeds clears the chain but not the mark: the connection and the
  // settings may still disagree, so the start stays blocked. Only a `setService` that runs to its
  // end removes it.
  await call('setLanguage', 'ja');
  await assert.rejects(call('start'), /服务设置尚未保存/);
  assert.equal((await snapshot()).checks.at(-1)?.blocking, true);

  await call('setService', qwen);
  assert.equal((await storedSettings()).provider, 'qwen');
  assert.partialDeepStrictEqual((await snapshot()).service, { id: qwen, label: '千问' });
  assert.equal((await snapshot()).checks.at(-1)?.blocking, false);
});

test('a separate voice goes into its connection, and is shown only once it is saved', async (t) => {
  const { host, real, call, snapshot } = await openWindow(t, {
    async prepareHost(started) {
      await useOwnKeys(started, { provider: 'volcengine' });
      await addConnection(started, 'volcengine', { ttsVoice: 'own_voice' });
    },
  });
  const standard = (await snapshot()).voices.at(-1)!.id;
  host.answer({ saveApiConnection: diskFull });
  // The failure is set for `saveApiConnection` and not for `saveSettings`, because the voice of
  // this connection is kept in its own `ttsVoice`.
  await assert.rejects(call('setVoice', standard), /disk full/);
  // The old voice stays on show: the new one would promise a sound that the next session does not
  // have.
  assert.equal((await snapshot()).voice, 'own_voice');
  host.answer({ saveApiConnection: (request) => real.ask('saveApiConnection', request) });
  await call('setVoice', standard);
  assert.equal((await snapshot()).notice, '', 'the failure was told to the caller alone');
  assert.partialDeepStrictEqual((await real.ask('getApiConnections')).connections, [
    { config: { ttsVoice: standard } },
  ]);
});

test('a preview that could not be played fails with a sentence for the seller', async (t) => {
  // Eight zero bytes are no sound that the page could play, so the request for the sample succeeds
  // and the playing fails.
  const { call } = await openWindow(t, { answers: { nativeVoiceSample: () => new Uint8Array(8) } });
  // The expression cuts off what the call across the page puts before the sentence. Had the
  // preview succeeded, `failure` would be its result, and the match below would fail.
  const failure = await call('previewVoice').catch((error: Error) => /试听.*/.exec(error.message)?.[0]);
  assert.match(userMessage(failure), /^试听没有完成/);
});

test('a preview on a virtual cable says that a live audience hears it, and the seller does not', async (t) => {
  const { parts, call, snapshot } = await openWindow(t, { answers: { nativeVoiceSample: () => new Uint8Array(8) } });
  await parts.evaluate(({ state }) => {
    // The output is added to the list by hand and then set in the state, so the test needs no
    // virtual cable on the computer.
    document.querySelector<HTMLSelectElement>('#output-select')!.add(new Option('CABLE Input', 'cable'));
    state.settings.patch({ outputDeviceId: 'cable' });
  });
  // That the sample cannot be played does not matter here: the warning has to be there in spite of
  // it.
  await call('previewVoice').catch(() => {});
  assert.match((await snapshot()).notice, /^试听进了虚拟声卡，你听不到.*观众会听到/);
});

test('the public chat is switched on only with its consent, and never with automatic replies', async (t) => {
  const { page, host, parts, call, storedSettings } = await openWindow(t);
  // Without this the call is refused, as in the test of what is not on offer; with it, the consent
  // is asked for.
  await parts.evaluate(({ account }) => account.applyCredentialStatuses({ vodivezi: { configured: true } as never }));
  // The call waits for the dialog, so it is not awaited until Escape has closed it. Declining is
  // no error: the call ends normally and nothing is saved.
  const declined = call('setPublicChat', true, 'shop');
  await page.locator('dialog[open]').press('Escape');
  await declined;
  assert.deepEqual(host.calls('saveSettings'), []);

  // The automatic replies are switched on in the page's settings first, so that the save below has
  // something to switch off.
  await parts.evaluate(({ account, state }) => {
    const saved = state.settings.loaded;
    account.applySettings({ ...saved, publicChat: { ...saved.publicChat, autoReplyEnabled: true } });
  });
  await Promise.all([call('setPublicChat', true, 'shop'), page.click('dialog[open] .tf-button--primary')]);
  const { publicChat } = await storedSettings();
  assert.partialDeepStrictEqual(publicChat, { enabled: true, channel: 'shop', autoReplyEnabled: false });
  // The account was typed just before the tap on the switch.
  await Promise.all([call('setPublicChat', true, 'other'), call('setPublicChat', false, 'other')]);
  // The two calls overlap and the later one wins: the chat is off, but the newly typed account is
  // kept.
  assert.partialDeepStrictEqual((await storedSettings()).publicChat, { enabled: false, channel: 'other' });
});

test('editing a term changes only its two texts, and a suggestion can be approved', async (t) => {
  // Values that a new term would hardly get by itself, so a field that the edit resets would show.
  const stored = { targetLanguage: 'ja', category: 'product', priority: 80, enabled: false } as const;
  const { real, call } = await openWindow(t, {
    async prepareHost({ ask }) {
      await ask('upsertMemory', { ...stored, sourceText: '汀帆', targetText: 'Tinfan' });
      await ask('createMemoryCandidate', { sourceText: '亚麻', targetText: 'linen', targetLanguage: 'en' });
    },
  });
  const { id } = (await call('listTerms'))[0]!;
  // The source text contains a zero-width space, which is gone from the stored entry. Left in, it
  // would make a term that looks right and matches nothing.
  await call('saveTerm', { id, sourceText: '汀\u200b帆', targetText: 'Tingfan' });
  const edited = { ...stored, id, sourceText: '汀帆', targetText: 'Tingfan' };
  assert.partialDeepStrictEqual((await real.ask('getMemory')).entries, [edited]);

  await call('removeTerm', id);
  await call('saveTerm', { sourceText: '纯棉', targetText: 'cotton' });
  const pending = async () => (await call('listPendingTerms'))[0]!;
  // No term for this source exists yet, so approving the suggestion would replace nothing.
  assert.equal((await pending()).replaced, '');
  // The space at the end does not make it another source: the suggestion now finds this term and
  // names `flax` as what it would replace.
  await call('saveTerm', { sourceText: '亚麻 ', targetText: 'flax' });
  assert.equal((await pending()).replaced, 'flax');
  // Approving puts `linen` in the place of `flax`, so two terms remain and not three.
  await call('resolvePendingTerm', (await pending()).id, 'approve');
  const terms = (await call('listTerms')).map((term) => `${term.targetText} ${term.targetLanguage}`);
  assert.deepEqual(terms.sort(), ['cotton en', 'linen en']);
});

test('the banner says that the corrections of a sale wait until the seller has decided on the last one', async (t) => {
  const { parts, call, snapshot } = await openWindow(t, {
    async prepareHost({ ask }) {
      for (const [sourceText, targetText] of Object.entries({ 亚麻: 'linen', 纯棉: 'cotton' }))
        await ask('createMemoryCandidate', { sourceText, targetText, targetLanguage: 'en' });
    },
  });
  const correctionReview = { saved: 2, highRiskSkipped: 1, waiting: 0, failed: 0 };
  // The text comes from `stopTexts` itself, so the comparison below holds whatever its wording.
  const { message, tone } = stopTexts('user', { confirmed: true, correctionReview }, false);
  const [first, last] = await call('listPendingTerms');
  await parts.evaluate(({ messages }, stop) => messages.showWorkbenchMessage(stop.message, stop.tone), {
    message,
    tone,
  });
  await call('resolvePendingTerm', first!.id, 'approve');
  assert.equal((await snapshot()).notice, message.running);
  // Rejecting is a decision like approving: the banner goes once no suggestion is waiting.
  await call('resolvePendingTerm', last!.id, 'reject');
  assert.equal((await snapshot()).notice, '');
});

test('answers that arrive after the account has changed are dropped', async (t) => {
  const { host, real, parts, call, changeAccount } = await openWindow(t);
  const [history, memory] = [host.hold('listTranslationHistory'), host.hold('getMemory')];
  // The expected refusals are attached before the account changes, so that neither rejection
  // arrives with nobody waiting for it.
  const refused = Promise.all([
    assert.rejects(call('listTranslationHistory'), /登录状态已变化，请重新打开翻译记录。/),
    assert.rejects(call('listTerms'), /登录状态已变化。/),
  ]);
  // The account may change only when the request has reached the host. Earlier, `listTerms` would
  // be refused for want of a sign-in, as in the last line, and no late answer would be tested.
  await host.untilCalled('getMemory');
  await changeAccount(SIGNED_OUT);
  history.resolve([]);
  // The number 99 marks the late answer, so the test can tell whether it got into the store
  // although its caller was refused.
  memory.resolve({ ...(await real.ask('getMemory')), revision: 99 });
  await refused;
  assert.notEqual(await parts.evaluate(({ state }) => state.stores.currentMemory?.revision), 99);
  await assert.rejects(call('listTerms'), /请先登录账号。/);
});

test('a sign-in tells why it failed, and never leaves the password in the form', async (t) => {
  const { page, host, real, call, snapshot } = await openWindow(t);
  host.answer({ logoutMembership: diskFull });
  // The failed sign-out tells its own sentence and not the host's `disk full`.
  await assert.rejects(call('logout'), /退出未完成/);
  host.answer({ logoutMembership: () => real.ask('logoutMembership') });
  await call('logout');
  await assert.rejects(call('login', DEMO_LOGIN.identifier, 'wrong-password'), /账号或密码不正确/);
  // The workbench's own form keeps the password after this failure.
  host.answer({ loginMembership: () => Promise.reject(new Error('暂时无法连接会员服务')) });
  await assert.rejects(call('login', DEMO_LOGIN.identifier, DEMO_LOGIN.password), /暂时无法连接会员服务/);
  // The password is emptied although the connection failed, not the password: nobody should find
  // it in the hidden form.
  assert.equal(await page.inputValue('#member-password'), '');
  host.answer({ loginMembership: (request) => real.ask('loginMembership', request) });
  await call('login', DEMO_LOGIN.identifier, DEMO_LOGIN.password);
  assert.partialDeepStrictEqual(await snapshot(), { authenticated: true, notice: '' });
});

test('the questions belong to their account, and a full storage is no success', async (t) => {
  const { page, real, call, changeAccount } = await openWindow(t);
  const entries = [{ question: '多久发货？', answer: '两天内。' }];
  await call('saveFaq', entries);
  // The key of the list ends in the account's id, so another account reads an empty list and not
  // this one.
  await changeAccount(signedIn('another'));
  assert.deepEqual(await call('listFaq'), []);
  await changeAccount(SIGNED_OUT);
  await assert.rejects(call('saveFaq', entries), /请先登录账号。/);
  await changeAccount(await real.ask('getMembershipStatus'));
  await page.evaluate(() => {
    // Replaced on the prototype, because an assignment to `localStorage.setItem` would be stored
    // as an entry and change no method.
    Storage.prototype.setItem = () => {
      throw new Error('QuotaExceededError');
    };
  });
  // An empty list is valid, so this refusal can only come from the storage.
  await assert.rejects(call('saveFaq', []), /这台电脑暂时不能保存/);
  assert.deepEqual(await call('listFaq'), entries);
});

test('damaged questions are told once, kept aside, and those that can be read stay', async (t) => {
  const { page, call, snapshot } = await openWindow(t);
  const entries = ['一', '二'].map((question) => ({ question, answer: '两天内。' }));
  await call('saveFaq', entries);
  assert.equal((await snapshot()).alert, null);
  const stored = () =>
    page.evaluate(() => Object.entries(localStorage).filter(([key]) => key.startsWith('tingfan.shell.faq.')));
  // One account has saved its list, so there is one entry, and its key and text serve both kinds
  // of damage below.
  const [[key, text] = ['', '']] = await stored();
  // The first damage turns a question into a number, which costs that entry alone. The second cuts
  // off the end of the text, which is then no JSON, so nothing of it can be read.
  for (const [damaged, kept] of [
    [text.replace('"一"', '7'), entries.slice(1)],
    [text.slice(0, -9), []],
  ] as const) {
    await page.evaluate(([name, value]) => localStorage.setItem(name!, value!), [key, damaged]);
    assert.deepEqual(await call('listFaq'), kept);
    assert.equal((await snapshot()).alert, 'faq-damaged');
    // The text is kept aside exactly as it was found, since the list itself is written anew with
    // only the readable entries.
    assert.ok((await stored()).some(([, aside]) => aside === damaged));
  }
});

test('the set-up is remembered within its four steps, and a confirmed route stands in for it', async (t) => {
  const { call, snapshot } = await openWindow(t);
  const onboarding = async () => (await snapshot()).onboarding;
  assert.deepEqual(await onboarding(), { step: 0, completed: false });
  await call('confirmRoute');
  // There is still no record of the set-up: `completed` comes from the wizard's confirmed route,
  // and the step stays 0.
  assert.deepEqual(await onboarding(), { step: 0, completed: true });
  await call('setOnboarding', 7.9, true);
  // The step 7.9 is cut to 7 and then limited to 3, the last one.
  assert.deepEqual(await onboarding(), { step: 3, completed: true });
  await call('setOnboarding', -2);
  // The step -2 is raised to 0. The record now says that the set-up is not completed, and it
  // counts before the route that was confirmed above.
  assert.deepEqual(await onboarding(), { step: 0, completed: false });
  await call('continueWithSubtitles');
  assert.partialDeepStrictEqual(await snapshot(), {
    outputMode: 'subtitles',
    onboarding: { step: 3, completed: true },
  });
});

test('who asks for the voice gets one that can be heard, whatever the output', async (t) => {
  const { real, parts, call, has, storedSettings } = await openWindow(t);
  await has('#output-select option[value=default]');
  // The two outputs take different ways: without one, `enableVoiceOutput` hands over to
  // `applyApplicationOutput`; with one, it saves the voice itself and turns the volume 0 into 1.
  for (const outputDeviceId of ['', 'default']) {
    const muted = {
      ...(await storedSettings()),
      outputMode: 'subtitles',
      translatedVolume: 0,
      outputDeviceId,
    } as const;
    // The muted settings are saved at the host and applied to the page, so that both start from
    // the same values.
    await parts.evaluate(({ account }, stored) => account.applySettings(stored), await real.ask('saveSettings', muted));
    await call('enableVoiceOutput');
    assert.partialDeepStrictEqual(await storedSettings(), { outputMode: 'voice', translatedVolume: 1 });
  }
});

test('during a session only the click-through may change, and a correction reports what became of it', async (t) => {
  const { host, parts, call, snapshot } = await openWindow(t, { prepareHost: useOwnKeys });
  // With own keys and no running session, `hasEnded` is true, and the refusal is the one for a
  // missing session. On the platform the same call gives the page's hint instead.
  await assert.rejects(call('correctCurrent', '纯棉', 'cotton', true), /请先开始千问真实同传，再提交本场纠错。/);
  await parts.evaluate(({ state, session, workbench }) => {
    // The session is declared live by hand and has no real object behind it, which is enough for
    // the rules that only ask the state.
    state.live.beginStart();
    state.live.goLive({} as never, { epochMs: Date.now(), monotonicMs: 1 });
    // Stands in for sending the correction and reads it from the form, so it succeeds only if
    // `correctCurrent` has filled in both fields.
    session.submitLiveCorrection = async () => {
      const { sourceText, targetText } = workbench.readLiveCorrection();
      const applied = sourceText === '纯棉' && targetText === 'cotton';
      return { applied, message: applied ? '' : '请先登录账号。' };
    };
  });
  await assert.rejects(call('setSubtitleStyle', { fontSize: 40 }), /其他样式请停止后修改/);
  await assert.rejects(call('setLanguage', 'ja'), /请先停止本场/);
  await call('setSubtitleStyle', { clickThrough: true });
  assert.equal((await snapshot()).subtitle.clickThrough, true);
  // The click-through has changed in the snapshot without a save of the settings.
  assert.deepEqual(host.calls('saveSettings'), []);

  // With the button enabled the correction counts as allowed, and the calls below get past the
  // first refusal to their own.
  await parts.evaluate(({ elements }) => void (elements.liveCorrectionButton.disabled = false));
  await assert.rejects(call('correctCurrent', '纯棉', 'cotton', false), /沿用停播后待确认流程/);
  await assert.rejects(call('correctCurrent', '纯棉', 'wool', true), /请先登录账号。/);
  // The comma, the full stop and the zero-width space are dropped when the form is read, so the
  // pair is still the accepted one.
  await call('correctCurrent', '，纯\u200b棉。', 'cotton', true);
});

test('a stop that was settled elsewhere frees the summary, and another session’s answer does not', async (t) => {
  const { host, parts, call, snapshot } = await openWindow(t);
  // Leaves a finished platform session whose stop is not yet confirmed, the state from which both
  // answers below start.
  await parts.evaluate(({ state: { lastSession } }) => {
    lastSession.begin();
    lastSession.end({ id: 'platform-1', elapsedSeconds: 60, reason: '' });
    lastSession.noteSettlement('platform-1', 'RECONCILING');
  });
  // This answer is about another session, and its `CLOSED` must not settle `platform-1`.
  host.answer({ getHostedStatus: () => ({ id: 'platform-0', state: 'CLOSED', transport: 'direct' }) });
  await call('stop');
  assert.equal((await snapshot()).session.settlement, 'RECONCILING');
  // An empty answer means that nothing is open any more. `refreshSettlement` then takes the id of
  // the unsettled session itself and notes it as `CLOSED`.
  host.answer({ getHostedStatus: () => null });
  await call('stop');
  assert.partialDeepStrictEqual(await snapshot(), { phase: 'summary', session: { settlement: 'CLOSED' } });
});

test('a problem report counts as sent only when the service has received it', async (t) => {
  const { host, call } = await openWindow(t);
  host.answer({ submitSupportReport: diskFull });
  // The seller reads that the report is not confirmed, and not the host's own error.
  await assert.rejects(call('sendReport'), /问题报告尚未确认送达/);
  const sending = host.hold('submitSupportReport');
  // Not awaited, so that the second call finds the first still on its way and is told that it is
  // busy. The first then ends as sent, undisturbed by the second.
  const sent = call('sendReport');
  await assert.rejects(call('sendReport'), /问题报告正在提交/);
  sending.resolve({ ticketNo: 'T-1' } as never);
  assert.match(await sent, /问题报告已提交/);
});

test('after a sale without a voice, home has the microphone in the streaming software muted again', async (t) => {
  const { call, has, page } = await openWindow(t);
  const reminder = page.locator('.tf-home-warnings .tf-banner', { hasText: '请在直播软件里把麦克风静音' });
  async function sell(): Promise<void> {
    await call('start');
    // A stop is asked for only when the button allows it, that is, once the start has come far
    // enough.
    await has('#stop-button:enabled');
    await call('stop');
    await has('.tf-home');
  }
  await has('#microphone-select option[value=default]');
  await call('setOnboarding', 3, true);
  await call('continueWithSubtitles');
  await sell();
  // The first sale had subtitles only. Switching the voice on after it brings the reminder, and
  // the second sale, which has the voice, takes it away again.
  await call('enableVoiceOutput');
  await reminder.waitFor();
  await sell();
  await reminder.waitFor({ state: 'hidden' });
});
