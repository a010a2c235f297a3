// The installer's settings, around a stand-in for Electron. What comes out cannot run, but its files can be read.
import assert from 'node:assert/strict';
import { appendFileSync, cpSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { temporaryFolder } from '../../src/base/testing/temporary-folder.ts';
import { shippedFiles } from '../release/files-step.ts';
import { runStep, verdictText } from '../release/run-steps.ts';
import { inInstallerTools, isSigned, packageForWindows } from './installer.ts';

/**
 * `createRequire` loads the package by its path and brings no types along, so this names the one
 * function that the test calls.
 */
interface Fuses {
  getCurrentFuseWire(program: string): Promise<Record<string, unknown>>;
}

/** What Electron's program holds: a text to find them by, their version, their number, and "1" for each that is on. */
const EIGHT_FUSES = 'dL7pKGdnNz796PbbjQWNKmHXBZaB9tsX\x01\x0811111111';
/**
 * The fuses are read back as character codes: "1" becomes 49 and "0" becomes 48.
 */
const [ON, OFF] = ['1', '0'].map((state) => state.charCodeAt(0));

function makeElectron(folder: string): void {
  // Any unsigned Windows program will do.
  cpSync(inInstallerTools('electron-winstaller/vendor/7z-x64.exe'), join(folder, 'electron.exe'));
  // Packaging changes the fuses inside the program and needs this text to find them. All eight
  // start as on, so one that reads as off later was turned off by the packaging.
  appendFileSync(join(folder, 'electron.exe'), EIGHT_FUSES);
  mkdirSync(join(folder, 'resources'));
}

test('the program holds every file as this source builds it, a damaged one is noticed, and no debugger gets in', async (t) => {
  const folder = temporaryFolder(t);
  const at = (path: string) => join(folder, path);
  makeElectron(at('electron'));
  // `--dir` ends with the unpacked folder and makes no installer. `electronDist` points to the
  // folder made above, so Electron is not downloaded.
  await packageForWindows(at('output'), ['--dir', `-c.electronDist=${at('electron')}`]);
  const executable = at('output/win-unpacked/tingfan.exe');

  const candidate = { executable, workFolder: folder, environment: {} };
  // The untouched build has to pass first. Otherwise the remarks further down could have another
  // cause than the damage done here.
  const sound = await runStep(shippedFiles(executable), candidate);
  assert.equal(sound.result, 'passed', verdictText(sound));
  // One more byte is enough to make the file differ from what the source builds.
  appendFileSync(at('output/win-unpacked/resources/app.asar.unpacked/document-reader/reader-process.mjs'), '!');
  mkdirSync(at('output/win-unpacked/resources/app'));
  writeFileSync(at('output/win-unpacked/resources/app/index.js'), '');
  const { remarks } = await runStep(shippedFiles(executable), candidate);
  assert.deepEqual(remarks[0]?.split('\n'), [
    `damaged, or from another source: ${join('document-reader', 'reader-process.mjs')}`,
    `not from this source: ${at('output/win-unpacked/resources/app/index.js')}`,
  ]);

  const signed = inInstallerTools('electron-winstaller/vendor/signtool.exe');
  // One program of each kind, so that an `isSigned` with a constant answer fails.
  assert.deepEqual([executable, signed].map(isSigned), [false, true]);

  const fuses: Fuses = createRequire(import.meta.url)(inInstallerTools('@electron/fuses'));
  // `Object.values` puts whole-number keys first, in ascending order, so the places are the fuses'
  // own numbers: 0, 2 and 3. Number 1 is skipped.
  const [runAsNode, , nodeOptions, inspect] = Object.values(await fuses.getCurrentFuseWire(executable));
  assert.deepEqual({ runAsNode, nodeOptions, inspect }, { runAsNode: ON, nodeOptions: OFF, inspect: OFF });
});

test('a failure tells its reason in one line, and what to do where the downloads are barred', async (t) => {
  const folder = temporaryFolder(t);
  const missing = join(folder, 'electron');
  // A dot matches no line break, so the message must have exactly two lines: the reason, then the
  // advice. `ELECTRON_MIRROR` in the second shows that `giveReason` chose the advice on downloads,
  // not the one on signing.
  await assert.rejects(packageForWindows(join(folder, 'output'), ['--dir', `-c.electronDist=${missing}`]), {
    message: /^The installer could not be made: .* does not exist: .*\.\n.*ELECTRON_MIRROR.*\.$/,
  });
});

/**
 * On Windows `skip` becomes the sentence, which the runner shows as the reason. Elsewhere it is
 * `false`, and the test runs.
 */
const scripted = { skip: process.platform === 'win32' && 'the tools in this test are shell scripts' };

/**
 * `packageForWindows` starts electron-builder without an environment of its own, so it inherits
 * what is set here. The names are deleted afterwards, or the next test would package with them
 * too.
 */
function setForTest(t: TestContext, settings: Record<string, string>): void {
  Object.assign(process.env, settings);
  t.after(() => Object.keys(settings).forEach((name) => delete process.env[name]));
}

test('the portable program gets our script, for which electron-builder has no setting', scripted, async (t) => {
  const folder = temporaryFolder(t);
  const at = (path: string) => join(folder, path);
  const writeScript = (name: string, script: string) =>
    writeFileSync(at(name), `#!/bin/sh\n${script}`, { mode: 0o755 });
  makeElectron(at('electron'));
  mkdirSync(at('nsis/plugins'), { recursive: true });
  writeFileSync(at('nsis/elevate.exe'), '');
  // Takes the place of the NSIS compiler. It reads its input to the end, so that the writer meets
  // no closed pipe, and writes each argument on a line of its own into `told`.
  writeScript('nsis/makensis', `cat >/dev/null; printf '%s\\n' "$@" >'${at('told')}'`);
  // Takes the place of 7-Zip: packs nothing, but leaves an empty file under each name that ends in
  // `.7z`.
  writeScript('pack', 'for file; do case $file in *.7z) : >"$file";; esac; done');
  setForTest(t, {
    ELECTRON_BUILDER_7ZIP_PATH: at('pack'),
    ELECTRON_BUILDER_NSIS_DIR: at('nsis'),
    ELECTRON_BUILDER_NSIS_RESOURCES_DIR: at('nsis'),
  });
  // Each run of `makensis` overwrites `told`, so the portable program is the only target.
  await packageForWindows(at('output'), ['-c.win.target=portable', `-c.electronDist=${at('electron')}`]);
  // The hook's entry `!include` arrives as an `-X` argument, which NSIS carries out before the
  // script. With the `m` flag, `^` and `$` fit that one line among the others.
  assert.match(readFileSync(at('told'), 'utf8'), /^-X!include ".*installer\.nsh"$/m);
});

test('a failed signature tells what the signing tool says', scripted, async (t) => {
  const folder = temporaryFolder(t);
  const at = (path: string) => join(folder, path);
  makeElectron(at('electron'));
  writeFileSync(at('old.pfx'), '');
  // The tool fails whatever it is given, so an empty certificate file will do.
  writeFileSync(at('signtool'), '#!/bin/sh\necho "After expiry filter, 0 certs were left."\nexit 1\n', { mode: 0o755 });
  setForTest(t, { CSC_LINK: at('old.pfx'), CSC_KEY_PASSWORD: 'geheim', SIGNTOOL_PATH: at('signtool') });
  // Three lines: the reason, the tool's words once, even if they were printed twice, and the
  // advice on signing.
  await assert.rejects(packageForWindows(at('output'), ['--dir', `-c.electronDist=${at('electron')}`]), {
    message: /^The installer .* failed 1\nAfter expiry filter, 0 certs were left\.\nCheck CSC_LINK and .*\.$/,
  });
});
