import assert from 'node:assert/strict';
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { createProtectedStrings } from './protected-strings.ts';

test('a changed byte, a cut text and the key of another folder all fail', async (t) => {
  const [folder, otherFolder] = [temporaryFolder(t), temporaryFolder(t)];
  const codec = createProtectedStrings(() => folder);
  const bytes = await codec.encrypt('密钥');
  assert.notDeepEqual(await codec.encrypt('密钥'), bytes);
  await assert.rejects(codec.decrypt(Buffer.from(bytes.map((byte, index) => (index === 13 ? byte ^ 1 : byte)))));
  await assert.rejects(codec.decrypt(bytes.subarray(0, 8)));
  await assert.rejects(createProtectedStrings(() => otherFolder).decrypt(bytes));
  if (process.platform !== 'win32') assert.equal(statSync(join(folder, 'protected-strings.key')).mode & 0o777, 0o600);
});

test('a damaged key makes the strings unavailable and is left for the user to restore', async (t) => {
  const folder = temporaryFolder(t);
  writeFileSync(join(folder, 'protected-strings.key'), 'cut');
  assert.equal(await createProtectedStrings(() => folder).available(), false);
  assert.equal(readFileSync(join(folder, 'protected-strings.key'), 'utf8'), 'cut');
});
