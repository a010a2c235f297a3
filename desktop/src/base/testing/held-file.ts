// Simulates a file locked by another program, such as a Windows virus scanner. Linux has no such lock, so the file
// system calls are mocked.
import fs from 'node:fs';
import { DatabaseSync } from 'node:sqlite';
import type { TestContext } from 'node:test';
import { codedError } from '../../shared/errors.ts';

/** Makes replacing the file fail, and reading it too unless `readable` is set. Returns a function that unlocks it. */
export function holdFile(t: TestContext, path: string, { readable = false, attempts = Infinity } = {}): () => void {
  const { readFileSync, renameSync } = fs;
  let refusalsLeft = attempts;
  const refuse = (file: unknown) => {
    if (file === path && refusalsLeft-- > 0) throw codedError('EBUSY');
  };
  t.mock.method(fs, 'renameSync', (source: string, destination: string) => {
    refuse(destination);
    renameSync(source, destination);
  });
  t.mock.method(fs, 'readFileSync', (file: string, encoding: BufferEncoding) => {
    if (!readable) refuse(file);
    return readFileSync(file, encoding);
  });
  return () => void (refusalsLeft = 0);
}

/**
 * Another program lets others only read the database, for so many attempts to open it. SQLite itself would have to open it
 * anew, so its connections are made to refuse writes.
 */
export function forbidWriting(t: TestContext, path: string, attempts = Infinity): void {
  const { exec } = DatabaseSync.prototype;
  const seen = new WeakSet<DatabaseSync>();
  let refusalsLeft = attempts;
  t.mock.method(DatabaseSync.prototype, 'exec', function (this: DatabaseSync, sql: string) {
    const isNew = !seen.has(this) && this.location() === path;
    seen.add(this);
    if (isNew && refusalsLeft-- > 0) exec.call(this, 'PRAGMA query_only = ON');
    exec.call(this, sql);
  });
}
