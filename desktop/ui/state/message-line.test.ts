/*
 * Drives the message line in a page with bare markup and checks the text, tone and place that a
 * message ends up with. The place follows from the page marks at the time of the call. Which of
 * several messages holds the line follows from the notice shown, its tone and the time passed, so
 * those tests use the stopped clock of `openLine`.
 */
import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import { GENERIC_FAILURE_MESSAGE } from '../messages/known-messages.ts';
import type * as liveNotices from '../messages/live-notices.ts';
import { LIVE_NOTICES } from '../messages/live-notices.ts';
import { pageTests } from '../testing/page-tests.ts';
import type * as registry from './elements/ui-elements.ts';
import type * as messageLine from './message-line.ts';
import type * as pageMarks from './page-marks.ts';
import { bareMarkup } from './testing/bare-markup.ts';

const openPage = pageTests<typeof registry & typeof messageLine & typeof pageMarks & typeof liveNotices>(import.meta, {
  modules: ['./elements/ui-elements.ts', './message-line.ts', './page-marks.ts', '../messages/live-notices.ts'],
  body: bareMarkup(),
});

test('a message shows in the place that the view displays, and never as a raw error', async (t) => {
  const { page, ui } = await openPage(t);
  const line = await ui.evaluateHandle((state) => state.createMessageLine(state.createUiElements()));

  for (const raw of ['ENOENT C:\\vault', '']) {
    // Clears the line first, so that the second pass cannot succeed on the text that the first one
    // left.
    await line.evaluate(({ showWorkbenchMessage }) => showWorkbenchMessage(''));
    await line.evaluate(({ showFailure }, message) => showFailure(new Error(message)), raw);
    assert.equal(await page.textContent('#runtime-message.error'), GENERIC_FAILURE_MESSAGE);
  }
  assert.equal(await page.isVisible('#settings-message'), false);

  // In the setup view the settings message shows, until the section is 'service', when the status
  // line there takes its place.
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

/** A line in a page with a stopped clock, and a way to tell it a notice. */
async function openLine(t: TestContext) {
  const { page, ui } = await openPage(t);
  // Installed before the line is created, so that the timers it starts obey `runFor`.
  await page.clock.install();
  const line = await ui.evaluateHandle((state) => state.createMessageLine(state.createUiElements()));
  const tell = (name: keyof typeof LIVE_NOTICES, tone: 'error' | 'warning' = 'error') =>
    ui.evaluate((state, told) => told.line.showWorkbenchMessage(state.LIVE_NOTICES[told.name], told.tone), {
      line,
      name,
      tone,
    });
  return { page, line, tell };
}

test('a notice of a moment loses its tone after a while, and one of a state that follows it does not', async (t) => {
  const { page, tell } = await openLine(t);
  // The second row tells 'retriesExhausted' while the timer of 'clipping' still runs. Unless the
  // new message cancelled that timer, it would take the error tone away after 20 of the 60
  // seconds.
  for (const [told, tone] of [
    [['clipping'], 'normal'],
    [['clipping', 'retriesExhausted'], 'error'],
  ] as const) {
    for (const name of told) await tell(name);
    await page.clock.runFor(60_000);
    assert.equal(await page.getAttribute('#runtime-message', 'class'), tone);
  }
});

test('a note on the session takes the place of a notice only once the seller could read it', async (t) => {
  const { page, line, tell } = await openLine(t);
  const note = '收音环境已恢复稳定。';
  for (const [name, tone, isReplaced] of [
    ['sentenceRefused', 'normal', false],
    ['sentenceRefused', 'success', false],
    ['outputBack', 'normal', false],
    ['voiceReconnecting', 'normal', false],
    ['voiceReconnecting', 'success', true],
    ['diagnosticsNotSaved', 'normal', true],
  ] as const) {
    // Told as an error with no time run in between, so no notice has faded, and only its kind and
    // the note's tone decide.
    await tell(name);
    await line.evaluate((messages, [told, as]) => messages.showProgress(told, as), [note, tone] as const);
    assert.equal(await page.textContent('#runtime-message'), isReplaced ? note : LIVE_NOTICES[name].running);
  }
  await tell('outputBack');
  // One second past the 20 for which a momentary notice keeps its tone.
  await page.clock.runFor(21_000);
  await line.evaluate((messages, told) => messages.showProgress(told), note);
  assert.equal(await page.textContent('#runtime-message'), note);
});

test('an echo does not hide that the voice has moved to another output, until the seller could read it', async (t) => {
  const { page, tell } = await openLine(t);
  await tell('voiceInMicrophone');
  await tell('outputFollowed', 'warning');
  // Both calls return before the timer is renewed, so 'outputFollowed' still fades 20 seconds
  // after it was told.
  for (const notice of ['voiceInMicrophone', 'voicePastHeadphones'] as const) await tell(notice);
  assert.equal(await page.textContent('#runtime-message.warning'), LIVE_NOTICES.outputFollowed.running);
  await page.clock.runFor(21_000);
  await tell('voiceInMicrophone');
  assert.equal(await page.textContent('#runtime-message.error'), LIVE_NOTICES.voiceInMicrophone.running);
});

test('the registry names each element that is missing or has the wrong tag', async (t) => {
  const { ui } = await openPage(t);
  const creation = ui.evaluate(({ createUiElements }) => {
    document.getElementById('member-password')!.remove();
    document.getElementById('start-button')!.outerHTML = '<a id="start-button"></a>';
    createUiElements();
  });
  // One error names both, and not in the order of the damage above. An element with the right id
  // but another tag counts as lacking too.
  await assert.rejects(creation, /The page lacks button#start-button, input#member-password\n/);
});
