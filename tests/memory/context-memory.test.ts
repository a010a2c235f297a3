// The context memory through the bridge of a whole host, against the text stand-in.
import assert from 'node:assert/strict';
import { globSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { until } from '../../desktop/src/base/testing/until.ts';
import { DEMO_LOGIN } from '../../desktop/src/membership/testing/member.ts';
import { asRecord } from '../../desktop/src/shared/values.ts';
import { CONNECTION, contextHost } from './context-host.ts';

// Follows speech and product texts from the buffer through one flush to quoted facts, then ends
// the member's work and searches what is left on disk.
test("a session's sentences and product become quoted facts; prices and the key get nowhere", async (t) => {
  const { ask, goLive, say, status, approvedProduct, services, standIns, quit, userData, pushed } =
    await contextHost(t);
  assert.partialDeepStrictEqual(await ask('testContextMemoryConnection'), {
    outcome: 'passed',
    configuration: { enabled: true },
  });
  const id = approvedProduct('青云杯', ['内胆是陶瓷']);
  const sessionId = await goLive();
  await ask('setCurrentProduct', { id });
  await say(sessionId, '这个杯子的颜色是蓝色');
  await say(sessionId, '今天只要99元');
  // Three is the product's name, its one text and the colour sentence. The price sentence has been
  // answered by now and adds nothing to the count.
  await until(async () => (await status()).bufferCount === 3);
  assert.deepEqual(await services.memoryStore.flushLiveContext(sessionId), { outcome: 'completed' });
  // Facts are read per product id. The spoken sentence is found under the empty id although a
  // product was current when it was said, while the product's name and text come back joined as
  // one quote.
  const quotes = (productId: string) =>
    services.memoryStore.getLiveContext({ sessionId, productId }).facts.map(({ quote }) => quote);
  assert.deepEqual(quotes(''), ['这个杯子的颜色是蓝色']);
  assert.deepEqual(quotes(id), ['青云杯\n内胆是陶瓷']);
  assert.doesNotMatch(JSON.stringify(standIns.text.requests), /99元/);
  assert.partialDeepStrictEqual(pushed('onContextMemoryStatus').at(-1), { state: 'ready', factCount: 2 });

  // As when the service ends the sign-in; the page itself cannot sign out during a session.
  services.contextMemory.endMemberWork(false);
  // The facts are gone as soon as the member's work ends, while the session has not been stopped.
  assert.partialDeepStrictEqual(await status(), { active: false, state: 'disabled', factCount: 0 });
  // The host quits before the search, so that whatever it writes on its way out is searched too.
  await quit();
  const files = globSync('**', { cwd: userData }).map((name) => join(userData, name));
  // The glob also yields folders, and `readFileSync` throws on those. The path is passed as the
  // message, so a failure names the file that holds the text.
  for (const file of files.filter((path) => statSync(path).isFile()))
    assert.doesNotMatch(readFileSync(file, 'utf8'), /planted-text-key|蓝色/, file);
});

test('a failing model leaves the session alone, and a switch-off empties the buffer at once', async (t) => {
  const { ask, goLive, say, status, services, standIns, host } = await contextHost(t);
  const sessionId = await goLive();
  // Each round queues one fault, says one sentence and flushes, so each fault meets its own batch.
  for (const fault of ['status-500', 'paraphrased-quote', 'cut-off-body'] as const) {
    standIns.text.faults.push(fault);
    await say(sessionId, '杯身是不锈钢');
    assert.deepEqual(await services.memoryStore.flushLiveContext(sessionId), { outcome: 'failed' }, fault);
  }
  // A failed batch stays in the buffer: the rounds leave 1, 2 and then 3 sentences. The same text
  // three times counts as three, since each has its own source id.
  assert.partialDeepStrictEqual(await status(), { state: 'ready', failedBatchCount: 3, bufferCount: 3 });
  // The answer to the switch-off already shows an empty buffer, so no wait is needed here.
  assert.partialDeepStrictEqual(await ask('setContextMemoryEnabled', false), {
    enabled: false,
    status: { active: false, bufferCount: 0 },
  });
  assert.equal(host.liveSessionId(), sessionId);
});

test('the panel refuses another region without its key, and nothing is sent, stored or switched on unconfirmed', async (t) => {
  const { ask, platform, standIns } = await contextHost(t);
  // Starts from the connection that the host has saved and changes only the named fields, so each
  // refusal has a single cause.
  const save = (difference: object) => ask('saveContextMemoryConnection', { ...CONNECTION, ...difference });
  const endpoint = CONNECTION.endpoint.replace('dashscope', 'dashscope-us');
  await assert.rejects(save({ endpoint, apiKey: '' }), /请重新填写独立文本 API Key/);
  await assert.rejects(save({ model: 'qwen-plus' }), /固定千问文本模型/);
  // An empty key is accepted here because the endpoint is the saved one; the same empty key with
  // the other region was refused above.
  assert.equal((await save({ apiKey: '' })).canceled, false);
  standIns.text.faults.push('no-facts');
  await assert.rejects(ask('testContextMemoryConnection'), /文本接口检查未通过/);

  // From here on each dialog gets its default button, which declines. A declined save and a
  // declined switch-on resolve with the unchanged state, while a declined check rejects.
  platform.dialogs.answer = ({ defaultButton }) => defaultButton;
  assert.partialDeepStrictEqual(await save({ endpoint }), {
    canceled: true,
    configuration: { endpoint: CONNECTION.endpoint },
  });
  await assert.rejects(ask('testContextMemoryConnection'), /已取消真实接口检查/);
  // The setup left the memory on, so without this switch-off the declined switch-on below would
  // still report `enabled: true`.
  await ask('setContextMemoryEnabled', false);
  assert.equal((await ask('setContextMemoryEnabled', true)).enabled, false);
  // The one request is the check that failed with `no-facts`. The refused saves and the declined
  // check sent none.
  assert.equal(standIns.text.requests.length, 1);
  assert.partialDeepStrictEqual(await ask('removeContextMemoryConnection'), { enabled: false, configured: false });
  await assert.rejects(ask('setContextMemoryEnabled', true), /请先保存独立文本接口/);
});

test('an open question holds off a start, and a new sign-in voids its answer', async (t) => {
  const { ask, start, platform } = await contextHost(t);
  // This runs while the question is still open: first a start is tried, then the sign-in is
  // replaced, and only then is the answer given. It therefore belongs to a sign-in that has ended.
  platform.dialogs.answer = async () => {
    await assert.rejects(start(), /请先完成或取消本场记忆设置/);
    await ask('logoutMembership');
    await ask('loginMembership', DEMO_LOGIN);
    return 1;
  };
  await assert.rejects(ask('setContextMemoryEnabled', true), /状态已变化/);
});

test("another account's opt-in does not count", async (t) => {
  const { ask, start, services } = await contextHost(t);
  // The setup has opted in, so only the owner's hash is replaced and the other settings are
  // carried over. The switch-on then belongs to somebody else, and the session starts with the
  // memory idle.
  services.settings.saveSettings({ ...services.settings.current(), contextMemoryOwnerHash: 'a'.repeat(64) }, true);
  await start();
  assert.partialDeepStrictEqual(await ask('getContextMemoryConfiguration'), {
    enabled: false,
    status: { active: false, state: 'idle' },
  });
});

test('a standby session goes on with what was gathered, and the stop forgets it', async (t) => {
  const { ask, goLive, say, status, platform } = await contextHost(t);
  const previousSessionId = await goLive({ provider: 'volcengine' });
  await say(previousSessionId, '杯身是不锈钢');
  // This stop reason keeps the buffer for a standby; the plain stop further down empties it.
  await ask('stopRuntime', 'provider_failover_primary_stop');
  // The standby start needs the token from this answer, so the order is stop, confirm, start.
  const boundary = await platform.window('main')!.request('confirmProviderFailoverBoundary', { previousSessionId });
  const standby = await goLive({
    fallbackUsed: true,
    failoverReasonCode: 'runtime_primary_rapid_close',
    previousSessionId,
    failoverConfirmationToken: String(asRecord(boundary).confirmationToken),
  });
  await say(standby, '杯盖是蓝色');
  // One sentence comes from each session: the standby added to the buffer instead of beginning a
  // new one.
  assert.partialDeepStrictEqual(await status(), { state: 'ready', bufferCount: 2 });
  await ask('stopRuntime');
  assert.partialDeepStrictEqual(await status(), { state: 'idle', active: false });
  await goLive();
  assert.equal((await status()).bufferCount, 0);
});

test('what the vault answers at the start decides the state, and the session runs all the same', async (t) => {
  const { ask, start, services, pushed, host } = await contextHost(t);
  const vault = services.credentialVault;
  // Holds the vault's answer back until the session is live and the memory is switched off, then
  // hands over a usable connection. That late answer must not bring the memory back. The case
  // stands last because it leaves the memory off.
  const switchOffMeanwhile = async () => {
    await until(() => host.liveSessionId());
    await ask('setContextMemoryEnabled', false);
    return CONNECTION;
  };
  const cases = [
    ['unconfigured', async () => null],
    ['failed', () => Promise.reject(new Error('undecryptable'))],
    ['disabled', switchOffMeanwhile],
  ] as const;
  for (const [state, answer] of cases) {
    const answered = Promise.withResolvers<void>();
    // Replaces a single reading of the text key. Other names go to the real vault, which is put
    // back before the answer is given, so later readings are ordinary ones. `finally` lets the
    // test go on after a rejection as well.
    const get = (name: string) => {
      if (name !== 'context-text') return vault.get(name);
      Object.assign(services, { credentialVault: vault });
      return answer().finally(answered.resolve);
    };
    Object.assign(services, { credentialVault: { ...vault, get } });
    const { id } = await start();
    await answered.promise;
    // The host waits for the same answer as the test, so it gets one more turn to push its status
    // before the last push is read.
    await nextTurn();
    assert.partialDeepStrictEqual(pushed('onContextMemoryStatus').at(-1), { state, active: false });
    assert.equal(host.liveSessionId(), id);
    await ask('stopRuntime');
  }
});

test("a switch ends the feed of the product before it, and a withdrawn product's texts are dropped", async (t) => {
  const { ask, goLive, status, approvedProduct, services } = await contextHost(t);
  const { productKnowledgeStore: products, contextMemory } = services;
  const cup = approvedProduct('青云杯', ['内胆是陶瓷', '杯盖防漏']);
  const pot = approvedProduct('白鹭壶', ['壶身是玻璃', '壶嘴防尘', '把手防烫']);
  await goLive();
  // Nothing is awaited between the two switches, so the pot becomes current while the cup's feed
  // has only handed over its first text.
  for (const id of [cup, pot]) {
    products.switchCurrentProduct(id);
    contextMemory.syncLiveContextProductSources();
  }
  // Five is the cup's name plus the pot's name and three texts. `>=` keeps a larger count from
  // hanging the wait; the last assertion would then show the cup's surplus.
  await until(async () => (await status()).bufferCount >= 5);
  // Withdrawing the pot removes its four entries from the buffer, and 5 - 4 leaves the cup's name.
  products.disable(pot, { reason: '下架' });
  await ask('clearCurrentProduct');
  assert.equal((await status()).bufferCount, 1, "only the cup's name had been fed");
});
