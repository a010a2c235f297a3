/*
 * Starts hosts with a faked amount of free disk space and follows the size of the `start-reserve`
 * file. The fake works because the code under test calls `statfsSync` on the same `fs` object. The
 * file is filled in the background, so its size is polled for.
 */
import assert from 'node:assert/strict';
import fs, { existsSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { until } from '../base/testing/until.ts';
import { prepareHost, startedHost } from './testing/started-host.ts';

const MIB = 2 ** 20;

test('a start on a full disk has the space that an earlier one has kept for it, and keeps it again', async (t) => {
  let free = 1000 * MIB;
  t.mock.method(fs, 'statfsSync', () => ({ bavail: free, bsize: 1 }));
  const first = await startedHost(t);
  const { userData } = first;
  const reserve = join(userData, 'start-reserve');
  await until(() => existsSync(reserve) && statSync(reserve).size === 4 * MIB);
  await first.quit();

  free = 0;
  const { platform, start, ask } = prepareHost(t, { userData });
  let keptAtLaunch = -1;
  platform.lifecycle.launch = async () => void (keptAtLaunch = statSync(reserve).size);
  await start();
  assert.equal(keptAtLaunch, 0);
  await ask('updateOverlay', { active: false });
  // The disk still counts as full, but an existing file of the wrong size is refilled without
  // asking for the free space.
  await until(() => statSync(reserve).size === 4 * MIB);
});

test('nothing is taken from a disk that has little left', async (t) => {
  // 10 MiB would hold the 4 MiB reserve, but is below the 64 MiB required to create one.
  t.mock.method(fs, 'statfsSync', () => ({ bavail: 10 * MIB, bsize: 1 }));
  const { userData, quit } = await startedHost(t);
  await quit();
  assert.equal(existsSync(join(userData, 'start-reserve')), false);
});

test('only the first subtitle looks after the reserve, as the others share their thread with the sound', async (t) => {
  const { ask } = await startedHost(t);
  await ask('updateOverlay', { active: false });
  const look = t.mock.method(fs, 'statSync');
  await ask('updateOverlay', { active: false });
  assert.equal(look.mock.callCount(), 0);
});
