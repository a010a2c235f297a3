// The whole host in memory, started in one of the test modes.
import { mkdirSync, realpathSync } from 'node:fs';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { readJson } from '../../base/durable-json.ts';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { acceptAgreement, prepareHost, readLog, type TestHostOptions } from '../../host/testing/started-host.ts';
import type { ManualClock } from '../../shared/testing/manual-clock.ts';
import { asRecord } from '../../shared/values.ts';
import { ENABLE_FLAG, PATH_PREFIX } from '../modes/packaged-smoke-user-data.ts';

/** Empty when there is no such file. */
export const readRecord = (path: string) => asRecord(readJson(path, null));

/** `shape` is the path below "test-results". */
export function isolatedFolder(t: TestContext, shape: string) {
  const path = join(realpathSync(temporaryFolder(t)), 'test-results', shape);
  mkdirSync(path, { recursive: true });
  return { path, switches: [ENABLE_FLAG, `${PATH_PREFIX}${path}`] };
}

/** A packaged host, not yet started, whose switches name an isolated folder. `userData` is the seller's own. */
export function isolatedHost(
  t: TestContext,
  shape: string,
  switchesFor: (profile: string) => string[],
  options?: TestHostOptions,
) {
  // One level deeper, because the twin protects the folder above it, and that must not hold the isolated one.
  const userData = join(temporaryFolder(t), 'seller');
  const { path: profile, switches } = isolatedFolder(t, shape);
  acceptAgreement(profile);
  const argv = [...switches, ...switchesFor(profile)];
  const run = prepareHost(t, { packaged: true, firstStart: true, userData, argv, ...options });
  return { ...run, profile, log: () => readLog(profile) };
}

/** The pauses of a run pass at once. Its deadlines still wait for the test, however slow the machine is. */
export function skipShortPauses(clock: ManualClock): void {
  const setTimer = clock.setTimer.bind(clock);
  clock.setTimer = (run, delayMs) => (delayMs > 100 ? setTimer(run, delayMs) : setImmediate(run));
}
