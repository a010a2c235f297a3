import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../desktop/src/base/testing/temporary-folder.ts';
import { startMembershipService } from './server.ts';
import { DEMO_ACCOUNT } from './state.ts';

test('unknown fields and paths are refused, whoever asks', async (t) => {
  const { url, close } = await startMembershipService();
  t.after(close);
  const agreements = [{ kind: 'user', signed: true }];
  const requests = [
    ['translation-sessions', { model: 'm', target_language: 'en', request_id: '1' }, 400],
    ['auth/register', { phone: '138', agreements }, 400],
    ['auth/logout', { reason: 'user' }, 400],
    ['translation-sessions/pause', {}, 404],
    ['auth/logout', {}, 401],
  ] as const;
  for (const [path, body, status] of requests) {
    const response = await fetch(`${url}/api/v1/${path}`, { method: 'POST', body: JSON.stringify(body) });
    const { error } = (await response.json()) as { error: { code: string } };
    const code = status === 401 ? 'SESSION_INVALID' : 'INVALID_REQUEST';
    assert.deepEqual([path, response.status, error.code], [path, status, code]);
  }
});

test('with a file, a sign-in outlives a restart of the stand-in', async (t) => {
  const file = join(temporaryFolder(t), 'state.json');
  const before = await startMembershipService({ file });
  t.after(before.close);
  const body = JSON.stringify({ identifier: DEMO_ACCOUNT.phone, password: DEMO_ACCOUNT.password });
  const login = await fetch(`${before.url}/api/v1/auth/login`, { method: 'POST', body });
  const { token } = (await login.json()) as { token: string };

  const after = await startMembershipService({ file });
  t.after(after.close);
  const profile = await fetch(`${after.url}/api/v1/account/profile`, { headers: { authorization: `Bearer ${token}` } });
  assert.partialDeepStrictEqual(await profile.json(), { account_id: DEMO_ACCOUNT.id });
});
