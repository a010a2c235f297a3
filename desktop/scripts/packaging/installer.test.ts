// The installer's settings, around a stand-in for Electron. What comes out cannot run, but its files can be read.
import assert from 'node:assert/strict';
import { appendFileSync, cpSync, mkdirSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../src/base/testing/temporary-folder.ts';
import { shippedFiles } from '../release/files-step.ts';
import { runStep, verdictText } from '../release/run-steps.ts';
import { inInstallerTools, packageForWindows } from './installer.ts';

interface Fuses {
  getCurrentFuseWire(program: string): Promise<Record<string, unknown>>;
}

/** What Electron's program holds: a text to find them by, their version, their number, and "1" for each that is on. */
const EIGHT_FUSES = 'dL7pKGdnNz796PbbjQWNKmHXBZaB9tsX\x01\x0811111111';
const [ON, OFF] = ['1', '0'].map((state) => state.charCodeAt(0));

test('the program holds every file as this source builds it, a damaged one is noticed, and no debugger gets in', async (t) => {
  const folder = temporaryFolder(t);
  const at = (path: string) => join(folder, path);
  // Any unsigned Windows program will do.
  cpSync(inInstallerTools('electron-winstaller/vendor/7z-x64.exe'), at('electron/electron.exe'));
  appendFileSync(at('electron/electron.exe'), EIGHT_FUSES);
  mkdirSync(at('electron/resources'));
  await packageForWindows(at('output'), ['--dir', `-c.electronDist=${at('electron')}`]);
  const executable = at('output/win-unpacked/tingfan.exe');

  const candidate = { executable, workFolder: folder, environment: {} };
  const sound = await runStep(shippedFiles(executable), candidate);
  assert.equal(sound.result, 'passed', verdictText(sound));
  appendFileSync(at('output/win-unpacked/resources/app.asar.unpacked/document-reader/reader-process.mjs'), '!');
  mkdirSync(at('output/win-unpacked/resources/app'));
  writeFileSync(at('output/win-unpacked/resources/app/index.js'), '');
  const { remarks } = await runStep(shippedFiles(executable), candidate);
  assert.deepEqual(remarks[0]?.split('\n'), [
    `damaged, or from another source: ${join('document-reader', 'reader-process.mjs')}`,
    `not from this source: ${at('output/win-unpacked/resources/app/index.js')}`,
  ]);

  const fuses: Fuses = createRequire(import.meta.url)(inInstallerTools('@electron/fuses'));
  const [runAsNode, , nodeOptions, inspect] = Object.values(await fuses.getCurrentFuseWire(executable));
  assert.deepEqual({ runAsNode, nodeOptions, inspect }, { runAsNode: ON, nodeOptions: OFF, inspect: OFF });
});

test('a failure tells its reason in one line, and what to do where the downloads are barred', async (t) => {
  const folder = temporaryFolder(t);
  const missing = join(folder, 'electron');
  await assert.rejects(packageForWindows(join(folder, 'output'), ['--dir', `-c.electronDist=${missing}`]), {
    message: /^The installer could not be made: .* does not exist: .*\.\n.*ELECTRON_MIRROR.*\.$/,
  });
});
