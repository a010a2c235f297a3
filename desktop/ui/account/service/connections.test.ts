import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import { test } from 'node:test';
import { listenLocally } from '../../../src/base/listen-locally.ts';
import { SIGNED_OUT, signedIn } from '../../state/testing/sample-membership.ts';
import { addConnection, settingsPageTests, useOwnKeys } from '../testing/settings-page.ts';

const openSettings = settingsPageTests();

/**
 * The connection and the settings get different workspace ids, so a test can tell from the input
 * alone which of the two it shows.
 */
const withQwenConnection: Parameters<typeof openSettings>[1] = async (real) => {
  await addConnection(real, 'qwen', { workspaceId: 'ws-saved' });
  await useOwnKeys(real, { provider: 'qwen', providerConfigs: { qwen: { workspaceId: 'ws-settings' } } });
};

// Covers the rule that one set of inputs serves both connection and settings. Neither source may
// take over while the other is being edited.
test('the inputs belong to the saved connection, and a settings event does not overwrite what is typed', async (t) => {
  const { page, rig, real, host, save } = await openSettings(t, withQwenConnection);
  const unsaved = () => rig.evaluate(({ panels }) => panels.hasUnsavedConnectionEdits());
  assert.equal(await page.inputValue('#qwen-workspace-id'), 'ws-saved');
  assert.equal(await unsaved(), false);

  await page.fill('#qwen-workspace-id', 'ws-typed');
  // Pushes the stored settings again, which still say ws-settings. If the editor followed them
  // now, ws-typed would be gone.
  await host.push('onSettingsChanged', (await real.ask('getBootstrap')).settings);
  // The settings keep their own workspace although the input shows another one, because the inputs
  // are in use by the connection.
  assert.equal((await save(false)).providerConfigs.qwen.workspaceId, 'ws-settings');
  assert.equal(await unsaved(), true);

  await save();
  assert.equal(await unsaved(), false);
  // The typed workspace has reached the connection, and its key is still configured although none
  // was typed in this save.
  assert.partialDeepStrictEqual((await real.ask('getApiConnections')).connections, [
    { config: { workspaceId: 'ws-typed' }, credentialStatus: { configured: true } },
  ]);
});

// Follows a first connection from typing to storage, including a save that breaks off halfway: the
// connection is stored, its key is not.
test('without connections only a typed key is an unsaved edit, and only the save button stores it', async (t) => {
  const { page, rig, real, host, save } = await openSettings(t, (real) => useOwnKeys(real, { provider: 'qwen' }));
  assert.equal(await rig.evaluate(({ panels }) => panels.hasUnsavedConnectionEdits()), false);
  // A whole address is pasted, with a full-width letter and a zero-width space in it. The
  // connection stored below must hold just ws-1.
  await page.fill('#qwen-workspace-id', 'https://ｗs-1\u200b.cn-beijing.maas.aliyuncs.com/');
  await page.fill('#qwen-api-key', 'stand-in-key');
  await save(false);
  // A typed key alone must not cause a connection to be stored when the settings are saved without
  // the button.
  assert.deepEqual(host.calls('saveApiConnection'), []);

  // Only the second of the two requests fails, so the connection already exists when the error
  // appears.
  host.answer({ saveApiConnectionCredentials: () => Promise.reject(new Error('请稍后重试')) });
  await assert.rejects(save(), /请稍后重试/);
  // The key must still be in the field, or the seller would have to type it again for the next
  // try.
  assert.equal(await page.inputValue('#qwen-api-key'), 'stand-in-key');

  host.answer({ saveApiConnectionCredentials: (request) => real.ask('saveApiConnectionCredentials', request) });
  await save();
  // The second save has to reuse the id noted after the first one. A draft without an id would
  // have created another entry.
  const { connections } = await real.ask('getApiConnections');
  assert.equal(connections.length, 1, 'the second try made another connection');
  assert.partialDeepStrictEqual(connections[0], { config: { workspaceId: 'ws-1' } });
  // After a complete save the editor is filled anew from the stored connection, which empties the
  // key field and leaves only the status text.
  assert.equal(await page.inputValue('#qwen-api-key'), '');
  assert.equal(await page.textContent('#qwen-credential-status'), '已保存');
});

// Each value is refused before the host is asked to save anything, so a wrongly placed key does
// not end up in a plain settings field.
test('a key or a number that was pasted as the workspace is not saved', async (t) => {
  const { page, host, save } = await openSettings(t, (real) => useOwnKeys(real, { provider: 'qwen' }));
  for (const typed of ['sk-0123456789abcdef', '1234567890123456', '我的空间']) {
    await page.fill('#qwen-workspace-id', typed);
    await assert.rejects(save(), /“业务空间 ID”填得不对/);
  }
  // Looks at the names of all host calls, so settings, connections and credentials are covered at
  // once.
  assert.doesNotMatch(host.called.join(), /save/);
});

// The inputs hold one provider at a time. Switching while something is typed must therefore be
// refused, and saving it without a key must fail with a reason.
test('what was typed for one provider is neither dropped by a save without its key nor by a look at the other', async (t) => {
  const { page, real, save } = await openSettings(t, (real) => useOwnKeys(real, { provider: 'volcengine' }));
  const choose = (provider: string) => page.selectOption('#service-setup-provider', provider);
  await choose('qwen');
  await page.fill('#qwen-workspace-id', 'ws-typed');
  // The setup has begun a new connection for qwen, and its edited workspace has no key with it.
  await assert.rejects(save(), /接口还没有密钥/);

  await page.fill('#qwen-api-key', 'stand-in-key');
  await choose('volcengine');
  // The switch is refused with a message, and the select goes back to the provider whose inputs
  // are still shown.
  await page.locator('#service-setup-status', { hasText: '服务信息尚未保存' }).waitFor();
  assert.equal(await page.inputValue('#service-setup-provider'), 'qwen');
  // Once the first provider is saved, nothing typed is left and the same switch goes through.
  await save();
  await choose('volcengine');
  await page.fill('#volcengine-api-key', 'stand-in-key');
  await save();
  const { connections } = await real.ask('getApiConnections');
  assert.deepEqual(
    connections.map(({ provider, credentialStatus }) => [provider, credentialStatus.configured]),
    [
      ['qwen', true],
      ['volcengine', true],
    ],
  );
});

// Here the provider is changed in the settings select, not in the setup, and the key is typed
// before any connection exists. The typed key alone has to hold the editor at qwen.
test('at the first change to own keys, a typed key outlives a look at the other provider and at the platform', async (t) => {
  const { page, real, choose, save } = await openSettings(t);
  async function changeSource(source: string): Promise<void> {
    await choose('api-source-select', source);
    // The next step waits until the select can be used again after the change of source.
    await page.waitForSelector('#api-source-select:enabled');
  }
  await changeSource('byok');
  await choose('provider-select', 'qwen');
  await page.fill('#qwen-api-key', 'stand-in-key');
  await choose('provider-select', 'volcengine');
  await changeSource('platform');
  await changeSource('byok');
  // After the detour the setup still names qwen, although volcengine was chosen last in the other
  // select.
  assert.equal(await page.inputValue('#service-setup-provider'), 'qwen');
  await save();
  assert.partialDeepStrictEqual((await real.ask('getApiConnections')).connections, [
    { provider: 'qwen', credentialStatus: { configured: true } },
  ]);
});

// The connection in the editor can be another one than the connection in use. Testing it may
// report success but must not count as proof for the start.
test('a passed test counts for the start only when it tested the connection in use', async (t) => {
  const { page, rig, real } = await openSettings(t, async (real) => {
    await withQwenConnection(real);
    await addConnection(real, 'volcengine');
  });
  // The argument is a selector suffix for the message line, such as a text or the error class. The
  // probe state is read once that message is shown.
  async function probe(outcome: string) {
    await page.click('#probe-button');
    await page.waitForSelector(`#runtime-message${outcome}`);
    return rig.evaluate(({ state }) => ({ ...state.probe }));
  }
  assert.equal((await probe(':has-text("千问接口测试通过")')).lastProbeFingerprint, 'qwen en voice');

  // Shows the volcengine connection in the setup while qwen remains in use.
  await page.selectOption('#service-setup-provider', 'volcengine');
  await page.waitForSelector('#volcengine-api-key:enabled');
  // The test passed and its provider is recorded, yet the time of the last pass is 0.
  assert.partialDeepStrictEqual(await probe(':has-text("豆包接口测试通过")'), {
    checkedProvider: 'volcengine',
    lastProbePassedAt: 0,
  });

  await real.standIns.volcengineAst.close();
  // A failed test must also clear the earlier result, not only show an error.
  assert.equal((await probe('.error')).lastProbeResult, null);
  assert.equal(await rig.evaluate(({ notes }) => notes.readiness.at(-1)?.[0]), 'error');
  // The button has to be usable again after a failure, or the test could not be repeated.
  assert.equal(await page.isEnabled('#probe-button'), true);
});

// Goes through the causes one after another, from a missing key to refusals by the services, and
// expects a message that names what to correct.
test('a test that fails because of the key says so, where "try again" would fail again', async (t) => {
  const { page, real, pressAndAnswer } = await openSettings(t, (real) => useOwnKeys(real, { provider: 'volcengine' }));
  const told = (text: string) => page.locator('#runtime-message.error', { hasText: text }).waitFor();
  async function failsWith(text: string): Promise<void> {
    await page.click('#probe-button');
    await told(text);
  }
  await failsWith('还没有保存这个接口的密钥');
  await page.fill('#volcengine-api-key', 'stand-in-key');
  real.standIns.volcengineAst.faults.push({ kind: 'refuse', status: 401 });
  await failsWith('火山方舟的不能用');
  // A refusal by the speech service gets its own wording, so the seller learns which of the two
  // services turned the key down.
  real.standIns.seedTts.faults.push({ kind: 'refuse', status: 403 });
  await failsWith('密钥被译音服务拒绝');

  await page.selectOption('#service-setup-provider', 'qwen');
  await page.fill('#qwen-api-key', 'stand-in-key');
  await failsWith('还没有填写“业务空间 ID”');
  await page.fill('#qwen-workspace-id', 'ws-wrong');
  // Status 400 with this body must lead to the advice to check the workspace id, not the key.
  real.standIns.qwen.faults.push({ kind: 'refuse', status: 400, body: 'Workspace endpoint is invalid.' });
  await pressAndAnswer('probe-button', '确定');
  await told('核对“业务空间 ID”');
});

// Typing a key and pressing the test button would overwrite the stored key, so a question comes
// first. No leaves the host untouched, yes sends the new key.
test('a test replaces a saved key only after a yes', async (t) => {
  const { page, host, pressAndAnswer } = await openSettings(t, withQwenConnection);
  await page.fill('#qwen-api-key', 'stand-in-typo');
  await pressAndAnswer('probe-button', '取消');
  // Waits for the dialog to be gone, so that the checks see the state after the refusal.
  await page.locator('dialog[open]').waitFor({ state: 'detached' });
  assert.equal(await page.isEnabled('#probe-button'), true);
  assert.deepEqual(host.calls('saveApiConnectionCredentials'), []);

  await pressAndAnswer('probe-button', '确定');
  // Only the call matters here, not whether the test with this key passes.
  await host.untilCalled('saveApiConnectionCredentials');
});

// The account changes between the two requests of a save. The first answer then belongs to the
// former account, and the second request must not be sent at all.
test("another account sees nothing of the editor, and the former one's late answer is dropped", async (t) => {
  const { page, rig, real, host, save } = await openSettings(t, withQwenConnection);
  // Keeps the connection request open so that the account can change while it is pending.
  const held = host.hold('saveApiConnection');
  await page.fill('#qwen-api-key', 'secret');
  // The expectation is attached before the answer is released, so the rejection is already handled
  // when it comes.
  const refused = assert.rejects(save(), /登录状态已变化/);
  await host.untilCalled('saveApiConnection');
  await rig.evaluate(
    ({ state, panels }, next) => state.keepMembership(next) && panels.resetServicePanels(),
    signedIn('b'),
  );
  held.resolve(await real.ask('getApiConnections'));
  await refused;
  assert.deepEqual(host.calls('saveApiConnectionCredentials'), []);
  assert.equal(await page.inputValue('#qwen-api-key'), '');
  // The inputs are back with the settings, so they show ws-settings instead of the connection's
  // ws-saved.
  assert.equal(await page.inputValue('#qwen-workspace-id'), 'ws-settings');
  // The interrupted save must also release the busy state, or the new account would find its
  // controls locked.
  assert.equal(await rig.evaluate(({ state }) => state.service.busy), false);
});

// Two catalog requests overlap, the newer one succeeds, and then the older one fails. The late
// failure must change nothing.
test('the latest catalog wins, and a failure leaves no route', async (t) => {
  const { page, rig, real, host } = await openSettings(t);
  const refresh = () => rig.evaluate(({ panels }) => panels.refreshHostedCatalog());
  const ready = () => rig.evaluate(({ panels }) => panels.isTranslationServiceReady(panels.collectSettings()));
  // Holds the first request; the answer set below serves the second one, which finishes first.
  const held = host.hold('getHostedCatalog');
  const older = refresh();
  await host.untilCalled('getHostedCatalog');
  host.answer({ getHostedCatalog: () => real.ask('getHostedCatalog') });
  await refresh();
  held.reject(new Error('请稍后重试'));
  await older;
  assert.equal(await ready(), true);
  assert.equal(await page.inputValue('#hosted-voice-select'), 'provider-default');
  assert.equal(await page.isEnabled('#voice-preview-button'), true);

  // Now the failing request is the latest one, so its error counts: the service is no longer ready
  // and the reason is shown.
  host.hold('getHostedCatalog').reject(new Error('请稍后重试'));
  await refresh();
  assert.equal(await ready(), false);
  assert.equal(await page.textContent('#hosted-status'), '请稍后重试');
});

// Removing the key leaves the connection in place, and removing the connection is a separate step
// with its own question.
test('a key and then its connection are removed, each only after a yes', async (t) => {
  const { page, host, real, pressAndAnswer } = await openSettings(t, async (real) => {
    await withQwenConnection(real);
    await addConnection(real, 'volcengine');
  });
  // Gives one short text per connection, for example "qwen false" for a connection without a key.
  const stored = async () =>
    (await real.ask('getApiConnections')).connections.map((one) => `${one.name} ${one.credentialStatus.configured}`);
  await pressAndAnswer('qwen-remove-credentials', '取消');
  await pressAndAnswer('api-connection-remove', '取消');
  // After both questions were answered with no, not a single removing call may have reached the
  // host.
  assert.doesNotMatch(host.called.join(), /remove/);

  await pressAndAnswer('qwen-remove-credentials', '确定');
  await page.waitForSelector('#qwen-credential-status:has-text("未保存")');
  assert.deepEqual(await stored(), ['qwen false', 'volcengine true']);

  await pressAndAnswer('api-connection-remove', '确定');
  // With qwen removed, the remaining connection is the one in use, and both the editor and the
  // provider select follow it.
  await page.waitForSelector('#volcengine-credential-status:has-text("已保存")');
  assert.deepEqual(await stored(), ['volcengine true']);
  assert.equal(await page.inputValue('#provider-select'), 'volcengine');
});

// The question stays open while the account changes. The yes then comes from a page that belongs
// to another account and must not count.
test('a yes to a question that was put to the former account removes nothing', async (t) => {
  const { page, host, rig } = await openSettings(t, withQwenConnection);
  await page.dispatchEvent('#qwen-remove-credentials', 'click');
  // Replaces the account only in the page state, with the dialog still showing.
  await rig.evaluate(({ state }, next) => state.keepMembership(next), signedIn('b'));
  await page.getByRole('button', { name: '确定' }).click();
  await rig.evaluate(({ panels }) => panels.refreshHostedCatalog());
  assert.doesNotMatch(host.called.join(), /remove/);
});

// The unified connection serves translation and voice unless an override names another one for a
// role.
test('an override takes one role from the unified connection, and a refused one is taken back', async (t) => {
  // Filled while the host is prepared, because the ids exist only once the connections are stored.
  const ids = { qwen: '', volcengine: '' };
  const { page, host, real, choose } = await openSettings(t, async (real) => {
    ids.volcengine = await addConnection(real, 'volcengine');
    ids.qwen = await addConnection(real, 'qwen', { workspaceId: 'ws-1' });
    await useOwnKeys(real, { provider: 'volcengine' });
  });
  await choose('api-voice-connection-select', ids.qwen);
  await page.waitForSelector('#voice-preset-detail:has-text("千问")');
  // Only the voice has moved to qwen; the translation still resolves to the unified volcengine
  // connection.
  assert.deepEqual((await real.ask('getApiConnections')).resolved, {
    translationConnectionId: ids.volcengine,
    voiceConnectionId: ids.qwen,
  });

  host.hold('selectApiConnections').reject(new Error('请稍后重试'));
  await choose('api-translation-connection-select', ids.qwen);
  await page.waitForSelector('#service-setup-status.error');
  // The select returns to the empty value, which means no override, while the voice override
  // accepted earlier stays.
  assert.equal(await page.inputValue('#api-translation-connection-select'), '');
  assert.equal(await page.inputValue('#api-voice-connection-select'), ids.qwen);
});

// With a proxy the test must not use the host's connection probe. Its result is bound to the proxy
// address and ends when that address is edited.
test('in proxy mode the test asks the proxy, and what it proves ends with a new address', async (t) => {
  // Answers every request alike, with qwen reported as configured.
  const proxy = createServer((_request, reply) => reply.end('{"qwen": {"configured": true}}'));
  t.after(() => proxy.close());
  const proxyBaseUrl = `http://127.0.0.1:${await listenLocally(proxy)}`;
  const { page, host, rig } = await openSettings(t, async (real) => {
    await addConnection(real, 'qwen', { workspaceId: 'ws-1' });
    await useOwnKeys(real, { provider: 'qwen', connectionMode: 'proxy', proxyBaseUrl, outputMode: 'subtitles' });
  });
  const proved = () => rig.evaluate(({ state }) => state.probe.lastProbeFingerprint);
  await page.dispatchEvent('#probe-button', 'click');
  await page.waitForSelector('#runtime-message:has-text("千问接口测试通过")');
  assert.deepEqual(host.calls('probeApiConnection'), []);
  // The fingerprint ends in subtitles, the output mode set above; with voice output, an earlier
  // test expects "qwen en voice".
  assert.equal(await proved(), 'qwen en subtitles');
  // The input event alone is enough to withdraw the proof, even though the address itself has not
  // changed here.
  await page.dispatchEvent('#proxy-url', 'input');
  assert.equal(await proved(), '');
});

// A refused action must end in a message that mentions signing in, not in silence.
test('signed out, a service action says why it was refused', async (t) => {
  const { page, rig, real } = await openSettings(t);
  await real.ask('logoutMembership');
  // The page state is set to signed out explicitly, in addition to the logout at the host.
  await rig.evaluate(({ state }, snapshot) => state.keepMembership(snapshot), SIGNED_OUT);
  await rig.evaluate(({ panels }) => panels.runServiceAction(() => panels.openServiceSetup()));
  assert.match((await page.textContent('#runtime-message'))!, /登录/);
});
