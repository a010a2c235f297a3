import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { RequestFault } from '../../../../stand-ins/membership/state.ts';
import { until } from '../../base/testing/until.ts';
import { DEMO_LOGIN, OTHER_LOGIN, signedInMember, signedOutMember } from '../testing/member.ts';
import { REQUEST_TIMEOUT_MS } from './http.ts';

const STATUS = 'GET membership/status';
const INVALID = { code: 'MEMBERSHIP_RESPONSE_INVALID', message: '会员服务返回了无法识别的数据', retryable: false };
const UNREACHABLE = { code: 'MEMBERSHIP_UNREACHABLE', message: /^暂时无法连接会员服务/, retryable: true };
const STALE = { code: 'MEMBERSHIP_REQUEST_STALE', message: '账号已切换，本次旧请求结果已忽略' };
const sound = { status: 'NONE', ends_at: null, hosted_allowed: true, service_policy: { mode: 'PAID' } };

const badAnswers: [string, RequestFault, object, reachable: boolean][] = [
  ['a web page', { raw: '<html>hotel login</html>' }, INVALID, true],
  ['a bare "OK"', { raw: 'OK' }, INVALID, true],
  ['a field of the wrong kind', { raw: JSON.stringify({ ...sound, status: 7 }) }, INVALID, true],
  ['more than a mebibyte', { raw: JSON.stringify({ ...sound, more: 'x'.repeat(1 << 20) }) }, INVALID, true],
  ['a redirect', { raw: '', status: 302 }, INVALID, true],
  ['a bare 401', { raw: 'Unauthorized', status: 401 }, INVALID, true],
  ['a bare 502', { raw: 'Bad Gateway', status: 502 }, UNREACHABLE, false],
  ['a bare 429', { raw: '<h1>Too Many Requests</h1>', status: 429 }, { code: 'RATE_LIMITED', retryable: true }, true],
  ['a dropped connection', { drop: true }, UNREACHABLE, false],
  ['a code without a text', { code: 'NEW_CODE' }, { code: 'NEW_CODE', message: /^会员服务暂时无法完成请求，请/ }, true],
  [
    'a refusal with a retry hint',
    { code: 'RATE_LIMITED', status: 429, retryAfterSeconds: 7 },
    { message: '操作过于频繁，请稍后重试', status: 429, retryable: true, retryAfterSeconds: 7 },
    true,
  ],
];
for (const [what, fault, error, serverReachable] of badAnswers)
  test(`after ${what} the sign-in and the membership stand, and the next request works`, async (t) => {
    const { client, state, events } = await signedInMember(t);
    const before = client.snapshot();
    state.next[STATUS] = fault;
    await assert.rejects(client.refreshStatus(), error);
    assert.deepEqual(client.snapshot(), { ...before, serverReachable });
    assert.equal(events[0]?.kind, 'status-refresh-failed');
    assert.deepEqual(await client.refreshStatus(), before);
  });

test('only the known fields of an answer pass', async (t) => {
  const { client, state } = await signedInMember(t);
  state.next[STATUS] = { raw: JSON.stringify({ ...sound, token: 'secret' }) };
  const { membership } = await client.refreshStatus();
  assert.deepEqual(membership, { status: 'NONE', endsAt: null, hostedAllowed: true, servicePolicy: { mode: 'PAID' } });
});

test('a busy gateway does not end an outage, whose end makes the window read what it lacks', async (t) => {
  const { client, state } = await signedInMember(t);
  for (const status of [502, 429]) {
    state.next[STATUS] = { raw: '<h1>Busy</h1>', status };
    await assert.rejects(client.refreshStatus());
    assert.equal(client.snapshot().serverReachable, false, `${status}`);
  }
});

test('a stopped service is unreachable', async (t) => {
  const { client, service } = await signedInMember(t);
  await service.close();
  await assert.rejects(client.getProfile(), UNREACHABLE);
  assert.equal(client.snapshot().authenticated, true);
});

test('a slow service is given up at the time limit', async (t) => {
  const { client, clock, holdAnswer } = await signedInMember(t);
  const answer = holdAnswer(STATUS);
  const refresh = client.refreshStatus();
  await answer.arrived();
  clock.tick(REQUEST_TIMEOUT_MS);
  await assert.rejects(refresh, UNREACHABLE);
});

test('the late answer of an old account changes nothing', async (t) => {
  const { client, state, holdAnswer, takeEvents, restart } = await signedInMember(t);
  state.accounts[0]!.membership.status = 'EXPIRED';
  const answer = holdAnswer(STATUS);
  const refresh = client.refreshStatus();
  await answer.arrived();
  await client.logout();
  const other = await client.login(OTHER_LOGIN);
  answer.release();
  await assert.rejects(refresh, STALE);
  assert.deepEqual(client.snapshot(), other);
  assert.deepEqual(takeEvents(), ['logged-out', 'logged-in']);
  assert.equal((await restart()).snapshot().membership?.status, 'ACTIVE');
});

test("a late refusal of the old token does not end the next account's sign-in", async (t) => {
  const { client, state, holdAnswer } = await signedInMember(t);
  state.logins[0]!.refusal = 'SESSION_EXPIRED';
  const answer = holdAnswer('GET account/profile');
  const profile = client.getProfile();
  await answer.arrived();
  await client.logout();
  await client.login(OTHER_LOGIN);
  answer.release();
  await assert.rejects(profile, STALE);
  assert.equal(client.accountScope(), 'account-other');
});

test("the refusal of a code for somebody else's account does not end the own sign-in", async (t) => {
  const { client, state } = await signedInMember(t);
  state.next['POST verifications/request'] = { code: 'ACCOUNT_FROZEN', status: 403 };
  const request = client.requestVerification({ target: '13700000000', channel: 'SMS', purpose: 'REGISTER' });
  await assert.rejects(request, { code: 'ACCOUNT_FROZEN' });
  assert.equal(client.snapshot().authenticated, true);
});

test('a login that is overtaken by another one is dropped', async (t) => {
  const { client, holdAnswer } = await signedOutMember(t);
  const answer = holdAnswer('POST auth/login');
  const first = client.login(DEMO_LOGIN);
  await answer.arrived();
  await client.login(OTHER_LOGIN);
  answer.release();
  await assert.rejects(first, STALE);
  assert.equal(client.accountScope(), 'account-other');
});

test('the token goes only with requests that need it', async (t) => {
  const sent: Headers[] = [];
  const { client } = await signedInMember(t, {
    fetch: (address, init) => (sent.push(new Headers(init?.headers)), fetch(address, init)),
  });
  await client.getProfile();
  await client.getPlans();
  const [profile, plans] = sent.slice(-2);
  assert.match(profile!.get('authorization')!, /^Bearer \S+$/);
  assert.equal(plans!.get('authorization'), null);
  assert.deepEqual([plans!.get('x-app-version'), plans!.get('x-os-name')], ['1.2.3', 'win32-x64']);
});

test('nothing is sent without an address or without a sign-in', async (t) => {
  const { client, state, restart } = await signedOutMember(t);
  await assert.rejects(client.getProfile(), { message: '请先登录会员账号' });
  const unconfigured = await restart({ baseUrl: '' });
  await assert.rejects(unconfigured.login(DEMO_LOGIN), { code: 'MEMBERSHIP_NOT_CONFIGURED' });
  assert.equal(unconfigured.snapshot().configured, false);
  assert.deepEqual(state.requests, []);
});

test('concurrent requests share one run of the hook, and its failure is theirs', async (t) => {
  const runs: PromiseWithResolvers<void>[] = [];
  const { client, clock, state } = await signedOutMember(t, {
    beforeMembershipRequest: () => runs[runs.push(Promise.withResolvers()) - 1]!.promise,
  });
  const both = [client.getPlans(), client.getRegistrationPolicy()];
  runs[0]!.reject(new Error('the local service did not start'));
  await Promise.all(both.map((request) => assert.rejects(request, UNREACHABLE)));
  assert.equal(runs.length, 1);

  const code = client.requestVerification({ target: '13700000000', channel: 'SMS', purpose: 'REGISTER' });
  await until(() => runs.length === 2);
  clock.tick(REQUEST_TIMEOUT_MS);
  await assert.rejects(code, { code: 'VERIFICATION_SEND_TIMEOUT' });
  assert.deepEqual(state.requests, []);
});
