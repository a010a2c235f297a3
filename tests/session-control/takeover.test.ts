// The standby takeover, and the end of a source-witness run: the two stops that are not ordinary.
import assert from 'node:assert/strict';
import { existsSync, realpathSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { readJson } from '../../desktop/src/base/durable-json.ts';
import { temporaryFolder } from '../../desktop/src/base/testing/temporary-folder.ts';
import { startedHost } from '../../desktop/src/host/testing/started-host.ts';
import { asRecord } from '../../desktop/src/shared/values.ts';
import { sessionHost } from './session-host.ts';

/**
 * Stopping with this reason leaves a switch to the standby open, where a stop with 'user' ends the
 * session for good.
 */
const PRIMARY_STOP = 'provider_failover_primary_stop';
const STANDBY = { fallbackUsed: true, failoverReasonCode: 'runtime_primary_rapid_close' } as const;
const runId = 'source-witness-20261220T165800Z-0123456789abcdef';

/**
 * Starts a volcengine session and stops it for a takeover, so the host counts as busy although
 * nothing runs. `standby` holds the fields of a start that names the old session; the confirmation
 * token is left out and must be added by the test.
 */
async function stoppedPrimary(t: TestContext) {
  const run = await sessionHost(t, 'byok');
  const { id: previousSessionId } = await run.start({ provider: 'volcengine' });
  await run.ask('stopRuntime', PRIMARY_STOP);
  const send = (kind: string, role: 'main' | 'overlay' = 'main') =>
    run.platform.window(role)!.request(kind, { previousSessionId });
  return { ...run, send, standby: { ...STANDBY, previousSessionId } };
}

test('a confirmed standby takes over the lease and the working memory', async (t) => {
  const run = await stoppedPrimary(t);
  const { send, standby, start } = run;
  const confirm = async () => String(asRecord(await send('confirmProviderFailoverBoundary')).confirmationToken);
  assert.equal(run.services.sessionControl.isRuntimeBusy(), true);
  // A plain start and a standby start without a token are both refused, each with its own message,
  // so the switch can't be skipped either way.
  await assert.rejects(start(), /存在尚未完成的备用切换/);
  await assert.rejects(start(standby), /尚未确认备用接管的句子边界/);
  await assert.rejects(send('confirmProviderFailoverBoundary', 'overlay'), /只允许由主控制窗口/);
  // A real confirmation comes first, so that 'guess' is refused for being the wrong token and not
  // because nothing was confirmed.
  await confirm();
  await assert.rejects(start({ ...standby, failoverConfirmationToken: 'guess' }), /备用接管确认无效/);

  const request = await run.request({ ...standby, failoverConfirmationToken: await confirm() });
  // The overlay is refused although the token is valid, and the same request then succeeds below,
  // so the refusal has not used the token up.
  await assert.rejects(run.platform.window('overlay')!.request('startRuntime', request), /只允许由主控制窗口/);
  assert.equal((await run.ask('startRuntime', request)).fallbackUsed, true);
  // One lease and one event after two starts: the standby carries on with what the primary had.
  assert.equal(run.service.state.leases.length, 1);
  assert.equal(run.pushed('onBusinessAssistantEvent').length, 1);
  // A transfer that fails writes a record with this prefix, as the next tests show, so an empty
  // list means the memory went over.
  assert.deepEqual(await run.records(/^memory\.provider_failover/), []);
  await run.ask('stopRuntime');
  run.assertNothingLeft();
  // The standby's own stop has closed the switch, so the same fields now fail for want of an old
  // session.
  await assert.rejects(start(standby), /没有可供千问备用接管的豆包旧会话/);
});

/**
 * The store can fail by answering that nothing was transferred or by throwing, which is all
 * `assert.fail` is used for here. Each key is also the end of the expected record type, as in
 * `memory.provider_failover_transfer_missing`.
 */
const failedTransfers = {
  missing: () => ({ transferred: false, active: true }),
  warning: () => assert.fail('the store is locked'),
};
for (const [outcome, transferSession] of Object.entries(failedTransfers))
  test(`a standby goes on after a ${outcome} transfer of the working memory`, async (t) => {
    const run = await sessionHost(t, 'byok');
    const { start, stop } = run.withPorts(({ memory }) => ({ memory: { ...memory, transferSession } }));
    const { id: previousSessionId } = await start(await run.request({ provider: 'volcengine' }));
    await stop(PRIMARY_STOP);
    const confirm = run.services.sessionControl.unbridgedRequests.confirmProviderFailoverBoundary!;
    const failoverConfirmationToken = String(asRecord(await confirm.handle({ previousSessionId })).confirmationToken);
    // This start has to succeed: a failed transfer costs the working memory, not the takeover.
    await start(await run.request({ ...STANDBY, previousSessionId, failoverConfirmationToken }));
    assert.partialDeepStrictEqual(await run.records(/^memory\.provider_failover/), [
      { type: `memory.provider_failover_transfer_${outcome}` },
    ]);
    await stop('user');
    run.assertNothingLeft();
  });

test('an abort clears the old working memory, once', async (t) => {
  const { send, services } = await stoppedPrimary(t);
  assert.deepEqual(await send('abortProviderFailover'), { cleared: true, correctionCount: 0 });
  assert.equal(services.sessionControl.isRuntimeBusy(), false);
  // A second abort finds no open switch to match and is refused, instead of being answered as
  // another success.
  await assert.rejects(send('abortProviderFailover'), /待清理会话与当前备用切换不匹配/);
});

test('an ordinary stop calls a takeover off, and says so when its memory stays behind', async (t) => {
  const run = await sessionHost(t, 'byok');
  // The mock wraps the real `endSession`, so calls go through to the store unless a test replaces
  // one.
  const endSession = t.mock.fn(run.services.memoryStore.endSession);
  const { start, stop } = run.withPorts(({ memory }) => ({ memory: { ...memory, endSession } }));
  await start(await run.request({ provider: 'volcengine' }));
  await stop(PRIMARY_STOP);
  // Set only after the primary stop, so that the one failure hits the clean-up of the old session.
  endSession.mock.mockImplementationOnce(() => assert.fail('the store is locked'));
  await assert.rejects(stop('user'), /旧会话记忆清理失败/);
  // The failed clean-up keeps the host busy. The next stop reaches the real `endSession` again and
  // finishes the work.
  assert.equal(run.services.sessionControl.isRuntimeBusy(), true);
  await stop('user');
  run.assertNothingLeft();
});

test('a source-witness run ends by itself once the window has acknowledged a finished stop', async (t) => {
  const metricsPath = join(realpathSync(temporaryFolder(t)), `${runId}.session-metrics.json`);
  const env = { INKRIVER_SOURCE_WITNESS_RUN_ID: runId, INKRIVER_SOURCE_WITNESS_METRICS_PATH: metricsPath };
  const { ask, start, clock, platform, host, log, userData } = await sessionHost(t, 'byok', { env });
  const acknowledge = () => ask('completeSourceWitnessStop');
  assert.partialDeepStrictEqual(await acknowledge(), { reasonCode: 'stop-not-durable' });
  await start();
  assert.partialDeepStrictEqual(await acknowledge(), { reasonCode: 'runtime-still-active' });
  await ask('stopRuntime');
  // Both are sent before either is answered. `Promise.all` keeps their order, so the first one
  // counts and the second is told that it is a duplicate.
  assert.partialDeepStrictEqual(await Promise.all([acknowledge(), acknowledge()]), [
    { duplicate: false },
    { duplicate: true },
  ]);
  // The answers come before the quit, which waits for the clock; advancing it by 0 runs what is
  // already due.
  assert.equal(host.quitting, false);
  await clock.advance(0);
  await platform.exited;

  const stamped = log().filter(({ detail }) => asRecord(asRecord(detail).sourceWitness).runId === runId);
  assert.deepEqual(
    stamped.map(({ type }) => type),
    ['app.ready', 'runtime.started', 'runtime.stopped'],
  );
  assert.partialDeepStrictEqual(readJson(metricsPath, null), {
    snapshot: { sourceWitness: { runId }, evidenceBoundary: { collectorState: 'completed' } },
  });
  // The metrics of such a run go to its own file, and the ordinary one is not written.
  assert.equal(existsSync(join(userData, 'session-metrics-latest.json')), false);
});

test('a source-witness run without a file of its own does not start', async (t) => {
  // The run id is set without a metrics path, which must end the process with code 1.
  const { platform, process } = await startedHost(t, { env: { INKRIVER_SOURCE_WITNESS_RUN_ID: runId } });
  await platform.exited;
  assert.equal(process.exitCode, 1);
  assert.match(process.printed.join(''), /SOURCE_WITNESS_METRICS_PATH_REQUIRED/);
});

test('an ordinary run ignores the acknowledgement', async (t) => {
  const { ask, start } = await sessionHost(t, 'byok');
  await start();
  await ask('stopRuntime');
  // The stop is finished, as in the run above, so only the absent run id accounts for this answer.
  assert.partialDeepStrictEqual(await ask('completeSourceWitnessStop'), { reasonCode: 'not-source-witness' });
});
