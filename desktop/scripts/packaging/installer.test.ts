// The installer's settings, around a stand-in for Electron. What comes out cannot run, but its files can be read.
import assert from 'node:assert/strict';
import { cpSync, mkdirSync, readdirSync, statSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../src/base/testing/temporary-folder.ts';
import { inInstallerTools, packageForWindows } from './installer.ts';
import { buildWindowsFolder } from './windows-folder.ts';

interface Asar {
  extractAll(archive: string, folder: string): void;
}

const filesIn = (folder: string) =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((file) => statSync(join(folder, file)).isFile())
    .sort();

test('every shipped file is packed once: the reader and the set-up beside the archive, the rest in it', async (t) => {
  const folder = temporaryFolder(t);
  const at = (path: string) => join(folder, path);
  // Any unsigned Windows program will do.
  cpSync(inInstallerTools('electron-winstaller/vendor/7z-x64.exe'), at('electron/electron.exe'));
  mkdirSync(at('electron/resources'));
  await Promise.all([
    packageForWindows(at('output'), ['--dir', `-c.electronDist=${at('electron')}`]),
    buildWindowsFolder(at('shipped')),
  ]);

  const resources = at('output/win-unpacked/resources');
  const asar: Asar = createRequire(import.meta.url)(inInstallerTools('@electron/asar'));
  asar.extractAll(join(resources, 'app.asar'), at('archive'));
  const shipped = filesIn(at('shipped'));
  assert.deepEqual(
    filesIn(at('archive')),
    shipped.filter((file) => !/^(document-reader|desktop\/scripts)\//.test(file)),
  );
  assert.deepEqual(
    filesIn(join(resources, 'app.asar.unpacked')),
    shipped.filter((file) => file.startsWith('document-reader/')),
  );
  assert.deepEqual(
    filesIn(join(resources, 'product-import-setup')),
    filesIn(at('shipped/desktop')).filter((file) => file.startsWith('scripts/')),
  );
  assert.ok(statSync(at('output/win-unpacked/tingfan.exe')).isFile());
});
