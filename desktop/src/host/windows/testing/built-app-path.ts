// An application folder with empty pages where the build would leave them.
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { temporaryFolder } from '../../../base/testing/temporary-folder.ts';
import { pageFiles } from '../page-files.ts';

export function builtAppPath(t: Parameters<typeof temporaryFolder>[0]): string {
  const appPath = temporaryFolder(t);
  for (const file of Object.values(pageFiles({ appPath }))) {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, '');
  }
  return appPath;
}
