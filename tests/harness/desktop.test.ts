// The harness's own promise: nothing that it started survives the test's process.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { helperLine, startHelper, stopHelper } from '../../desktop/scripts/helper-process.ts';
import { temporaryFolder } from '../../desktop/src/base/testing/temporary-folder.ts';
import { until } from '../../desktop/src/base/testing/until.ts';
import { SMALL_HOST } from '../platform/kills.ts';
import { processesWith } from './processes.ts';

test('a test that is killed leaves no display, sound server, host or browser', async (t) => {
  const folder = temporaryFolder(t);
  const interrupted = `
    const desktop = await (await import(${JSON.stringify(join(import.meta.dirname, 'desktop.ts'))})).startDesktop();
    await desktop.startAudio();
    await (await desktop.launch({ script: ${JSON.stringify(SMALL_HOST)} })).page('main');
    console.log('running');`;
  // The desktop makes its folder below TMPDIR, so this path, in an environment or on a command
  // line, marks the processes that belong to the run.
  const run = startHelper(process.execPath, ['--eval', interrupted], { ...process.env, TMPDIR: folder });
  await helperLine(run, /^running$/);
  const programs = () => processesWith(folder).map(({ program }) => program);
  // Shows that the search does find them; otherwise the empty list awaited at the end would prove
  // nothing.
  for (const program of ['Xvfb', 'openbox', 'pulseaudio']) assert.ok(programs().includes(program), program);
  // SIGKILL cannot be caught, so none of the clean-up that `startDesktop` deferred runs in that
  // process.
  await stopHelper(run, 'SIGKILL');
  // Polls, since the programs may outlast the killed process by a moment.
  await until(() => programs().length === 0);
});
