import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pageTests } from './page-tests.ts';

const openPage = pageTests(import.meta, { modules: [], body: '' });

test('notices an error, a rejection, a policy violation and a request without an answer', async (t) => {
  const { ui, takeProblems } = await openPage(t);
  await ui.evaluate(async ({ bridge }) => {
    queueMicrotask(() => reportError(new Error('thrown')));
    void Promise.reject(new Error('rejected'));
    document.body.setAttribute('style', 'color: red');
    await bridge.showOverlay().catch(() => {});
  });
  const problems = (await takeProblems()).join('\n');
  for (const expected of [/thrown/, /rejected/, /content policy: style-src/, /showOverlay/])
    assert.match(problems, expected);
});

test('the scripted host answers, holds, refuses and pushes', async (t) => {
  const { ui, host } = await openPage(t, { answers: { nativeVoiceSample: () => Uint8Array.of(1, 2) } });
  assert.deepEqual(await ui.evaluate(({ bridge }) => bridge.nativeVoiceSample('Tina')), Uint8Array.of(1, 2));

  const held = host.hold('speechRiskReminder');
  const refusal = ui.evaluate(({ bridge }) => bridge.speechRiskReminder('最便宜').catch(String));
  assert.deepEqual(await host.untilCalled('speechRiskReminder'), ['最便宜']);
  held.reject(new Error('不行'));
  assert.equal(await refusal, 'Error: 不行');

  await ui.evaluate(
    ({ bridge }) => void bridge.onTranslationHistoryWarning(({ message }) => (document.title = message)),
  );
  await host.push('onTranslationHistoryWarning', { message: '未保存' });
  assert.equal(await ui.evaluate(() => document.title), '未保存');
});
