// Checks for a newer release once a day, or on the seller's request. It never downloads one.
import { backgroundTimers } from '../../base/background-timers.ts';
import { buildConfig } from '../../base/build-config.ts';
import type { Log } from '../../base/log.ts';
import { SingleFlight } from '../../shared/async.ts';
import { errorCode } from '../../shared/errors.ts';
import type { UpdateStatus } from '../../shared/host/updates.ts';
import type { Timer, Timers } from '../../shared/timers.ts';
import { isOneOf } from '../../shared/values.ts';
import { compareVersions, FAILURE_REASONS, fetchManifest, parseVersion, validateManifest } from './update-manifest.ts';

export const DOWNLOAD_URL = `${buildConfig.webOrigin}/download.html`;
export const AUTO_CHECK_INTERVAL_MS = 24 * 60 * 60 * 1000;
export const STARTUP_DELAY_MS = 10_000;

export interface UpdateCheckerOptions {
  readonly currentVersion: string;
  /** The time of the last attempt, kept across restarts; 0 before the first. */
  readonly getLastCheckedAt?: () => number;
  readonly setLastCheckedAt?: (checkedAt: number) => void | Promise<void>;
  readonly onStatus?: (status: UpdateStatus) => void;
  readonly log?: Log;
  readonly requestManifest?: () => Promise<unknown>;
  readonly now?: () => number;
  readonly timers?: Timers;
}

/** Fails at once when `currentVersion` is not three dot-separated numbers. */
export function createUpdateChecker({
  currentVersion,
  getLastCheckedAt = () => 0,
  setLastCheckedAt = () => {},
  onStatus = () => {},
  log = () => {},
  requestManifest = fetchManifest,
  now = Date.now,
  timers = backgroundTimers,
}: UpdateCheckerOptions) {
  parseVersion(currentVersion);
  let published: UpdateStatus | null = null;
  const checking = new SingleFlight<UpdateStatus>();
  let scheduled: Timer | undefined;

  async function attempt(): Promise<UpdateStatus> {
    const checkedAt = now();
    try {
      // Stored before the check, so that a restart does not repeat a failing check on the same day.
      await setLastCheckedAt(checkedAt);
      const { version, releaseNotes } = validateManifest(await requestManifest());
      const status = compareVersions(version, currentVersion) > 0 ? 'available' : 'latest';
      return { status, currentVersion, latestVersion: version, checkedAt, releaseNotes };
    } catch (error) {
      const code = errorCode(error);
      log('update.check_failed', { reason: isOneOf(code, FAILURE_REASONS) ? code : 'unavailable' });
      return { status: 'unavailable', currentVersion, latestVersion: null, checkedAt, releaseNotes: [] };
    }
  }

  const check = () => checking.run(attempt);
  const getStatus = () => structuredClone(published);

  function publish(result: UpdateStatus): void {
    published = structuredClone(result);
    onStatus(structuredClone(result));
  }

  async function checkManually(): Promise<UpdateStatus> {
    const result = await check();
    publish(result);
    return structuredClone(result);
  }

  /** The seller did not ask, so a failure is not shown. */
  async function checkAutomatically(): Promise<UpdateStatus | null> {
    const lastCheckedAt = getLastCheckedAt();
    if (lastCheckedAt > 0 && now() - lastCheckedAt <= AUTO_CHECK_INTERVAL_MS) return getStatus();
    const result = await check();
    if (result.status !== 'unavailable') publish(result);
    return structuredClone(result);
  }

  function scheduleAutomaticCheck(): void {
    scheduled ??= timers.setTimer(() => void checkAutomatically(), STARTUP_DELAY_MS);
  }

  return Object.freeze({ getStatus, checkManually, checkAutomatically, scheduleAutomaticCheck });
}

export type UpdateChecker = ReturnType<typeof createUpdateChecker>;

/** Always the fixed page: neither a page nor the manifest chooses what the browser opens. */
export async function openUpdateDownload(openAddress: (address: string) => Promise<void>): Promise<{ opened: true }> {
  await openAddress(DOWNLOAD_URL);
  return { opened: true };
}
