/*
 * Compares the two native digests with `sha256Hex` from `shared` over the same random bytes.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { open } from 'node:fs/promises';
import { join } from 'node:path';
import { test } from 'node:test';
import { sha256Hex } from '../shared/sha256.ts';
import { digestFile, sha256Digest } from './digest.ts';
import { replaceFile } from './replace-file.ts';
import { temporaryFolder } from './testing/temporary-folder.ts';

test('a file of many pieces has the digest of its bytes, and reading it can be aborted', async (t) => {
  const path = join(temporaryFolder(t), 'model.bin');
  // More than two pieces of 1,048,576 bytes: the remaining 102,848 make the last read a partial
  // one.
  const bytes = randomBytes(2_200_000);
  await replaceFile(path, bytes);
  await using file = await open(path);
  assert.deepEqual(await digestFile(file), { sha256: sha256Hex(bytes), bytes: bytes.length });
  assert.equal(sha256Digest(bytes), sha256Hex(bytes));
  // The signal is checked before each read, so an aborted one rejects even at the file's end.
  await assert.rejects(digestFile(file, AbortSignal.abort()), { name: 'AbortError' });
});
