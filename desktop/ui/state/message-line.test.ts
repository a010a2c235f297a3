import assert from 'node:assert/strict';
import { test } from 'node:test';
import { GENERIC_FAILURE_MESSAGE } from '../messages/known-messages.ts';
import { LIVE_NOTICES } from '../messages/live-notices.ts';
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

test('a passing notice loses its tone after a while, and a lasting one that follows it does not', async (t) => {
  const { page, ui } = await openPage(t);
  await page.clock.install();
  const line = await ui.evaluateHandle((state) => state.createMessageLine(state.createUiElements()));
  const gap = '检测到收音数据中断，最长间隔 346 ms；请检查设备负载或弱网环境。';

  async function toneLongAfter(...texts: string[]): Promise<string | null> {
    for (const text of texts)
      await line.evaluate((messages, told) => messages.showWorkbenchMessage(told, 'error'), text);
    await page.clock.runFor(60_000);
    return page.getAttribute('#runtime-message', 'class');
  }

  assert.equal(await toneLongAfter(gap), 'normal');
  assert.equal(await toneLongAfter(LIVE_NOTICES.clipping), 'normal', 'one shout');
  assert.equal(await toneLongAfter(LIVE_NOTICES.noisy), 'normal', 'one strip of packing tape');
  assert.equal(await toneLongAfter(gap, LIVE_NOTICES.retriesExhausted), 'error');
});

test('a note on the session takes the place of a notice only once the seller could read it', async (t) => {
  const { page, ui } = await openPage(t);
  await page.clock.install();
  const line = await ui.evaluateHandle((state) => state.createMessageLine(state.createUiElements()));
  const note = '收音环境已恢复稳定。';

  for (const [notice, tone, isReplaced] of [
    [LIVE_NOTICES.sentenceRefused, 'normal', false],
    [LIVE_NOTICES.sentenceRefused, 'success', false],
    [LIVE_NOTICES.outputBack, 'normal', false],
    [LIVE_NOTICES.voiceReconnecting, 'normal', false],
    [LIVE_NOTICES.voiceReconnecting, 'success', true],
    [LIVE_NOTICES.pauseFailed, 'normal', true],
  ] as const) {
    await line.evaluate((messages, told) => messages.showWorkbenchMessage(told, 'error'), notice);
    await line.evaluate((messages, [told, as]) => messages.showProgress(told, as), [note, tone] as const);
    assert.equal(await page.textContent('#runtime-message'), isReplaced ? note : notice);
  }
  await line.evaluate((messages, told) => messages.showWorkbenchMessage(told, 'error'), LIVE_NOTICES.outputBack);
  await page.clock.runFor(21_000);
  await line.evaluate((messages, told) => messages.showProgress(told), note);
  assert.equal(await page.textContent('#runtime-message'), note);
});

test('an echo does not hide that the voice has moved to another output, until the seller could read it', async (t) => {
  const { page, ui } = await openPage(t);
  await page.clock.install();
  const line = await ui.evaluateHandle((state) => state.createMessageLine(state.createUiElements()));
  const { outputFollowed, voiceInMicrophone, voicePastHeadphones } = LIVE_NOTICES;
  const tellEcho = (notice: string) =>
    line.evaluate((messages, told) => messages.showWorkbenchMessage(told, 'error'), notice);

  await tellEcho(voiceInMicrophone);
  await line.evaluate((messages, told) => messages.showWorkbenchMessage(told, 'warning'), outputFollowed);
  for (const notice of [voiceInMicrophone, voicePastHeadphones]) await tellEcho(notice);
  assert.equal(await page.textContent('#runtime-message.warning'), outputFollowed);
  await page.clock.runFor(21_000);
  await tellEcho(voiceInMicrophone);
  assert.equal(await page.textContent('#runtime-message.error'), voiceInMicrophone);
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
