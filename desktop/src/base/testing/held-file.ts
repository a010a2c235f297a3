// Simulates a file locked by another program, such as a Windows virus scanner. Linux has no such lock, so the file
// system calls are mocked.
import fs from 'node:fs';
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
