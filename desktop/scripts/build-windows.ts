// `npm run build:windows`
import { buildWindowsFolder } from './packaging/windows-folder.ts';
import { inRepository } from './repository.ts';

// A failure rejects here and ends the script before the success message is printed.
await buildWindowsFolder(inRepository('dist/windows'));
console.log('Built dist/windows. On Windows, `npx electron dist/windows` runs it.');
// This is only a warning: the exit code still reports success.
if (process.platform !== 'win32')
  console.log(
    "It holds this machine's image libraries, so on Windows it cannot read pictures or PDFs: build it there.",
  );
