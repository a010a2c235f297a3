// Another program holding a file, as a virus scanner does on Windows. Linux has no such lock, so the calls are bent.
import fs from 'node:fs';
import type { TestContext } from 'node:test';
import { codedError } from '../../shared/errors.ts';

/** Refuses to replace the file and, unless it is `readable`, to read it. The result lets go of it. */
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
