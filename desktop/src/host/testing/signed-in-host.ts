// A started host whose demo member has signed in, and accepted the agreements, at a stand-in of the membership service.
// Its platform sessions, and every key that begins with "stand-in-", reach the servers in `standIns`.
import type { TestContext } from 'node:test';
import type { StandInsOptions } from '../../../../stand-ins/network/start-stand-ins.ts';
import { startTestStandIns } from '../../../../stand-ins/testing/test-stand-ins.ts';
import { signIn } from '../../membership/testing/member.ts';
import { startedHost, type TestHostOptions } from './started-host.ts';

export async function signedInHost(t: TestContext, options: TestHostOptions & { standIns?: StandInsOptions } = {}) {
  const standIns = await startTestStandIns(options.standIns);
  const { membership: service, network } = standIns;
  const env = { MORVIK_MEMBERSHIP_URL: service.url, ...options.env };
  const run = await startedHost(t, { network, ...options, env });
  t.after(standIns.close);
  await signIn(run.ask);
  return { ...run, service, standIns, env };
}
