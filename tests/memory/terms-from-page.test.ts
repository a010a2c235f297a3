// The term memory from the real main page, across the real border between page and host.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { build } from '../../desktop/scripts/build.ts';
import { term } from '../../desktop/src/memory/terms/testing/opened-store.ts';
import { startDesktop } from '../harness/desktop.ts';
import { launchAccepted } from '../harness/started-application.ts';

/**
 * Runs the build and starts a test desktop side by side, then saves a term through the page of a
 * launched application whose agreement is accepted. The term is read back by two routes: the whole
 * list for a session, and the recall for one sentence that contains it. A term with an empty
 * source text must be refused in between.
 */
const [desktop] = await Promise.all([startDesktop({ after }), build()]);

test('a saved term is in the term list and in the recall', async () => {
  const { ask } = await launchAccepted(desktop);
  await ask('upsertMemory', term('青云杯', 'Qingyun Cup'));
  await assert.rejects(ask('upsertMemory', term('', 'cup')), /中文原词不能为空/);
  assert.equal((await ask('getMemorySessionContext', 'en')).phrases['青云杯'], 'Qingyun Cup');
  const { phrases } = await ask('recallMemoryForSentence', { targetLanguage: 'en', sourceText: '这是青云杯' });
  assert.deepEqual(phrases, { 青云杯: 'Qingyun Cup' });
});
