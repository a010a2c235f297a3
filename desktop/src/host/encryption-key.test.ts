/*
 * Checks that the file with the encryption key is put right before `launch`, the point at which
 * the desktop reads it. The first tests damage the file after two sound runs and look at what
 * `launch` then finds. The last one replaces the key at several starts and follows a sign-in, a
 * saved credential and a history record until the first key is brought back.
 */
import assert from 'node:assert/strict';
import fs, { globSync, readFileSync, renameSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { mock, test } from 'node:test';
import { startTestStandIns } from '../../../stand-ins/testing/test-stand-ins.ts';
import { temporaryFolder } from '../base/testing/temporary-folder.ts';
import { signIn } from '../membership/testing/member.ts';
import { keepEncryptionKey } from './encryption-key.ts';
import { prepareHost, startedHost } from './testing/started-host.ts';

const damages: Record<string, (path: string) => void> = {
  deleted: rmSync,
  emptied: truncateSync,
  'filled with zeros': (path) => writeFileSync(path, Buffer.alloc(60)),
  'deleted, after a full disk had no room for a copy of a newer key': (path) => {
    writeFileSync(path, '{"os_crypt":{"encrypted_key":"newer"}}');
    // The copy cannot be written, and `keepEncryptionKey` swallows the error. The older copy is
    // set aside only before the rename, so it is still there when the original is deleted.
    const write = mock.method(fs, 'writeFileSync', () => assert.fail('ENOSPC: no space left on device, write'));
    keepEncryptionKey(dirname(path));
    write.mock.restore();
    rmSync(path);
  },
};
for (const [damage, apply] of Object.entries(damages))
  test(`the key to all that is encrypted is back before the desktop reads it: ${damage}`, async (t) => {
    const userData = temporaryFolder(t);
    const path = join(userData, 'Local State');
    const latest = '{"name in a later Electron":"made anew"}';
    // The second text has no `os_crypt`, so `keyIn` compares it as a whole and takes it for a new
    // key.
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

test('after Windows has refused the key for days, the first one opens again what it had closed', async (t) => {
  const userData = temporaryFolder(t);
  const path = join(userData, 'Local State');
  const { network, membership, close } = await startTestStandIns();
  t.after(close);

  /** Like Electron, it makes a new key when Windows refuses the stored one. */
  async function run(isKeyRefused: boolean) {
    const host = prepareHost(t, { userData, network, env: { MORVIK_MEMBERSHIP_URL: membership.url } });
    const { lifecycle, protectedStrings } = host.platform;
    const { encrypt, decrypt } = protectedStrings;
    lifecycle.launch = async () => {
      // Written at launch, after `keepEncryptionKey` has run, so each new key is copied only at
      // the following start.
      if (isKeyRefused) writeFileSync(path, `{"os_crypt":{"encrypted_key":"${crypto.randomUUID()}"}}`);
      const key = readFileSync(path, 'utf8');
      // The key is put before the text. Under another key `split` finds nothing to cut, `before`
      // holds everything, and the assertion fails as a refused decryption would.
      protectedStrings.encrypt = (text) => encrypt(key + text);
      protectedStrings.decrypt = async (bytes) => {
        const [before, text] = (await decrypt(bytes)).split(key);
        assert.equal(before, '');
        return text!;
      };
    };
    const { services } = await host.start();
    return { ...host, history: services.translationHistoryStore! };
  }

  const first = await run(true);
  await signIn(first.ask);
  await first.ask('saveCredentials', 'qwen', { apiKey: 'sk-planted-0123456789abcdef' });
  const record = await first.history.begin('session');
  await first.quit();
  for (const isKeyRefused of [true, true, true, false]) {
    const { ask, quit } = await run(isKeyRefused);
    // Even the last of these runs, which keeps its key, has the fourth key and not the first.
    assert.equal((await ask('getBootstrap')).membership.authenticated, false);
    await quit();
  }

  // What docs/support.md tells support to do.
  const [oldest] = globSync('Local State.until-*', { cwd: userData }).sort();
  // The time in the names makes them sort by age, so this is the key of the first run.
  renameSync(join(userData, oldest!), path);
  const { ask, history } = await run(false);
  const { membership: account, credentialStatuses } = await ask('getBootstrap');
  assert.deepEqual([account.authenticated, credentialStatuses.qwen.configured], [true, true]);
  assert.equal((await history.get(record)).status, 'interrupted');
});
