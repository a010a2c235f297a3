/*
 * Checks how a start request becomes a session record, how a session's times and numbers are
 * formed, and how concurrent stops share one run. Clocks are passed in as functions, so ids and
 * times can be compared exactly. The stop coordinator is tested on its own, without a session.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createRuntimeState, createSingleFlightStopCoordinator } from './runtime-state.ts';

/**
 * Pairs of a request and the fields to expect; other fields aren't compared. The unknown mode
 * "loud" falls back to original output, which overrides the requested provider. The number 1
 * doesn't count as true.
 */
const records = [
  [{}, { provider: 'none', standbyProvider: 'none', outputMode: 'original', targetLanguage: 'en', proxyKind: 'unset' }],
  [
    { outputMode: 'loud', provider: 'qwen', fallbackUsed: true },
    { provider: 'none', fallbackUsed: false },
  ],
  [
    { outputMode: 'voice', provider: 'volcengine', proxyKind: 'https' },
    { provider: 'volcengine', proxyKind: 'https' },
  ],
  [
    { outputMode: 'subtitles', provider: 'other', fallbackUsed: 1 },
    { provider: 'qwen', fallbackUsed: false },
  ],
  [
    { outputMode: 'voice', targetLanguage: 'x'.repeat(20), failoverReasonCode: 'y'.repeat(99) },
    { targetLanguage: 'x'.repeat(12), failoverReasonCode: 'y'.repeat(80) },
  ],
] as const;
// The slice only shortens the test's name; the whole request is used.
for (const [request, expected] of records)
  test(`records the start ${JSON.stringify(request).slice(0, 70)}`, () =>
    assert.partialDeepStrictEqual(createRuntimeState().start(request), expected));

test('holds one session at a time, and a refused start uses up no number', () => {
  // One constant function serves as both clocks, so the offset is 0 and the stop falls at 1000 ms,
  // one second past the epoch.
  const runtime = createRuntimeState(() => 1000);
  assert.equal(runtime.stop(), null);
  assert.equal(runtime.start().id, 'desktop-1000-1');
  assert.throws(() => runtime.start(), { message: '已有同传会话正在运行' });
  assert.partialDeepStrictEqual(runtime.stop(), { reason: 'user', stoppedAt: '1970-01-01T00:00:01.000Z' });
  assert.equal(runtime.snapshot(), null);
  // Same millisecond as before, so only the number tells the two ids apart.
  assert.equal(runtime.start().id, 'desktop-1000-2');
  assert.equal(runtime.stop('r'.repeat(200))?.reason.length, 80);
});

test('a session never ends before its start, even when the clock is set back', () => {
  let [wallMs, steadyMs] = [9_000_000, 0];
  const runtime = createRuntimeState(
    () => wallMs,
    () => steadyMs,
  );
  const { startedAt } = runtime.start();
  // The wall clock alone would give 1000 - 9,000,000, an end before the start. The offset taken at
  // the start gives 9,060,000 - 9,000,000 = 60,000.
  [wallMs, steadyMs] = [1000, 60_000];
  assert.equal(Date.parse(runtime.stop()!.stoppedAt) - Date.parse(startedAt), 60_000);
});

test('a second stop joins the first, and whoever resumes after it finds it over', async () => {
  const coordinator = createSingleFlightStopCoordinator<boolean>();
  const first = coordinator.stop(async () => coordinator.stopping);
  // `assert.fail` would throw if it were run, so this also proves that the second work is dropped.
  assert.equal(coordinator.stop(assert.fail), first);
  assert.equal(await first, true);
  assert.equal(coordinator.stopping, false);
});

test('a failed stop fails its waiters and is then forgotten', async () => {
  const coordinator = createSingleFlightStopCoordinator();
  // The work throws before it returns a promise, yet `stop` must still hand back a promise that
  // rejects.
  const stopping = coordinator.stop(() => assert.fail('broken'));
  await Promise.all([assert.rejects(stopping, /broken/), assert.rejects(coordinator.waitForStop(), /broken/)]);
  await coordinator.waitForStop();
});
