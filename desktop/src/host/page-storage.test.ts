/*
 * Checks that the pages' storage survives a deletion between two runs of the host. Each case fills
 * the folder, starts and quits a host so that it can keep a copy, damages or replaces the folder,
 * and starts a second host. What counts is the folder's state at the moment of launch, because
 * later the browser would already be using it.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { temporaryFolder } from '../base/testing/temporary-folder.ts';
import { prepareHost, startedHost } from './testing/started-host.ts';

/** What the browser finds at the next start. */
async function storageAtStart(t: TestContext, userData: string): Promise<Record<string, string>> {
  const storage = join(userData, 'Local Storage/leveldb');
  const { platform, start } = prepareHost(t, { userData });
  const found: Record<string, string> = {};
  // Takes the place of the browser's launch, which the host calls after restoring the storage, and
  // records the files found then.
  platform.lifecycle.launch = async () => {
    for (const name of readdirSync(storage)) found[name] = readFileSync(join(storage, name), 'utf8');
  };
  await start();
  return found;
}

/**
 * The dot joins to the storage folder itself, so the second case deletes all of it.
 */
const EMPTIED = ['000003.log', '.'];

for (const deleted of EMPTIED)
  test(`what a cleaning program deletes of the pages' storage is back before the browser starts: ${deleted}`, async (t) => {
    const userData = temporaryFolder(t);
    const storage = join(userData, 'Local Storage/leveldb');
    mkdirSync(storage, { recursive: true });
    for (const name of ['000003.log', 'CURRENT']) writeFileSync(join(storage, name), name);
    const first = await startedHost(t, { userData });
    // Both changes come after the start, so a copy made only at the start would fail the
    // comparison below.
    writeFileSync(join(storage, '000003.log'), ' and an answer', { flag: 'a' });
    writeFileSync(join(storage, '000007.ldb'), 'written since');
    await first.quit();
    rmSync(join(storage, deleted), { recursive: true });

    assert.deepEqual(await storageAtStart(t, userData), {
      '000003.log': '000003.log and an answer',
      '000007.ldb': 'written since',
      CURRENT: 'CURRENT',
    });
  });

test('a storage that the browser has begun anew takes no changes of the old one', async (t) => {
  const userData = temporaryFolder(t);
  const storage = join(userData, 'Local Storage/leveldb');
  const write = (names: string[]) => {
    mkdirSync(storage, { recursive: true });
    for (const name of names) writeFileSync(join(storage, name), name);
  };
  write(['000009.log', 'MANIFEST-000007']);
  await (await startedHost(t, { userData })).quit();
  rmSync(storage, { recursive: true });
  // The lower numbers are those of a fresh storage. Its files must stay alone: neither 000009.log
  // nor the old manifest may come back beside them.
  write(['000003.log', 'MANIFEST-000002']);
  assert.deepEqual(Object.keys(await storageAtStart(t, userData)), ['000003.log', 'MANIFEST-000002']);
});
