import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import type { RequestFault } from '../../../stand-ins/membership/state.ts';
import { until } from '../base/testing/until.ts';
import { OFFLINE_GRACE_MS } from './lease.ts';
import { IDLE_REFRESH_MS, type MembershipClientOptions } from './membership-client.ts';
import { DEMO_LOGIN, OTHER_LOGIN, signedInMember } from './testing/member.ts';

const REQUEST = { model: 'seed-liveinterpret-2.0', target_language: 'en' };
const HEARTBEAT = 'POST translation-sessions/:id/heartbeat';
/**
 * One heartbeat interval. It equals the 15 seconds that the lease falls back to when the reply has
 * no usable interval, as with the bare `{"id":1}` below.
 */
const INTERVAL_MS = 15_000;

async function translating(t: TestContext, options?: Partial<MembershipClientOptions>) {
  const member = await signedInMember(t, options);
  const lease = await member.client.startTranslation(REQUEST);
  // Clears `translation-started`, so that the first `beatAfter` returns only what the heartbeat
  // caused.
  member.takeEvents();

  /** Lets time pass and gives what the one heartbeat in it led to. */
  async function beatAfter(durationMs = INTERVAL_MS): Promise<string[]> {
    member.clock.tick(durationMs);
    // The answer comes some time after the tick, so this waits for an event. A heartbeat that
    // emits nothing cannot be tested through here.
    await until(() => member.events.length);
    return member.takeEvents();
  }
  return { ...member, lease, beatAfter };
}

test('a lease beats until it is ended, and no idle refresh runs beside it', async (t) => {
  const { client, clock, state, beatAfter, takeEvents, requestsTo } = await translating(t);
  // However many intervals the second tick spans, it sends one request: while that is unanswered,
  // further beats are only counted. Hence the 2 heartbeats below.
  assert.deepEqual([await beatAfter(), await beatAfter(IDLE_REFRESH_MS)], [['heartbeat'], ['heartbeat']]);
  assert.deepEqual(await client.endTranslation('x'.repeat(90)), { ended: true, serverConfirmed: true });
  // The second end finds no lease, so it confirms nothing and emits nothing. The reason of the
  // first was cut from 90 characters to 80.
  assert.deepEqual(await client.endTranslation(), { ended: true, serverConfirmed: false });
  assert.deepEqual(takeEvents(), [`translation-ended ${'x'.repeat(80)}`]);
  assert.partialDeepStrictEqual(state.leases, [{ heartbeats: 2, active: false, endReason: 'x'.repeat(80) }]);
  assert.equal(requestsTo('GET membership/status'), 0);
  assert.equal(clock.pendingTimers, 1, 'only the idle refresh is left');
});

// An empty body, a bare word and a JSON null all count as an answer, whereas the `<html>` among
// the service faults below does not.
for (const confirmation of [{ raw: '', status: 204 }, { raw: 'OK' }, { raw: 'null' }])
  test(`the service may answer a heartbeat and an end with ${JSON.stringify(confirmation)}`, async (t) => {
    const { client, state, beatAfter } = await translating(t);
    state.next[HEARTBEAT] = confirmation;
    assert.deepEqual(await beatAfter(), ['heartbeat']);
    state.next['POST translation-sessions/:id/end'] = confirmation;
    assert.deepEqual(await client.endTranslation(), { ended: true, serverConfirmed: true });
  });

test('a service that counts its leases begins with 1, and a restart ends the lease that was left open', async (t) => {
  const { client, state, restart, beatAfter, takeEvents } = await translating(t);
  await client.endTranslation();
  takeEvents();
  state.next['POST translation-sessions'] = { raw: '{"id":1}' };
  assert.equal((await client.startTranslation(REQUEST)).id, '1');
  takeEvents();
  state.leases[1] = { ...state.leases[1]!, id: '1' };
  assert.deepEqual(await beatAfter(), ['heartbeat']);
  await (await restart()).startTranslation(REQUEST);
  assert.deepEqual(
    state.leases.map(({ active }) => active),
    [false, false, true],
  );
});

test('a doubled start shares the lease and cannot end it', async (t) => {
  const { client, state } = await signedInMember(t);
  // The first call creates the lease and the second joins the start in progress, while `later`
  // finds the lease already held. Only the creator's `abandon` may end it.
  const [first, joined] = await Promise.all([client.startTranslation(REQUEST), client.startTranslation(REQUEST)]);
  const later = await client.startTranslation(REQUEST);
  await joined.abandon('runtime_start_failed');
  await later.abandon('runtime_start_failed');
  assert.deepEqual([joined.id, later.id, state.leases.length], [first.id, first.id, 1]);
  assert.equal(state.leases[0]!.active, true);

  await first.abandon('runtime_start_failed');
  assert.equal(state.leases[0]!.endReason, 'runtime_start_failed');
  await client.startTranslation(REQUEST);
  // A new lease is held by now. `abandon` compares the held lease with its own, so this late call
  // does nothing.
  await first.abandon('too late');
  assert.equal(client.snapshot().activeTranslation, true);
});

test('a start during an end waits for it and gets a lease of its own', async (t) => {
  const { client, lease, holdAnswer, takeEvents } = await translating(t);
  const answer = holdAnswer('POST translation-sessions/:id/end');
  // The end must be called first. It lets go of the lease at once, so the start finds none to
  // share and waits for the end's answer.
  const [, next] = [client.endTranslation('user'), client.startTranslation(REQUEST)];
  await answer.arrived();
  answer.release();
  assert.notEqual((await next).id, lease.id);
  assert.deepEqual(takeEvents(), ['translation-ended user', 'translation-started']);
});

test('a heartbeat that is answered after the end says nothing', async (t) => {
  const { client, clock, state, holdAnswer, takeEvents } = await translating(t);
  state.accounts[0]!.membership.status = 'EXPIRED';
  const answer = holdAnswer(HEARTBEAT);
  clock.tick(INTERVAL_MS);
  await answer.arrived();
  await client.endTranslation('user');
  answer.release();
  // No event will come to wait for, because the answer belongs to a lease no longer held. The test
  // waits until only the idle refresh timer is left.
  await until(() => clock.pendingTimers === 1);
  assert.deepEqual(takeEvents(), ['translation-ended user']);
});

test('with the service stopped the lease lasts through the grace and no longer', async (t) => {
  const { client, clock, service, beatAfter } = await translating(t);
  await beatAfter();
  // The grace runs from the last answered heartbeat, which was just now, and not from the first
  // one that fails.
  const graceEnd = new Date(clock.now() + OFFLINE_GRACE_MS).toISOString();
  await service.close();
  assert.deepEqual(await beatAfter(), ['grace']);
  // This tick adds 118 missed beats to the first, so 119 × 15 s = 1785 s of the 1800 s are used
  // and 15 s remain. The next beat is the 120th and leaves nothing.
  assert.deepEqual(await beatAfter(OFFLINE_GRACE_MS - 2 * INTERVAL_MS), ['grace']);
  assert.partialDeepStrictEqual(client.snapshot(), { offlineGraceUntil: graceEnd, activeTranslation: true });
  assert.deepEqual(await beatAfter(), ['finish-current-sentence-and-stop offline_grace_ended']);
  // The end of the grace stops the translation but leaves the member signed in.
  assert.partialDeepStrictEqual(client.snapshot(), { authenticated: true, activeTranslation: false });
});

test("one lost heartbeat ends no sale when the computer's clock is set meanwhile", async (t) => {
  let clockMs = Date.UTC(2026, 10, 1);
  const { client, state, beatAfter } = await translating(t, { now: () => clockMs });
  // The computer's clock jumps an hour ahead, then two hours back. The timers run on
  // `member.clock`, so one missed beat still costs only 15 seconds of grace.
  for (const byMs of [2 * OFFLINE_GRACE_MS, -4 * OFFLINE_GRACE_MS]) {
    clockMs += byMs;
    state.next[HEARTBEAT] = { drop: true };
    assert.deepEqual(await beatAfter(), ['grace']);
    // The injected clock does not move with the tick, so the grace ends 1785 seconds after the
    // time it was set to. The answered beat that follows restores the full grace.
    const graceEnd = new Date(clockMs + OFFLINE_GRACE_MS - INTERVAL_MS).toISOString();
    assert.equal(client.snapshot().offlineGraceUntil, graceEnd);
    assert.deepEqual(await beatAfter(), ['heartbeat']);
  }
});

/**
 * None of these is in the list of refusals that end a sale. That includes proper error codes and a
 * code the client has never heard of.
 */
const serviceFaults: RequestFault[] = [
  { drop: true },
  { raw: '<html>' },
  { code: 'SERVICE_UNAVAILABLE', status: 503 },
  { code: 'RATE_LIMITED' },
  { code: 'INVALID_REQUEST' },
  { code: 'SOMETHING_NEW', status: 409 },
];
for (const fault of serviceFaults)
  test(`${JSON.stringify(fault)} does not end a live sale`, async (t) => {
    const { client, state, beatAfter } = await translating(t);
    state.next[HEARTBEAT] = fault;
    assert.deepEqual([await beatAfter(), await beatAfter()], [['grace'], ['heartbeat']]);
    assert.equal(client.snapshot().offlineGraceUntil, null);
  });

/**
 * The second item holds the events expected before the stop. `ACCOUNT_FROZEN` is not a refusal of
 * the sale itself: it ends the lease through the loss of the sign-in, so `session-lost` comes
 * first.
 */
const endings = [
  ['LEASE_INACTIVE', []],
  ['MEMBERSHIP_EXPIRED', []],
  ['WALLET_INSUFFICIENT', ['wallet-insufficient WALLET_INSUFFICIENT']],
  ['ACCOUNT_FROZEN', ['session-lost ACCOUNT_FROZEN']],
] as const;
for (const [code, before] of endings)
  test(`${code} stops the translation`, async (t) => {
    const { client, state, beatAfter } = await translating(t);
    state.next[HEARTBEAT] = { code };
    assert.deepEqual(await beatAfter(), [...before, `finish-current-sentence-and-stop ${code}`]);
    assert.equal(client.snapshot().activeTranslation, false);
  });

test('a sign-in elsewhere cuts the running lease, and bars no later sale, also after another member', async (t) => {
  const { client, otherInstallation, beatAfter } = await translating(t);
  await (await otherInstallation()).login(DEMO_LOGIN);
  assert.deepEqual(await beatAfter(), [
    'session-lost SESSION_REPLACED',
    'finish-current-sentence-and-stop SESSION_REPLACED',
  ]);
  await client.login(OTHER_LOGIN);
  await client.logout();
  await client.login(DEMO_LOGIN);
  // The starts from here on have no assertion because a rejection alone fails the test.
  await client.startTranslation(REQUEST);
  // Without a sign-out between them.
  await client.login(DEMO_LOGIN);
  await client.startTranslation(REQUEST);
});

test('what the service did not hear is ended before the next start, also by the next run', async (t) => {
  const { client, state, restart } = await translating(t);
  state.next['POST translation-sessions/:id/end'] = { code: 'SERVICE_UNAVAILABLE', status: 503 };
  assert.deepEqual(await client.endTranslation('user'), { ended: true, serverConfirmed: false });
  // The service grants this lease but its answer is lost. With the failed end before it, two
  // leases are now unsettled, and the restarted client must end both before its own start, which
  // gives the three states below.
  state.next['POST translation-sessions'] = { drop: true };
  await assert.rejects(client.startTranslation(REQUEST), { code: 'MEMBERSHIP_UNREACHABLE' });
  await (await restart()).startTranslation(REQUEST);
  assert.deepEqual(
    state.leases.map(({ active }) => active),
    [false, false, true],
  );
});

test('a service that knows no "retire" gives the next lease once it has closed the silent one', async (t) => {
  const { client, clock, state } = await signedInMember(t);
  state.knowsRetire = false;
  state.next['POST translation-sessions'] = { drop: true };
  await assert.rejects(client.startTranslation(REQUEST), { code: 'MEMBERSHIP_UNREACHABLE' });
  // The lost start may have left a lease behind, and without "retire" the client cannot end it.
  // The service therefore refuses until enough silent time has passed.
  await assert.rejects(client.startTranslation(REQUEST), { code: 'ACTIVE_TASK_CONFLICT' });
  clock.tick(180_000);
  await client.startTranslation(REQUEST);
});

// A refusal with a code tells the client that no lease was opened, unlike a dropped answer, so the
// next start has nothing to clear up first.
test('a start that was refused leaves nothing to retire', async (t) => {
  const { client, state, requestsTo } = await signedInMember(t);
  for (const fault of [{ code: 'MEMBERSHIP_EXPIRED' }, { code: 'RATE_LIMITED', status: 429 }]) {
    state.next['POST translation-sessions'] = fault;
    await assert.rejects(client.startTranslation(REQUEST), { code: fault.code });
  }
  await client.startTranslation(REQUEST);
  assert.equal(requestsTo('POST translation-sessions/retire'), 0);
});

// The lease is let go before the service is asked, and the failed request only turns
// `serverConfirmed` to false.
test('an end that the service does not confirm still ends the lease here', async (t) => {
  const { client, service } = await translating(t);
  await service.close();
  assert.deepEqual(await client.endTranslation(), { ended: true, serverConfirmed: false });
  assert.equal(client.snapshot().activeTranslation, false);
});

test('a tuning comes with its defaults, or not at all', async (t) => {
  const { client, state } = await signedInMember(t);
  // Each round ends its lease, because a start with a lease still held would return that one with
  // its old tuning.
  async function tuningFor(qwen_silence_duration_ms: number) {
    state.translationTuning = { revision: 2, qwen_silence_duration_ms, qwen_speech_segmentation: 'clause' };
    const { translationTuning } = await client.startTranslation(REQUEST);
    await client.endTranslation();
    return translationTuning;
  }
  // 200 is the lowest silence accepted. At 199 the whole tuning becomes null, yet the lease is
  // still granted. At 200 the two missing clause limits are filled in as 4 and 18.
  assert.equal(await tuningFor(199), null);
  assert.deepEqual(await tuningFor(200), {
    revision: 2,
    qwenSilenceDurationMs: 200,
    qwenSpeechSegmentation: 'clause',
    qwenMinClauseWords: 4,
    qwenMinClauseChars: 18,
  });
});
