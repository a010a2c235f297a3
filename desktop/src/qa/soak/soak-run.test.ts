/*
 * Drives an in-memory host through a soak until it exits, then compares the exit code, the
 * evidence file and the log. One helper starts the host and produces evidence that would pass; the
 * tests submit it unchanged, altered or not at all. Time comes from a manual clock, so the
 * deadline is reached by advancing it. The tests await `platform.exited` before they read the exit
 * code, because the host ends on its own after the run settles.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, rmSync } from 'node:fs';
import { test, type TestContext } from 'node:test';
import { runCandidateSpeechQueueSoak } from '../../../ui/release/speech-queue-soak.ts';
import { pageFiles } from '../../host/windows/page-files.ts';
import { isolatedHost, readRecord } from '../testing/mode-hosts.ts';
import { prepareSoak, soakEvidenceIn } from '../testing/soak-fixture.ts';

const DURATION_MS = 100;
const prepare = (t: TestContext) =>
  isolatedHost(t, 'candidate-soak-1/profile', (profile) => prepareSoak(profile, DURATION_MS));

/** A host that waits for its page, and the evidence that a sound page would send. */
async function waitingSoak(t: TestContext) {
  const run = prepare(t);
  const host = await run.start();
  // The evidence comes from running the page's soak against the request that this host handed out,
  // so its runId and fixture match. Fixed memory figures are supplied because no browser is there
  // to measure.
  const evidence = await runCandidateSpeechQueueSoak((await run.ask('getBootstrap')).controlledCandidateSoak!, {
    readMemory: () => ({ available: true, usedJSHeapSize: 1, totalJSHeapSize: 2, jsHeapSizeLimit: 3 }),
  });
  // Overrides replace whole top-level fields: a change to `checks` drops all the other checks.
  const submit = (change?: object) => run.ask('submitPackagedCandidateSoak', { ...evidence, ...change });
  return { ...run, host, evidence, submit, evidencePath: soakEvidenceIn(run.profile) };
}

test('a passed soak is written once and ends with 0; the overlay and a second submission change nothing', async (t) => {
  const { platform, process, evidence, evidencePath, submit, clock, host, log } = await waitingSoak(t);
  // The refused overlay request doesn't use up the single submission, since the main page's own
  // one still succeeds below.
  await assert.rejects(platform.window('overlay')!.request('submitPackagedCandidateSoak', {}), /只能由主窗口/);
  // This stops at 60,099 ms, one short of the deadline of 100 + 60,000, so the host must still be
  // waiting.
  await clock.advance(DURATION_MS + 59_999);
  assert.equal(host.quitting, false);
  assert.equal(platform.window('main')?.visible, false);

  // Not awaited yet, so the second submission goes out while the first is still unanswered.
  const first = submit();
  await assert.rejects(submit({ outcome: 'FAIL' }), /只能提交一次/);
  assert.deepEqual(await first, { outcome: 'PASS', runId: evidence.runId });
  await platform.exited;
  assert.equal(process.exitCode, 0);
  assert.partialDeepStrictEqual(readRecord(evidencePath), {
    checks: { ...evidence.checks, mainProcessMemoryCollected: true },
    rendererEvidence: evidence,
    outcome: 'PASS',
  });
  assert.partialDeepStrictEqual(log(), [
    { type: 'candidate_soak.renderer_requested' },
    { type: 'candidate_soak.renderer_completed' },
  ]);
});

// Both changes are accepted as submissions: the page gets a reply and a file is written, but with
// FAIL. The endings further down leave no evidence at all.
for (const change of [{ outcome: 'FAIL' }, { checks: { queueBounded: 'true' } }])
  test(`${JSON.stringify(change)} is written as a failed soak, which ends with 1`, async (t) => {
    const { platform, process, evidencePath, submit } = await waitingSoak(t);
    assert.equal((await submit(change)).outcome, 'FAIL');
    await platform.exited;
    assert.equal(readRecord(evidencePath).outcome, 'FAIL');
    assert.equal(process.exitCode, 1);
  });

type Waiting = Awaited<ReturnType<typeof waitingSoak>>;
/**
 * Each entry ends the run by another route: refused evidence, a failed write, a lost page, the
 * deadline or a quit. The write fails because a folder already occupies the evidence path. The
 * silent page needs the full 60,100 ms.
 */
const endings: [string, (run: Waiting) => unknown][] = [
  ['an empty record', ({ ask }) => assert.rejects(ask('submitPackagedCandidateSoak', {}), /夹具或 runId 不匹配/)],
  ['another duration', ({ submit }) => assert.rejects(submit({ requestedDurationMs: 1 }), /证据边界非法/)],
  ['another code path', ({ submit }) => assert.rejects(submit({ productionPathExercised: [] }), /生产语音队列路径/)],
  ['a file that cannot be written', ({ submit, evidencePath }) => (mkdirSync(evidencePath), assert.rejects(submit()))],
  ['a dead page', ({ platform }) => platform.window('main')!.events.emit('pageGone', { reason: 'oom', exitCode: 1 })],
  ['a page that stays silent', ({ clock }) => clock.advance(DURATION_MS + 60_000)],
  ['an early quit', ({ platform }) => platform.lifecycle.quit()],
];
for (const [name, end] of endings)
  test(`${name} ends the soak with 1 and without evidence`, async (t) => {
    const run = await waitingSoak(t);
    await end(run);
    await run.platform.exited;
    assert.equal(run.process.exitCode, 1);
    // Even sound evidence must be refused once the run is over.
    await assert.rejects(run.submit());
    // An existence check wouldn't do here, because one ending leaves a folder at this path. An
    // unreadable record comes back empty in both cases.
    assert.deepEqual(readRecord(run.evidencePath), {});
    assert.ok(run.log().some(({ type }) => type === 'candidate_soak.renderer_failed'));
  });

test('a page that cannot be loaded ends the soak at once', async (t) => {
  const { platform, process, profile, start } = prepare(t);
  // The page must go before the start. The clock is never advanced here, so the exit can't come
  // from the deadline.
  rmSync(pageFiles(platform.lifecycle).mainPage);
  await start();
  await platform.exited;
  assert.equal(process.exitCode, 1);
  assert.equal(existsSync(soakEvidenceIn(profile)), false);
});
