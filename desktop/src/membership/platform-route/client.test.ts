import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import type { RequestFault } from '../../../../stand-ins/membership/state.ts';
import { OTHER_LOGIN, signedInMember } from '../testing/member.ts';
import { REPORT_PATIENCE_MS } from './client.ts';
import { ZERO_USAGE, type DirectSessionRequest } from './contract.ts';

const START = 'POST platform-sessions';
const CONFLICT = { code: 'ACTIVE_TASK_CONFLICT' };

/**
 * Each call makes a new version 4 id. `startDirectSession` refuses any other id with
 * ACTIVE_TASK_CONFLICT as well, and the conflicts expected below would then prove nothing.
 */
const request = (): DirectSessionRequest => ({
  request_id: randomUUID(),
  provider: 'qwen',
  route_id: 'route-qwen-beijing',
  target_language: 'en',
  source_language: 'zh',
  output_mode: 'text',
  voice: '',
  speech_rate: 1,
  silence_duration_ms: 800,
  expected_price_id: 'price-demo-1',
  expected_policy_revision: 1,
});

test('a platform that is closed or missing is unavailable', async (t) => {
  const { client, state } = await signedInMember(t);
  // A 404 counts as no catalog, whatever its body. The second case gets an answer that itself says
  // the platform is not available.
  state.next['GET hosted/catalog'] = { raw: 'Not Found', status: 404 };
  await assert.rejects(client.getHostedCatalog(), { code: 'HOSTED_UNAVAILABLE' });
  state.platform.available = false;
  await assert.rejects(client.getHostedCatalog(), { code: 'HOSTED_UNAVAILABLE' });
});

test('no clone of the voice is offered, although the service has one: no session would use it', async (t) => {
  const { client } = await signedInMember(t);
  const { capabilities } = await client.getHostedCatalog();
  assert.equal(capabilities.qwen.translation.voice_clone.supported, false);
});

test('while a session starts or runs, no other start and no refresh touches it', async (t) => {
  const { client, state, holdAnswer, takeEvents } = await signedInMember(t);
  const answer = holdAnswer(START);
  const starting = client.startDirectSession(request());
  await answer.arrived();
  await assert.rejects(client.startDirectSession(request()), CONFLICT);
  // The starting request is already stored, so without the check for a busy lease this call would
  // retire the very session that is about to be granted.
  assert.equal(await client.settlePendingPlatformRequest(), null);
  answer.release();
  const { session_id } = await starting;
  await assert.rejects(client.startDirectSession(request()), CONFLICT);
  await assert.rejects(client.startTranslation({ model: 'm', target_language: 'en' }), CONFLICT);
  assert.deepEqual(
    state.platformSessions.map(({ active }) => active),
    [true],
  );

  await client.stopDirectSession({ session_id, sequence: 1, usage: ZERO_USAGE });
  assert.deepEqual(takeEvents(), ['translation-started', 'translation-ended platform-session-stopped']);
  assert.equal(await client.settlePendingPlatformRequest(), null);
});

test('a grant that comes after the stop is given back with no usage', async (t) => {
  const { client, state, holdAnswer } = await signedInMember(t);
  const answer = holdAnswer(START);
  const starting = client.startDirectSession(request());
  await answer.arrived();
  await client.endTranslation('user');
  answer.release();
  await assert.rejects(starting, { code: 'MEMBERSHIP_REQUEST_STALE' });
  // The start gives the session back before it fails, so the final report is already recorded
  // here.
  assert.deepEqual(state.platformSessions[0]!.reports, [{ sequence: 1, usage: ZERO_USAGE, final: true }]);
  assert.equal(client.snapshot().activeTranslation, false);
});

test("a grant that comes after a change of account leaves nothing in the new one's state", async (t) => {
  const { client, holdAnswer, restart } = await signedInMember(t);
  const answer = holdAnswer(START);
  const starting = client.startDirectSession(request());
  await answer.arrived();
  await client.logout();
  await client.login(OTHER_LOGIN);
  answer.release();
  // The account is checked before the id of the grant is stored, so the late grant writes nothing
  // into the new account's list.
  await assert.rejects(starting, { code: 'MEMBERSHIP_REQUEST_STALE' });
  assert.equal(client.snapshot().activeTranslation, false);
  assert.equal(await (await restart()).settlePendingPlatformRequest(), null);
});

test('a grant without pins is malformed, and the next start settles it first', async (t) => {
  const { client, state } = await signedInMember(t);
  // Empties the service's own array, so that the next grant carries no pins.
  const pins = state.platform.pins.splice(0);
  await assert.rejects(client.startDirectSession(request()), { code: 'MEMBERSHIP_RESPONSE_INVALID' });
  state.platform.pins = pins;
  // The retirement before the start now fails and the first session stays open, so it is the
  // service that refuses the second. The start after that retires the first session and is
  // granted.
  state.next['POST platform-sessions/retire'] = { code: 'SERVICE_UNAVAILABLE', status: 503 };
  await assert.rejects(client.startDirectSession(request()), CONFLICT);
  await client.startDirectSession(request());
  assert.deepEqual(
    state.platformSessions.map(({ active }) => active),
    [false, true],
  );
});

test('a session whose grant was lost in a crash is retired by the next run', async (t) => {
  const { client, state, restart } = await signedInMember(t);
  state.next[START] = { drop: true };
  await assert.rejects(client.startDirectSession(request()), { code: 'MEMBERSHIP_UNREACHABLE' });
  const restarted = await restart();
  // The client never learnt this id. It stored the session as null and takes the id from the
  // answer to the retirement.
  const { id } = state.platformSessions[0]!;
  assert.deepEqual(await restarted.settlePendingPlatformRequest(), { id, state: 'CLOSED', transport: 'direct' });
  assert.equal(await (await restart()).settlePendingPlatformRequest(), null);
});

/**
 * Neither counts as a refusal: the client cannot tell whether the report was taken, and has to
 * keep it.
 */
const unconfirmed: Record<string, RequestFault> = {
  'no answer': { lostUntil: Promise.resolve() },
  'no acknowledgement': { raw: '{}' },
};
for (const [what, fault] of Object.entries(unconfirmed))
  test(`a stop that gets ${what} bars a start for three minutes, and the next one still reports the use`, async (t) => {
    const { client, clock, state } = await signedInMember(t);
    const { session_id } = await client.startDirectSession(request());
    const final = { session_id, sequence: 1, usage: { ...ZERO_USAGE, audio_input_token: '7' } };
    const stopInVain = async () => {
      state.next['POST platform-sessions/:id/stop'] = fault;
      await assert.rejects(client.stopDirectSession(final));
    };
    await stopInVain();
    // The first failed stop keeps the lease and starts the timer, so this start is refused before
    // it can settle anything.
    await assert.rejects(client.startDirectSession(request()), CONFLICT);
    clock.tick(REPORT_PATIENCE_MS);
    // The report is overdue now: this stop fails too, but releases the lease, and the start below
    // sends the stored report first.
    await stopInVain();
    await client.startDirectSession(request());
    // The 7 tokens tell this report from a retirement, which carries no use. Three sends have left
    // one entry.
    assert.deepEqual(state.platformSessions[0]!.reports, [{ sequence: 1, usage: final.usage, final: true }]);
  });

test('an acknowledgement must echo the report; an unsound balance alone does not void it', async (t) => {
  const { client, state } = await signedInMember(t);
  const { session_id } = await client.startDirectSession(request());
  const balance = { session_balance_micro: '007', grace_left_micro: '0', grace_active: false };
  function heartbeatAnswered(answer: object) {
    state.next['POST platform-sessions/:id/heartbeat'] = {
      raw: JSON.stringify({ session_id, accepted_sequence: 1, ...answer }),
    };
    return client.heartbeatDirectSession({ session_id, sequence: 1, usage: ZERO_USAGE });
  }
  await assert.rejects(heartbeatAnswered({ accepted_sequence: 0 }), { code: 'MEMBERSHIP_RESPONSE_INVALID' });
  await assert.rejects(heartbeatAnswered({ session_id: 'platform-other' }), { code: 'MEMBERSHIP_RESPONSE_INVALID' });
  // The echo is right, so the leading zeros of '007' cost only the wallet.
  assert.deepEqual(await heartbeatAnswered(balance), { session_id, accepted_sequence: 1, wallet: null });
});

test('a sale whose reports the service fails to take is in its grace, although the service answers everything else', async (t) => {
  const { client, state, takeEvents } = await signedInMember(t);
  const { session_id } = await client.startDirectSession(request());
  takeEvents();
  const report = { session_id, sequence: 1, usage: ZERO_USAGE };
  for (let failures = 0; failures < 2; failures++) {
    state.next['POST platform-sessions/:id/heartbeat'] = { code: 'INTERNAL_ERROR', status: 500 };
    await assert.rejects(client.heartbeatDirectSession(report), { code: 'INTERNAL_ERROR' });
    // The success of another request must leave the grace as it is; it takes a heartbeat that
    // succeeds to clear it.
    await client.getProfile();
    assert.ok(client.snapshot().offlineGraceUntil);
  }
  await client.heartbeatDirectSession(report);
  assert.equal(client.snapshot().offlineGraceUntil, null);
  // Two failures in a row give one 'grace' event, because the second finds the grace already
  // begun.
  assert.deepEqual(takeEvents(), ['grace', 'heartbeat']);
});
