/*
 * Builds the real Windows folder and looks into the result, then gives the build bad input and
 * expects it to stop with a sentence that names the cause. The finished folder is judged by its
 * files, by the text of its notices, and by running its preload script outside Electron. The
 * missing licence is tried on `writeNotices` directly. The damaged agreements and the bad version
 * go through the whole build script, in a copy of the repository, so that the real sources stay as
 * they are.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { cpSync, existsSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { runInNewContext } from 'node:vm';
import { temporaryFolder } from '../../src/base/testing/temporary-folder.ts';
import { inRepository } from '../repository.ts';
import { NOTICES_FILE, writeNotices } from './third-party-notices.ts';
import { buildWindowsFolder } from './windows-folder.ts';

test('the Windows folder is whole, and its preload script hands the page a bridge with unchanged error texts', async (t) => {
  const folder = temporaryFolder(t);
  await buildWindowsFolder(folder);
  for (const file of [
    'host.cjs',
    'desktop/scripts/setup-product-local-ai.ps1',
    'desktop/scripts/product-local-ai-manifest.json',
    'desktop/build/pages/overlay.js',
    'desktop/src/legal/user.txt',
    'desktop/src/assets/voices/tina.wav',
  ])
    assert.ok(existsSync(join(folder, file)), file);
  // esbuild heads each bundled module with a comment that holds its path. None may come from the
  // folders that serve tests.
  assert.doesNotMatch(readFileSync(join(folder, 'host.cjs'), 'utf8'), /^\/\/ (stand-ins|.*\/testing|.*\/chromium)\//m);

  // `notice` sets a blank line between title, rule and text. The pattern therefore asks for the
  // title, the rule and at least one character of text behind it. Recordings and model files have
  // no `package.json`, so their title is the folder's name alone.
  const notices = readFileSync(join(folder, NOTICES_FILE), 'utf8');
  // Bundled into the host, the pages and the reader; copied; no text of its own; recorded; trained.
  for (const name of ['ws 8', 'uqr 0', 'yauzl 3', 'sharp 0', 'saxes 5', 'voices', 'qwen-context-tokenizer'])
    assert.match(notices, new RegExp(`^${name}.*\\n\\n=+\\n\\n.`, 'm'), name);

  const page: Record<string, Record<string, () => Promise<unknown>>> = {};
  // The refusal comes back as a value, not as a thrown error, since Electron would put words of
  // its own before an error's message.
  const electron = {
    contextBridge: { exposeInMainWorld: (name: string, bridge: (typeof page)[string]) => (page[name] = bridge) },
    ipcRenderer: { on() {}, invoke: async () => ({ ok: false, message: '拒绝未知窗口请求' }) },
  };
  // The script sees `require` and the language's own objects, nothing else of Node.
  runInNewContext(readFileSync(join(folder, 'desktop/build/bridges/host-bridge.js'), 'utf8'), {
    require: () => electron,
  });
  await assert.rejects(page.morvikHost!.getBootstrap!(), { message: '拒绝未知窗口请求' });
});

test('a package without its licence stops the build', (t) => {
  const folder = temporaryFolder(t);
  // `package.json` fits none of the licence file names, so `licenceTexts` comes back empty.
  writeFileSync(join(folder, 'package.json'), '{"name":"unlicensed","version":"1.0.0"}');
  assert.throws(() => writeNotices(folder, [folder]), /would be shipped without its licence/);
});

test('the build stops at a damaged agreement, and at a version with which no program starts, and names it', (t) => {
  const copy = temporaryFolder(t);
  // The dot after `desktop` stands for either path separator. The assets can stay out because the
  // agreements are checked before any folder is copied.
  const isSource = (path: string) => !/node_modules|desktop.(build|test-results|src.assets)/.test(path);
  cpSync(inRepository('desktop'), join(copy, 'desktop'), { recursive: true, filter: isSource });
  cpSync(inRepository('package.json'), join(copy, 'package.json'));
  symlinkSync(inRepository('node_modules'), join(copy, 'node_modules'), 'junction');
  const agreement = join(copy, 'desktop/src/legal/privacy.txt');
  const manifest = join(copy, 'package.json');
  const beta = readFileSync(manifest, 'utf8').replace(/"version": ".*"/, '"version": "1.0.0-beta.1"');
  const damages: [file: string, damaged: string | Uint8Array, complaint: RegExp][] = [
    [agreement, `${readFileSync(agreement, 'utf8')}\n`, /Nobody could accept privacy\.txt: .* line feed/],
    // "隐私政策" as Word saves it.
    [agreement, Buffer.from('d2fecbbdd5feb2df', 'hex'), /Nobody could read privacy\.txt: save it as UTF-8/],
    [manifest, beta, /version 1\.0\.0-beta\.1 in package\.json: write three numbers/],
  ];
  // No damage is undone, so the order counts. The version is checked before the agreements: with
  // the manifest damaged first, the later rounds would complain of the version instead.
  for (const [file, damaged, complaint] of damages) {
    writeFileSync(file, damaged);
    // A new process each time, because `package.json` is imported as a module and would be read
    // only once in this one.
    const build = spawnSync(process.execPath, [join(copy, 'desktop/scripts/build-windows.ts')], { encoding: 'utf8' });
    assert.equal(build.status, 1);
    assert.match(build.stderr, complaint);
  }
});
