// The installer's settings, around a stand-in for Electron. What comes out cannot run, but its files can be read.
import assert from 'node:assert/strict';
import { appendFileSync, cpSync, mkdirSync, readdirSync, statSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../src/base/testing/temporary-folder.ts';
import { inInstallerTools, packageForWindows } from './installer.ts';
import { buildWindowsFolder } from './windows-folder.ts';

interface Asar {
  extractAll(archive: string, folder: string): void;
}

interface Fuses {
  getCurrentFuseWire(program: string): Promise<Record<string, unknown>>;
}

/** What Electron's program holds: a text to find them by, their version, their number, and "1" for each that is on. */
const EIGHT_FUSES = 'dL7pKGdnNz796PbbjQWNKmHXBZaB9tsX\x01\x0811111111';
const [ON, OFF] = ['1', '0'].map((state) => state.charCodeAt(0));

const filesIn = (folder: string) =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((file) => statSync(join(folder, file)).isFile())
    .sort();

test('every shipped file is packed once: the reader and the set-up beside the archive, the rest in it; and no debugger gets in', async (t) => {
  const folder = temporaryFolder(t);
  const at = (path: string) => join(folder, path);
  // Any unsigned Windows program will do.
  cpSync(inInstallerTools('electron-winstaller/vendor/7z-x64.exe'), at('electron/electron.exe'));
  appendFileSync(at('electron/electron.exe'), EIGHT_FUSES);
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

  const fuses: Fuses = createRequire(import.meta.url)(inInstallerTools('@electron/fuses'));
  const [runAsNode, , nodeOptions, inspect] = Object.values(
    await fuses.getCurrentFuseWire(at('output/win-unpacked/tingfan.exe')),
  );
  assert.deepEqual({ runAsNode, nodeOptions, inspect }, { runAsNode: ON, nodeOptions: OFF, inspect: OFF });
});
