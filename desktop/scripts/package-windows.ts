// `npm run package:windows`: the installer and the portable program. It downloads Electron and its own tools.
import { packageForWindows } from './packaging/installer.ts';
import { inRepository } from './repository.ts';

if (process.platform === 'win32') {
  await packageForWindows(inRepository('dist/installer'));
  console.log(
    'Built dist/installer. Check it with `npm run release-check -- dist/installer/win-unpacked/tingfan.exe`.',
  );
} else {
  console.error('The Windows installer can be made only on Windows, with an open network.');
  process.exitCode = 1;
}
