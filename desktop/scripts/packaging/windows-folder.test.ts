import assert from 'node:assert/strict';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { runInNewContext } from 'node:vm';
import { temporaryFolder } from '../../src/base/testing/temporary-folder.ts';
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
  assert.doesNotMatch(readFileSync(join(folder, 'host.cjs'), 'utf8'), /^\/\/ (stand-ins|.*\/testing|.*\/chromium)\//m);

  const page: Record<string, Record<string, () => Promise<unknown>>> = {};
  const electron = {
    contextBridge: { exposeInMainWorld: (name: string, bridge: (typeof page)[string]) => (page[name] = bridge) },
    ipcRenderer: { on() {}, invoke: async () => ({ ok: false, message: '拒绝未知窗口请求' }) },
  };
  runInNewContext(readFileSync(join(folder, 'desktop/build/bridges/host-bridge.js'), 'utf8'), {
    require: () => electron,
  });
  await assert.rejects(page.morvikHost!.getBootstrap!(), { message: '拒绝未知窗口请求' });
});
