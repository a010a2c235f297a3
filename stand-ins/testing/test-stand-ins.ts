// All that lies outside the application, for a test: the membership service, whose platform sessions reach the Qwen
// stand-in, and the stand-ins of the official addresses.
import { startMembershipService } from '../membership/server.ts';
import { startStandIns, type StandInsOptions } from '../network/start-stand-ins.ts';

/** Speech is answered at once, unless `speech.timeScale` says otherwise. Close them after the host has quit. */
export async function startTestStandIns(options: StandInsOptions = {}) {
  const standIns = await startStandIns({ ...options, speech: { timeScale: 0, ...options.speech } });
  const membership = await startMembershipService({ pins: [standIns.certificate.pin], print() {} });
  async function close(): Promise<void> {
    await Promise.all([standIns.close(), membership.close()]);
  }
  return Object.freeze({ ...standIns, membership, close });
}

export type TestStandIns = Awaited<ReturnType<typeof startTestStandIns>>;
