// A blind test as its operator runs it: the real application from a clone, with the digests that the scripts print.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { appendFileSync, cpSync, realpathSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { inRepository } from '../../desktop/scripts/repository.ts';
import { temporaryFolder } from '../../desktop/src/base/testing/temporary-folder.ts';
import { readLog } from '../../desktop/src/host/testing/started-host.ts';
import { asRecord } from '../../desktop/src/shared/values.ts';
import { startReadySeller } from '../harness/ready-seller.ts';
import { blindTestVariables, commitEverything, freezesIn } from './blind-test-tree.ts';

/**
 * Copies the sources into a temporary repository, runs one blind session in the real application
 * there, changes a source file and tries a second session. The commit comes before the scripts
 * compute the digests, and the application starts only afterwards, with those digests in its
 * environment. Once it has quit, the freeze folder and the log on disk show what happened in each
 * session.
 */
const SOURCES = ['desktop/scripts', 'desktop/src', 'desktop/ui', 'stand-ins', 'tests/harness'];

test('a session is frozen before its microphone opens, and none opens after a source file has changed', async (t) => {
  const repository = realpathSync(temporaryFolder(t));
  for (const path of [...SOURCES, 'package.json', 'package-lock.json', '.gitignore'])
    cpSync(inRepository(path), join(repository, path), { recursive: true });
  symlinkSync(inRepository('node_modules'), join(repository, 'node_modules'), 'junction');
  commitEverything(repository);
  // The scripts run from the copy, and what they print is passed on unchanged as the value of a
  // variable.
  const printedBy = (script: string) =>
    execFileSync(process.execPath, [join(repository, 'desktop/scripts', script)], { encoding: 'utf8' });
  const environment = blindTestVariables(
    printedBy('write-source-freeze-manifest.ts'),
    printedBy('runtime-source-binding.ts'),
  );

  const seller = await startReadySeller(t, {}, { repository, environment });
  await seller.prepare('qwen');
  await seller.start();
  await seller.stop();
  // One additional line break is enough to change the source digest. The first session has ended,
  // so only the next start meets the change.
  appendFileSync(join(repository, 'desktop/src/host/about-application.ts'), '\n');
  await seller.press('start-button');
  await seller.shows('#session-summary', '未建立');
  await seller.quit();

  // The expected list has a single entry, so the second session left no freeze. The command runs
  // inside the freeze folder because the checksum file names `freeze.json` without a path.
  const checked = freezesIn(repository).map(({ directory: cwd }) =>
    execFileSync('sha256sum', ['-c', 'freeze.sha256'], { cwd, encoding: 'utf8' }),
  );
  assert.deepEqual(checked, ['freeze.json: OK\n']);
  // Reduces the log to the starts, freezes, microphones and results of the checks; an empty array
  // drops any other record.
  const steps = readLog(seller.desktop.userData).flatMap(({ type, detail }) => {
    if (type === 'blind_test.post_run_binding_checked')
      return `verified: ${JSON.stringify(asRecord(detail).postRunBindingVerified)}`;
    return /^runtime\.started|freeze_created|microphone\.started/.test(type) ? type : [];
  });
  const frozen = ['runtime.started', 'blind_test.freeze_created', 'renderer.microphone.started', 'verified: true'];
  // On a busy machine the session may have to open its microphone again.
  const inOrder = steps.filter((step, index) => step !== steps[index - 1]);
  // The second session does start, but neither a freeze nor a microphone follows, and its check
  // reports false.
  assert.deepEqual(inOrder, [...frozen, 'runtime.started', 'verified: false']);
  assert.deepEqual(seller.takeProblems(), []);
});
