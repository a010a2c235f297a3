// `npm run package:windows`: the installer and the portable program. It downloads Electron and its own tools.
import { errorMessage } from '../src/shared/errors.ts';
import { isSigned, packageForWindows } from './packaging/installer.ts';
import { inRepository } from './repository.ts';

/**
 * The return type `never` lets this serve as a `catch` handler: nothing after the awaited call
 * runs once it has failed.
 */
function giveUp(error: unknown): never {
  console.error(errorMessage(error));
  process.exit(1);
}

// Checked first, so that another platform is turned away before any download or build.
if (process.platform !== 'win32') giveUp(new Error('The Windows installer can be made only on Windows.'));
console.log('Making the installer and the portable program. This takes some minutes, the first time more…');
await packageForWindows(inRepository('dist/installer')).catch(giveUp);
// The signature can be read only once the program exists. A missing one is reported, but does not
// fail the run.
if (!isSigned(inRepository('dist/installer/win-unpacked/tingfan.exe')))
  console.log('The programs are NOT SIGNED, so Windows warns sellers of them: CSC_LINK names no certificate.');
console.log('Built dist/installer. Check it with `npm run release-check -- dist/installer/win-unpacked/tingfan.exe`.');
