// The set-up of the local programs through the bridge, with small scripts in place of PowerShell and taskkill.
import assert from 'node:assert/strict';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { temporaryFolder } from '../../desktop/src/base/testing/temporary-folder.ts';
import { until } from '../../desktop/src/base/testing/until.ts';
import { startedHost } from '../../desktop/src/host/testing/started-host.ts';
import { SHIPPED_MANIFEST } from '../../desktop/src/product-knowledge/local-ai/manifest.ts';
import { LOCAL_AI_MANIFEST_MISSING_MESSAGE } from '../../desktop/src/shared/product-knowledge/product-documents.ts';
import { layOutRuntime, writeProgram } from '../../stand-ins/local-ai/runtime-folder.ts';

/**
 * Copies a finished runtime to the last argument, which is the folder that the host passes as
 * `-RuntimeDir`. `fs` comes from the lines that `hostWithScript` puts in front.
 */
const INSTALLS = 'fs.cpSync(process.env.DOWNLOAD, process.argv.at(-1), { recursive: true })';
const HANGS = 'setInterval(() => {}, 1000)';

/**
 * `PATH` names only the tools folder, so the host can find no other PowerShell or taskkill. The
 * runtime laid out here is what `INSTALLS` copies. The host's own runtime folder starts without
 * it.
 */
async function hostWithScript(t: TestContext, script: string) {
  const tools = temporaryFolder(t);
  const { runtimeDir, manifest } = await layOutRuntime(temporaryFolder(t));
  // The note is written under another name and then renamed. It therefore appears complete, and
  // `startOf` never parses half a file.
  const NOTES_ITS_START = `
    const fs = require('node:fs');
    fs.writeFileSync(__filename + '.new', JSON.stringify({ pid: process.pid, args: process.argv.slice(2) }));
    fs.renameSync(__filename + '.new', __filename + '.json');`;
  writeProgram(join(tools, 'powershell.exe'), NOTES_ITS_START + script);
  // The host calls it with `/PID`, the number, `/T` and `/F`. Behind node and the script path, the
  // number is `argv[3]`.
  writeProgram(join(tools, 'taskkill.exe'), `${NOTES_ITS_START} process.kill(Number(process.argv[3]));`);
  const run = await startedHost(t, { localAiManifest: manifest, env: { PATH: tools, DOWNLOAD: runtimeDir } });
  // Waits for the note, so its return also proves that the program is running or has run.
  async function startOf(program: string): Promise<{ pid: number; args: string[] }> {
    const note = join(tools, `${program}.cjs.json`);
    await until(() => existsSync(note));
    return JSON.parse(readFileSync(note, 'utf8'));
  }
  return { ...run, tools, startOf };
}

type Run = Awaited<ReturnType<typeof hostWithScript>>;

test('the set-up runs the script and ends ready', async (t) => {
  const { ask, pushed, startOf, platform, host } = await hostWithScript(t, INSTALLS);
  const { runtimeStatus } = host.services.productImport!;
  // Strict equality on two promises: the second call must return the very same one while the first
  // check is under way.
  assert.equal(runtimeStatus(), runtimeStatus(), 'a second question must join the first');
  assert.deepEqual((await ask('getProductImportRuntimeStatus')).missing, ['图片文字识别', '商品资料整理']);

  assert.deepEqual(await ask('setupProductImportRuntime'), {
    ready: true,
    missing: [],
    message: '本地开源识别资源已准备',
  });
  // Exactly two stages are pushed, so the status questions around the set-up report no progress.
  assert.deepEqual(
    pushed('onProductImportProgress').map(({ stage }) => stage),
    ['download', 'ready'],
  );
  const { appPath, home } = platform.lifecycle;
  const runtimeDir = `${home}/.cache/InkriverLight/ProductImportAI`;
  assert.equal(
    (await startOf('powershell.exe')).args.join(' '),
    `-NoProfile -ExecutionPolicy Bypass -File ${appPath}/desktop/scripts/setup-product-local-ai.ps1 -RuntimeDir ${runtimeDir}`,
  );
  // Removing the model after a successful set-up shows that the status is read from the disk again
  // and not remembered.
  rmSync(join(runtimeDir, SHIPPED_MANIFEST.layout.model));
  assert.deepEqual((await ask('getProductImportRuntimeStatus')).missing, ['商品资料整理']);
});

// Exit code 1 means that the script itself failed. Exit code 0 without any files shows that the
// host checks the folder and does not rely on the code.
for (const [script, message] of [
  ['process.exit(1)', '资源下载或校验未完成，请检查网络后重试'],
  ['process.exit(0)', '本地识别资源不完整，请重新准备'],
] as const)
  test(`a script that only calls ${script} fails in plain words`, async (t) =>
    assert.rejects((await hostWithScript(t, script)).ask('setupProductImportRuntime'), { message }));

test('a script that cannot be started fails in plain words', async (t) => {
  const { ask, tools } = await hostWithScript(t, INSTALLS);
  // Removed after the host has started, so the failure comes from the start of the process.
  rmSync(join(tools, 'powershell.exe'));
  await assert.rejects(ask('setupProductImportRuntime'), /无法启动本地识别资源准备/);
});

/**
 * Both ways must end alike. The 25 minutes pass on the test's clock, so nothing really waits.
 */
const endings: Record<string, (run: Run) => unknown> = {
  'a cancel': ({ ask }) => ask('cancelProductKnowledgeImport'),
  '25 minutes': ({ clock }) => clock.tick(25 * 60_000),
};
for (const [what, end] of Object.entries(endings))
  test(`after ${what} the script is ended with its process tree`, async (t) => {
    const run = await hostWithScript(t, HANGS);
    // The expectation is attached before the script is stopped, so the rejection finds a handler.
    const failed = assert.rejects(run.ask('setupProductImportRuntime'), /资源准备已取消，可重新下载继续/);
    const { pid } = await run.startOf('powershell.exe');
    // A second request is turned away while the first one runs, and it must not end or replace it.
    await assert.rejects(run.ask('setupProductImportRuntime'), /请先完成或取消当前商品导入任务/);
    await end(run);
    await failed;
    // `/T` includes the child processes and `/F` forces the end. The number must be that of the
    // script started above.
    assert.deepEqual((await run.startOf('taskkill.exe')).args, ['/PID', `${pid}`, '/T', '/F']);
    assert.equal(existsSync(`/proc/${pid}`), false);
  });

test('a quit ends the script even when taskkill is missing', async (t) => {
  const { ask, quit, startOf, tools } = await hostWithScript(t, HANGS);
  // With the tool gone, the host has to end the script in another way before `quit()` resolves.
  rmSync(join(tools, 'taskkill.exe'));
  const ended = Promise.allSettled([ask('setupProductImportRuntime')]);
  const { pid } = await startOf('powershell.exe');
  await quit();
  assert.equal(existsSync(`/proc/${pid}`), false);
  await ended;
});

test('a manifest without digests downloads nothing', async (t) => {
  // A copy of the shipped manifest in which only the model's digest is absent: one gap is enough
  // to refuse.
  const localAiManifest = { ...SHIPPED_MANIFEST, model: { ...SHIPPED_MANIFEST.model, sha256: null } };
  const { ask, pushed } = await startedHost(t, { localAiManifest });
  await assert.rejects(ask('setupProductImportRuntime'), { message: LOCAL_AI_MANIFEST_MISSING_MESSAGE });
  // Not even the `download` stage is reported, so the refusal comes before any work starts.
  assert.deepEqual(pushed('onProductImportProgress'), []);
});
