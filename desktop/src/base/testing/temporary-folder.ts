// A folder of its own for one test, gone when the test ends.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

export function temporaryFolder(t: { after(cleanUp: () => void): void }): string {
  const folder = mkdtempSync(join(tmpdir(), 'tingfan-test-'));
  const remove = () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  // Last of all, because Windows removes no folder with an open file. Node runs a test's clean-ups in their order, and
  // one that a clean-up adds at the end. Other scopes go backwards.
  t.after('signal' in t ? () => t.after(remove) : remove);
  return folder;
}
