// A started host whose demo member has signed in at a stand-in of the membership service.
import type { TestContext } from 'node:test';
import { DEMO_ACCOUNT, startMembershipService } from '../../../../stand-ins/membership/server.ts';
import { startedHost, type TestHostOptions } from './started-host.ts';

export const DEMO_LOGIN = { identifier: DEMO_ACCOUNT.phone, password: DEMO_ACCOUNT.password };

export async function signedInHost(t: TestContext, options: TestHostOptions = {}) {
  const service = await startMembershipService({ print() {} });
  const env = { MORVIK_MEMBERSHIP_URL: service.url, ...options.env };
  const run = await startedHost(t, { ...options, env });
  t.after(service.close);
  await run.ask('loginMembership', DEMO_LOGIN);
  return { ...run, service, env };
}
