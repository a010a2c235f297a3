import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../base/testing/temporary-folder.ts';
import { prepareHost, startedHost } from './testing/started-host.ts';

const EMPTIED = ['000003.log', '.'];

for (const deleted of EMPTIED)
  test(`what a cleaning program deletes of the pages' storage is back before the browser starts: ${deleted}`, async (t) => {
    const userData = temporaryFolder(t);
    const storage = join(userData, 'Local Storage/leveldb');
    mkdirSync(storage, { recursive: true });
    for (const name of ['000003.log', 'CURRENT']) writeFileSync(join(storage, name), name);
    const first = await startedHost(t, { userData });
    writeFileSync(join(storage, '000003.log'), ' and an answer', { flag: 'a' });
    writeFileSync(join(storage, '000007.ldb'), 'written since');
    await first.quit();
    rmSync(join(storage, deleted), { recursive: true });

    const { platform, start } = prepareHost(t, { userData });
    const found: Record<string, string> = {};
    platform.lifecycle.launch = async () => {
      for (const name of readdirSync(storage)) found[name] = readFileSync(join(storage, name), 'utf8');
    };
    await start();
    assert.deepEqual(found, {
      '000003.log': '000003.log and an answer',
      '000007.ldb': 'written since',
      CURRENT: 'CURRENT',
    });
  });
