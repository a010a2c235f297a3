// Whether a test can link to a file. On Windows that takes a right which few users have; a junction, which links to a
// folder, takes none.
import { lstatSync, mkdtempDisposableSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

function canLinkToFile(): boolean {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'tingfan-test-'));
  const link = join(folder.path, 'link');
  try {
    symlinkSync(import.meta.filename, link);
    return lstatSync(link).isSymbolicLink();
  } catch {
    return false;
  }
}

/** The reason to skip a test that needs such a link; false where it can run. */
export const noFileLinks = !canLinkToFile() && 'this user may not link to a file';
