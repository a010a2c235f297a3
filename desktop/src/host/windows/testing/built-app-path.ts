// An application folder with empty pages where the build would leave them, and the real tokenizer's files.
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { inRepository } from '../../../../scripts/repository.ts';
import { temporaryFolder } from '../../../base/testing/temporary-folder.ts';
import { TOKENIZER_FOLDER } from '../../../memory/live-context/live-context-tokenizer.ts';
import { pageFiles } from '../page-files.ts';

/**
 * The page paths come from pageFiles, so the folder follows the layout that function computes.
 */
export function builtAppPath(t: Parameters<typeof temporaryFolder>[0]): string {
  const appPath = temporaryFolder(t);
  for (const file of Object.values(pageFiles({ appPath }))) {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, '');
  }
  const tokenizerFolder = join(appPath, TOKENIZER_FOLDER);
  // Only the parent is made. The last path segment must not exist yet, or symlinkSync fails with
  // EEXIST.
  mkdirSync(dirname(tokenizerFolder), { recursive: true });
  // Windows creates a junction without the privilege that a directory symlink can need.
  symlinkSync(inRepository(TOKENIZER_FOLDER), tokenizerFolder, 'junction');
  return appPath;
}
