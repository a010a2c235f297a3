import assert from 'node:assert/strict';
import { test } from 'node:test';
import { GENERIC_FAILURE_MESSAGE } from '../messages/known-messages.ts';
import { pageTests } from '../testing/page-tests.ts';
import type * as registry from './elements/ui-elements.ts';
import type * as messageLine from './message-line.ts';
import type * as pageMarks from './page-marks.ts';
import { bareMarkup } from './testing/bare-markup.ts';

const openPage = pageTests<typeof registry & typeof messageLine & typeof pageMarks>(import.meta, {
  modules: ['./elements/ui-elements.ts', './message-line.ts', './page-marks.ts'],
  body: bareMarkup(),
});

test('a message shows in the place that the view displays, and never as a raw error', async (t) => {
  const { page, ui } = await openPage(t);
  const line = await ui.evaluateHandle((state) => state.createMessageLine(state.createUiElements()));

  await line.evaluate(({ showFailure }) => showFailure(new Error('ENOENT C:\\vault')));
  assert.equal(await page.textContent('#runtime-message.error'), GENERIC_FAILURE_MESSAGE);
  assert.equal(await page.isVisible('#settings-message'), false);

  await ui.evaluate(({ writePageMark }) => writePageMark('workspace-view', 'setup'));
  await line.evaluate(({ showMemberMessage }) => showMemberMessage('API 已保存', 'success'));
  assert.equal(await page.textContent('#member-message'), 'API 已保存');
  assert.equal(await page.getAttribute('#runtime-message', 'class'), 'success');
  assert.equal(await page.isVisible('#settings-message'), true);
  assert.equal(await page.textContent('#service-setup-status'), '');

  await ui.evaluate(({ writePageMark }) => writePageMark('settings-section', 'service'));
  await line.evaluate(({ showFailure }) => showFailure(null, '工单读取失败。'));
  assert.equal(await page.textContent('#service-setup-status.error'), '工单读取失败。');
  assert.equal(await page.isVisible('#settings-message'), false);
});

test('the registry names each element that is missing or has the wrong tag', async (t) => {
  const { ui } = await openPage(t);
  const creation = ui.evaluate(({ createUiElements }) => {
    document.getElementById('member-password')!.remove();
    document.getElementById('start-button')!.outerHTML = '<a id="start-button"></a>';
    createUiElements();
  });
  await assert.rejects(creation, /The page lacks button#start-button, input#member-password\n/);
});
