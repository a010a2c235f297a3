import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../desktop/src/base/testing/temporary-folder.ts';
import { startMembershipService } from './server.ts';
import { DEMO_ACCOUNT } from './state.ts';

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
