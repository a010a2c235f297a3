// A started host whose demo member has signed in, and accepted the agreements, at a stand-in of the membership service.
import type { TestContext } from 'node:test';
import { startMembershipService } from '../../../../stand-ins/membership/server.ts';
import { acceptanceOf, DEMO_LOGIN } from '../../membership/testing/member.ts';
import { startedHost, type TestHostOptions } from './started-host.ts';

export async function signedInHost(t: TestContext, options: TestHostOptions = {}) {
  const service = await startMembershipService({ print() {} });
  const env = { MORVIK_MEMBERSHIP_URL: service.url, ...options.env };
  const run = await startedHost(t, { ...options, env });
  t.after(service.close);
  await run.ask('loginMembership', DEMO_LOGIN);
  await run.ask('acceptAccountAgreements', acceptanceOf((await run.ask('getAccountAgreements')).agreements));
  return { ...run, service, env };
}
