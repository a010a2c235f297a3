// The blind test in a whole host, whose application folder is a small git repository.
import assert from 'node:assert/strict';
import { appendFileSync, cpSync, readFileSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { inRepository } from '../../desktop/scripts/repository.ts';
import { collectRuntimeArtifactBinding } from '../../desktop/scripts/runtime-source-binding.ts';
import { collectSourceInventory } from '../../desktop/scripts/write-source-freeze-manifest.ts';
import { approved, importRules, rule } from '../../desktop/src/business/testing/rules.ts';
import { builtAppPath } from '../../desktop/src/host/windows/testing/built-app-path.ts';
import { addApproved, cup, importAll, pan } from '../../desktop/src/product-knowledge/testing/products.ts';
import type { RuntimeStartMetadata } from '../../desktop/src/shared/session-control/start-and-stop.ts';
import { asRecord } from '../../desktop/src/shared/values.ts';
import { setUpChat } from '../public-chat/chat-host.ts';
import { sessionHost } from '../session-control/session-host.ts';
import { blindTestVariables, commitEverything, FIRST_SEGMENT, freezesIn } from './blind-test-tree.ts';

/**
 * Freezes sessions in a host whose application folder is committed to git, and checks what
 * evidence is written and when a freeze or a start is refused. The order in `blindHost` matters:
 * the sources are copied and committed, then both digests are taken, and only then does the host
 * start with them as its commitments, so a later change makes the folder differ. The tests start
 * sessions through `start`, which adds the declarations of an ordinary first start unless
 * `difference` replaces them, and then look at the freeze folders or the records.
 */
async function blindHost(t: TestContext) {
  const appPath = realpathSync(builtAppPath(t));
  for (const path of ['desktop/src/legal', 'package.json', 'package-lock.json', '.gitignore'])
    cpSync(inRepository(path), join(appPath, path), { recursive: true });
  symlinkSync(inRepository('desktop/scripts'), join(appPath, 'desktop/scripts'), 'junction');
  commitEverything(appPath);
  const { inventorySha256 } = collectSourceInventory(appPath);
  const env = blindTestVariables(inventorySha256, collectRuntimeArtifactBinding(appPath).runtimeArtifactSha256);
  const run = await sessionHost(t, 'byok', { appPath, env });
  return {
    ...run,
    appPath,
    start: async (difference?: RuntimeStartMetadata) => (await run.start({ ...FIRST_SEGMENT, ...difference })).id,
    freeze: (sessionId: string, sessionMemory: unknown = {}) =>
      run.ask('freezeBlindTestSegment', { sessionId, sessionMemory }),
    stopChecks: async () => (await run.records(/post_run_binding_checked/)).map(({ detail }) => detail),
  };
}

test('filled stores are frozen once for a session, and again for the standby that takes over', async (t) => {
  const { ask, services, platform, appPath, start, freeze, records } = await blindHost(t);
  // The stores are filled before the start, so the freeze has real content to cover. The check
  // near the end of the test makes sure that this content does not show in the evidence.
  await setUpChat(ask);
  await ask('upsertMemory', { sourceText: '青云杯', targetText: 'Qingyun Cup', targetLanguage: 'en' });
  addApproved(services.productKnowledgeStore, cup);
  importAll(services.productKnowledgeStore, [pan]);
  importRules(services.marketComplianceStore, 'demo', [rule('miracle', approved)]);
  await ask('setCurrentProduct', { id: cup.id });
  assert.equal((await ask('getBootstrap')).blindTestRequired, true);

  const sessionId = await start({ provider: 'volcengine' });
  const memory = await ask('getMemorySessionContext', { targetLanguage: 'en', sessionId });
  assert.equal(memory.phrases.青云杯, 'Qingyun Cup');
  // Two requests for one session run together: one makes the freeze, and the other joins it and is
  // told that it is a duplicate.
  const [first, joined] = await Promise.all([freeze(sessionId, memory), freeze(sessionId, memory)]);
  assert.ok(first.enabled && !first.duplicate);
  // The last request brings an empty memory and still gets the first freeze back, so a later
  // context cannot replace the frozen one.
  for (const answer of [joined, await freeze(sessionId)]) assert.deepEqual(answer, { ...first, duplicate: true });
  const stored = readFileSync(join(platform.lifecycle.userData(), 'session-metrics-latest.json'), 'utf8');
  assert.ok(stored.includes(first.sha256), 'the metrics on disk name the freeze');

  await ask('stopRuntime', 'provider_failover_primary_stop');
  // The main window confirms the change of provider and returns a token. The standby's start has
  // to bring it along with the id of the stopped session.
  const confirmation = await platform
    .window('main')!
    .request('confirmProviderFailoverBoundary', { previousSessionId: sessionId });
  const standbyId = await start({
    previousSessionId: sessionId,
    fallbackUsed: true,
    failoverReasonCode: 'runtime_primary_rapid_close',
    failoverConfirmationToken: String(asRecord(confirmation).confirmationToken),
    priorSegmentBlindSampleMayHaveBeenObserved: true,
  });
  await freeze(standbyId, memory);

  const freezes = freezesIn(appPath);
  // The pattern cuts off the path and the 24 hexadecimal digits, which leaves the segment's number
  // and its provider.
  assert.deepEqual(
    freezes.map(({ directory }) => directory.replace(/.*blind-test-h1-[0-9a-f]{24}-/, '')),
    ['segment-000-volcengine', 'segment-001-qwen'],
  );
  assert.partialDeepStrictEqual(
    freezes.map(({ evidence }) => evidence),
    [
      { providerSelection: { reason: 'initial_preflight_selection' }, publicChatStartDispatchedBeforeFreeze: true },
      { providerSelection: { reason: 'runtime_primary_rapid_close' }, gitWorktreeClean: true },
    ],
  );
  // Neither the remembered phrase, a product's name nor the room may be readable in the evidence.
  assert.doesNotMatch(JSON.stringify(freezes), /Qingyun|保温杯|shop\.one|stand-in/);
  // Three records: the first freeze, the check at the first stop, and the second freeze. The
  // standby is still running, so its own check is not there yet.
  assert.partialDeepStrictEqual(await records(/^blind_test/), [
    { type: 'blind_test.freeze_created', detail: { freezeSha256: first.sha256 } },
    { detail: { postRunBindingVerified: true, currentSegmentBlindSampleMayHaveBeenObserved: true } },
    { type: 'blind_test.freeze_created', detail: { segmentIndex: 1 } },
  ]);
});

test('other code or a broken repository is refused before any lease, and a later start tries again', async (t) => {
  const run = await blindHost(t);
  // A new file in the folder changes the source identity, an extra built page changes the runtime
  // identity, and a broken configuration makes git itself fail.
  const faults = [
    ['new-file.ts', /源码身份与启动承诺不一致/],
    ['desktop/build/pages/extra.js', /运行产物身份与启动承诺不一致/],
    ['.git/config', /git/],
  ] as const;
  for (const [path, refusal] of faults) {
    writeFileSync(join(run.appPath, path), '[');
    await assert.rejects(run.start(), refusal);
    // Removing the file is enough in all three rounds. The first two paths were new, and git falls
    // back to its defaults when a repository has no `config` file.
    rmSync(join(run.appPath, path));
  }
  assert.deepEqual(run.service.state.leases, []);
  await run.start();
});

test('a bad request, a stop and an open microphone each keep a session from being frozen', async (t) => {
  const { ask, appPath, start, freeze, stopChecks } = await blindHost(t);
  const sessionId = await start();
  // Exactly two fields are accepted: nothing at all, a missing memory and an additional field,
  // even an empty one, get the same refusal.
  for (const request of [null, { sessionId }, { sessionId, sessionMemory: {}, sampleText: '' }])
    await assert.rejects(ask('freezeBlindTestSegment', request), /只接受会话标识和开麦前上下文/);
  await assert.rejects(freeze('desktop-1-1'), /与当前真实运行会话不一致/);
  await assert.rejects(freeze(sessionId, []), /缺少开麦前本场上下文/);
  // The name of the field decides, so an empty `apiKey` is refused as well.
  await assert.rejects(freeze(sessionId, { apiKey: '' }), /包含禁止的凭据字段/);
  // The freeze is asked for first, and the stop overtakes it while it is still at work. It must
  // then fail and leave no folder behind, which the next check confirms.
  await Promise.all([assert.rejects(freeze(sessionId), /冻结期间会话已停止或切换/), ask('stopRuntime')]);
  assert.deepEqual(freezesIn(appPath), []);

  const lateId = await start();
  // The recorded event alone marks the microphone as open. From then on a freeze could no longer
  // prove what was fixed before the first sound.
  await ask('recordEvent', { type: 'microphone.started', detail: { sampleRate: 48_000, targetSampleRate: 16_000 } });
  await assert.rejects(freeze(lateId), /未能绑定当前会话指标/);
  // A single space changes the folder's identity during the second session. Its check at the stop
  // therefore reports false, while that of the first session reported true.
  appendFileSync(join(appPath, 'package.json'), ' ');
  await ask('stopRuntime');
  assert.partialDeepStrictEqual(await stopChecks(), [
    { postRunBindingVerified: true, currentSegmentBlindSampleMayHaveBeenObserved: false },
    { postRunBindingVerified: false, currentSegmentBlindSampleMayHaveBeenObserved: false },
  ]);
});

test('a freeze fails when the metrics cannot be saved', async (t) => {
  const { userData, start, freeze } = await blindHost(t);
  const metricsFile = join(userData, 'session-metrics-latest.json');
  const sessionId = await start();
  // A folder takes the place of the metrics file, so the file cannot be written. The file has to
  // go first, because a folder cannot be copied over it, and the session is already running, so
  // only the freeze meets the obstacle.
  rmSync(metricsFile, { force: true });
  cpSync(inRepository('desktop/src/legal'), metricsFile, { recursive: true });
  await assert.rejects(freeze(sessionId), /会话指标未能持久化/);
});
