/*
 * Runs `killWhileSaving` on a fresh temporary folder; the test fails when that call rejects.
 */
import { test } from 'node:test';
import { temporaryFolder } from '../../desktop/src/base/testing/temporary-folder.ts';
import { killWhileSaving } from '../long/settings-kills.ts';

test('a process killed while it saves leaves the settings and their backup whole', async (t) => {
  await killWhileSaving(temporaryFolder(t), 4);
});
