import assert from 'node:assert/strict';
import { readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../base/testing/temporary-folder.ts';
import { prepareHost, startedHost } from './testing/started-host.ts';

const damages: Record<string, (path: string) => void> = {
  deleted: rmSync,
  emptied: truncateSync,
  'filled with zeros': (path) => writeFileSync(path, Buffer.alloc(60)),
};
for (const [damage, apply] of Object.entries(damages))
  test(`the key to all that is encrypted is back before the desktop reads it: ${damage}`, async (t) => {
    const userData = temporaryFolder(t);
    const path = join(userData, 'Local State');
    const latest = '{"name in a later Electron":"made anew"}';
    for (const text of ['{"os_crypt":{"encrypted_key":"first"}}', latest]) {
      writeFileSync(path, text);
      await (await startedHost(t, { userData })).quit();
    }
    apply(path);

    const { platform, start } = prepareHost(t, { userData });
    let found = '';
    platform.lifecycle.launch = async () => void (found = readFileSync(path, 'utf8'));
    await start();
    assert.equal(found, latest);
  });
