/*
 * Checks that taking the lock survives a file that SQLite cannot read: the file is emptied and
 * locked, and a second take in the same process gets null.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { takeInstanceLock } from './instance-lock.ts';

test('a damaged lock file still locks, and only once', (t) => {
  const folder = temporaryFolder(t);
  writeFileSync(join(folder, 'instance.lock'), 'not a database');
  const lock = takeInstanceLock(folder, () => {})!;
  t.after(lock.release);
  assert.equal(
    takeInstanceLock(folder, () => {}),
    null,
  );
});
