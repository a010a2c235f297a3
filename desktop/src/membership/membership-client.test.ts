import assert from 'node:assert/strict';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { TOKEN_PREFIX } from '../../../stand-ins/membership/state.ts';
import { holdFile } from '../base/testing/held-file.ts';
import { until } from '../base/testing/until.ts';
import { IDLE_REFRESH_MS } from './membership-client.ts';
import { DEMO_LOGIN, signedInMember, signedOutMember } from './testing/member.ts';

test('a sign-in is announced, stored encrypted and restored under the same install id', async (t) => {
  const { client, events, sessionFile, restart, state } = await signedOutMember(t);
  await assert.rejects(client.login({ ...DEMO_LOGIN, password: 'wrong-1' }), { message: '账号或密码不正确' });
  const snapshot = await client.login(DEMO_LOGIN);
  // The list holds nothing but the successful sign-in, so the refused password before it was told
  // to the caller alone and not as an event.
  assert.deepEqual(events, [{ kind: 'logged-in', at: '2026-11-01T00:00:00.000Z', detail: {}, state: snapshot }]);
  assert.doesNotMatch(readFileSync(sessionFile, 'utf8') + JSON.stringify(events), new RegExp(TOKEN_PREFIX));

  const restarted = await restart();
  // The time of the last check and the reachability are kept in memory only, so a restored
  // snapshot differs from the stored one in exactly these two.
  assert.deepEqual(restarted.snapshot(), { ...snapshot, lastCheckedAt: null, serverReachable: null });
  assert.equal((await restarted.getProfile()).phone, DEMO_LOGIN.identifier);
  await restarted.login(DEMO_LOGIN);
  assert.equal(state.logins[0]!.installId, state.logins[1]!.installId);
});

test('a sign-in may be answered with a number for the account and nothing about its membership', async (t) => {
  const { client, state } = await signedOutMember(t, {
    async fetch(address, init) {
      const answer = await fetch(address, init);
      // Only the sign-in's answer is cut down. The status request passes through unchanged, and
      // the membership asserted below comes from it, because `login` refreshes when the grant
      // brought none.
      if (!answer.url.endsWith('/auth/login')) return answer;
      const { token } = (await answer.json()) as { token: string };
      return Response.json({ token, account_id: 10_023 });
    },
  });
  state.accounts[0]!.membership.ends_at = '';
  const { accountId, membership } = await client.login(DEMO_LOGIN);
  assert.deepEqual([accountId, membership?.status, membership?.endsAt], ['10023', 'ACTIVE', null]);
});

test('the install id outlasts a moment in which its file is held, and is made anew only after damage', async (t) => {
  const { restart, folder, state } = await signedOutMember(t);
  const file = join(folder, 'membership-install.json');
  const stored = readFileSync(file, 'utf8');
  const release = holdFile(t, file);
  const client = await restart();
  // `initialize` swallows the failure to read the install id, so the restart succeeds. The request
  // tries the file again and fails before anything is sent.
  await assert.rejects(client.login(DEMO_LOGIN), { code: 'MEMBERSHIP_UNREACHABLE' });
  release();
  await client.login(DEMO_LOGIN);
  // The first sign-in known to the service is the one made after the release, and it carries the
  // id that was on disk before.
  assert.match(stored, new RegExp(state.logins[0]!.installId));
  assert.equal(readFileSync(file, 'utf8'), stored);

  // Text that breaks off is damage, unlike a file that is merely held. The restart alone replaces
  // it, since `initialize` already asks for the id.
  writeFileSync(file, '{"version": 1, "inst');
  await restart();
  assert.match(readFileSync(file, 'utf8'), /"installId": "[0-9a-f-]{36}"/);
});

test('a stored sign-in is not taken to another service', async (t) => {
  const { restart } = await signedInMember(t);
  assert.equal((await restart({ baseUrl: 'https://other.test' })).accountScope(), '');
});

test('a stored sign-in that cannot be read fails the start without quoting it', async (t) => {
  const { restart, sessionFile, codec } = await signedInMember(t);
  const store = (bytes: Buffer) => writeFileSync(sessionFile, JSON.stringify({ ciphertext: bytes.toString('base64') }));
  // These bytes fail in decryption, while the second case below decrypts well and fails as JSON.
  store(Buffer.from('of another Windows user'));
  await assert.rejects(restart(), { message: /^会员登录信息无法由当前 Windows 账户读取：./ });
  // A JSON parser may quote the text it stumbles over, here with the token in it. Comparing the
  // whole message proves that none of it is passed on.
  store(await codec.encrypt('{"token": secret-token'));
  await assert.rejects(restart(), { message: '会员登录信息无法由当前 Windows 账户读取：文件内容已损坏' });
});

test('a stored sign-in outlives an open request that this version cannot read', async (t) => {
  const { client, restart, sessionFile, codec } = await signedInMember(t);
  const { ciphertext } = JSON.parse(readFileSync(sessionFile, 'utf8')) as { ciphertext: string };
  const stored = JSON.parse(await codec.decrypt(Buffer.from(ciphertext, 'base64'))) as object;
  // Only the list of open requests is changed, to an entry of unknown kind. Losing that entry is
  // acceptable, losing the account is not.
  const changed = await codec.encrypt(JSON.stringify({ ...stored, openRequests: [{ kind: 'of a later version' }] }));
  writeFileSync(sessionFile, JSON.stringify({ version: 1, ciphertext: changed.toString('base64') }));
  assert.equal((await restart()).accountScope(), client.accountScope());
});

for (const [why, difference] of Object.entries({
  'without encryption': { enabled: false },
  'on a full disk': { encrypt: () => Promise.reject(new Error('disk full')) },
}))
  test(`${why} the sign-in lasts for this run only`, async (t) => {
    const { client, codec, sessionFile } = await signedOutMember(t);
    // The codec is changed after the client was made, so the failure arises at the write, where
    // `login` ignores it and keeps the account in memory.
    Object.assign(codec, difference);
    assert.equal((await client.login(DEMO_LOGIN)).authenticated, true);
    assert.equal(existsSync(sessionFile), false);
  });

test('a slow write does not bring the sign-in back after the sign-out', async (t) => {
  const { client, codec, events, sessionFile } = await signedInMember(t);
  const { promise: slow, resolve: finish } = Promise.withResolvers<void>();
  const { encrypt } = codec;
  codec.encrypt = (text) => slow.then(() => encrypt(text));
  const refresh = client.refreshStatus();
  // `refreshStatus` emits its event before it awaits the write, so one event means that the write
  // has begun and is stuck in `encrypt`.
  await until(() => events.length === 1);
  const logout = client.logout();
  // The second event is the sign-out, which asks for the removal of the file before it emits. The
  // older write finishes only now, and must not win.
  await until(() => events.length === 2);
  finish();
  await Promise.all([refresh, logout]);
  assert.equal(existsSync(sessionFile), false);
});

test('signing out ends the lease and the token', async (t) => {
  const { client, state, takeEvents } = await signedInMember(t);
  await client.startTranslation({ model: 'm', target_language: 'en' });
  await client.logout();
  // The lease is ended while the token is still valid, hence the translation's end comes before
  // the sign-out.
  assert.deepEqual(takeEvents(), ['translation-started', 'translation-ended logout', 'logged-out']);
  assert.deepEqual([state.leases[0]!.active, state.logins[0]!.refusal], [false, 'SESSION_INVALID']);
});

test('signing out works while the service is stopped', async (t) => {
  const { client, service, restart } = await signedInMember(t);
  await service.close();
  assert.equal((await client.logout()).authenticated, false);
  assert.equal((await restart()).accountScope(), '');
});

test('a program that is closed while its sign-out waits for the service starts signed out', async (t) => {
  const { client, holdAnswer, restart, sessionFile } = await signedInMember(t);
  const status = holdAnswer('GET membership/status');
  const refresh = client.refreshStatus();
  await status.arrived();
  const answer = holdAnswer('POST auth/logout');
  const logout = client.logout();
  await answer.arrived();
  // The file goes before the service has answered, because `logout` removes it as its first step.
  await until(() => !existsSync(sessionFile));
  // Its answer is stored with the sign-in.
  status.release();
  // While the sign-out waits, `amend` saves null instead of the sign-in, so this late answer
  // cannot write the file again.
  await refresh;
  assert.equal((await restart()).accountScope(), '');
  answer.release();
  assert.equal((await logout).authenticated, false);
});

test('a sign-in on another installation replaces this one at its next idle refresh', async (t) => {
  const { client, clock, events, takeEvents, otherInstallation, sessionFile } = await signedInMember(t);
  await (await otherInstallation()).login(DEMO_LOGIN);
  clock.tick(IDLE_REFRESH_MS);
  // The refusal signs the member out before the error reaches `refreshStatus`, which fixes the
  // order of the two events. The file is removed in its own time and is waited for separately.
  await until(() => events.length === 2 && !existsSync(sessionFile));
  assert.deepEqual(takeEvents(), ['session-lost SESSION_REPLACED', 'status-refresh-failed SESSION_REPLACED']);
  assert.equal(client.accountScope(), '');
});

test('a restored sign-in is refreshed when the host asks for it', async (t) => {
  const { restart, state } = await signedInMember(t);
  state.accounts[0]!.membership.status = 'PAUSED';
  const restarted = await restart();
  restarted.refreshWhenIdle();
  // `refreshWhenIdle` returns no promise, so the changed status has to be watched for.
  await until(() => restarted.snapshot().membership?.status === 'PAUSED');
  // Its write of the file has to end before the folder goes.
  await restarted.logout();
});
