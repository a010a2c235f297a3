// The packaged build outside the repository, in what it loads by path: pages, the reader's process and the tokenizer.
import assert from 'node:assert/strict';
import { globSync } from 'node:fs';
import { dirname } from 'node:path';
import { after, test } from 'node:test';
import { signIn } from '../../desktop/src/membership/testing/member.ts';
import { term } from '../../desktop/src/memory/terms/testing/opened-store.ts';
import { officeFile } from '../../desktop/src/product-knowledge/documents/testing/made-documents.ts';
import { startTestStandIns } from '../../stand-ins/testing/test-stand-ins.ts';
import { startDesktop } from '../harness/desktop.ts';
import { packagedBuild } from '../harness/packaged-build.ts';
import { launchAccepted } from '../harness/started-application.ts';
import { CONNECTION } from '../memory/context-host.ts';
import { blindTestVariables, FIRST_SEGMENT } from './blind-test-tree.ts';

const [desktop, executable, standIns] = await Promise.all([
  startDesktop({ after }),
  packagedBuild({ after }),
  startTestStandIns(),
]);
after(standIns.close);
/**
 * Every launch uses the same desktop, which is how a second one finds what the first has stored.
 */
const launch = () => launchAccepted(desktop, { executable, standIns });
/**
 * This one application serves the tests up to the restart, which quits it. A new test that uses
 * these functions has to stand before that one.
 */
const { ask, chooseFile, pressDialogButton, quit } = await launch();
await signIn(ask);

/**
 * The request ends only once its file dialog has been answered, so both must run together.
 * Awaiting the request alone would never finish.
 */
async function addMaterial(name: string) {
  const [materials] = await Promise.all([
    ask('addTranslationMaterial', { targetLanguage: 'en' }),
    chooseFile(officeFile(name)),
  ]);
  return materials;
}

test('it knows that it is packaged, and ships no sources, tests or stand-ins', async () => {
  assert.equal((await ask('getBootstrap')).packaged, true);
  // Installed packages are left out, since they may well carry TypeScript files or test folders of
  // their own.
  const files = globSync('**', { cwd: dirname(executable), exclude: ['**/node_modules/**'] });
  // Filtering against an empty list, instead of counting, makes a failure show the paths that
  // should not be there.
  assert.deepEqual(
    files.filter((file) => /\.ts$|testing|stand-in/.test(file)),
    [],
  );
});

test('the executable is its own document reader', async () => {
  const { files } = await addMaterial('terms.xlsx');
  assert.partialDeepStrictEqual(files[0]?.entries, [{ sourceText: '保温杯', targetText: 'vacuum flask' }]);
  // Only a picture that the native libraries have decoded gets as far as the OCR program, which is not installed.
  await assert.rejects(addMaterial('leaflet.pdf'), /本机图片识字未完成/);
});

test('the tokenizer loads from the shipped files', async () => {
  // The connection is saved only after the tokenizer has been checked against its digests and built.
  const [saved] = await Promise.all([ask('saveContextMemoryConnection', CONNECTION), pressDialogButton('加密保存')]);
  // A cancelled dialog would resolve as well, so the reply has to say that it was confirmed.
  assert.equal(saved.canceled, false);
});

test('a term outlives a restart', async () => {
  await ask('upsertMemory', term('青云杯', 'Qingyun Cup'));
  // The exit code 0 shows an orderly end. The term must be on disk by then, as the next process
  // has nothing else to read it from.
  assert.equal(await quit(), 0);
  const restarted = await launch();
  assert.equal((await restarted.ask('getMemorySessionContext', 'en')).phrases['青云杯'], 'Qingyun Cup');
  await restarted.quit();
});

test('under a blind test it starts, and refuses every session', async () => {
  // Two different values of 64 characters each. They are passed only to this launch, so the other
  // tests run without a blind test.
  const environment = blindTestVariables('a'.repeat(64), 'b'.repeat(64));
  // This `ask` hides the outer one, whose application has already quit.
  const { ask } = await launchAccepted(desktop, { executable, standIns, environment });
  const { settings, blindTestRequired } = await ask('getBootstrap');
  assert.equal(blindTestRequired, true);
  // The user's own key and its route are set up first, so that the refusal below cannot come from
  // a missing credential.
  await ask('saveSettings', { ...settings, apiSource: 'byok' });
  await ask('saveCredentials', 'volcengine', { apiKey: 'stand-in-key' });
  const request = { apiSource: 'byok', provider: 'volcengine', outputMode: 'voice', targetLanguage: 'en' } as const;
  // The message is matched, because a session could also fail to start for other reasons.
  await assert.rejects(ask('startRuntime', { ...request, ...FIRST_SEGMENT }), /源码冻结只允许当前开发态/);
});
